import { useLocation } from 'react-router';
import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { useAnswer } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';

/** Whether the doctor whose account is open bills the CNS through HealthNet, and the user may see the treatments. */
export function useIsHealthNetDoctor(): boolean {
  const { data } = useAnswer('get-doctor', {});
  const mayRead = usePermission('patients.profile');
  return mayRead && !!data && isHealthNetDoctor(data);
}

/** What of the exchange with the CNS waits for a decision. Its own page says so itself. */
export function useAlertCount(): number {
  const { data } = useAnswer('get-healthnet-alerts', {}, { enabled: useIsHealthNetDoctor() });
  const isThere = useLocation().pathname === '/healthnet';
  return data && !isThere ? data.contested + data.rejected + data.undecided.length : 0;
}
