import { Navigate } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { Answered } from '../ui/pages/states.tsx';

/** Leads to the doctor's record, or to adding one when the account has none. */
export function DoctorSettingsPage() {
  const doctor = useAnswer('get-doctor', {});
  return (
    <Answered by={doctor} empty={<Navigate to="/settings/add-doctor-step3" replace />}>
      {() => <Navigate to="/settings/update-doctor" replace />}
    </Answered>
  );
}

/** The presentation and the e-mailed instructions are both on the activation page. */
export const ToActivationPage = () => <Navigate to="/settings/activation" replace />;
