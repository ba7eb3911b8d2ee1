import { use } from 'react';
import { useNavigate } from 'react-router';
import { makeRequest, queryClient, WindowDoctor } from '../data/operations.ts';
import { RECORD_PATH } from '../patients/open/open-patients.ts';

/** Returns a function that opens a card's record at its own doctor, changing the window's account if need be. */
export function useOpenDoctorDossier(): (doctor: string, patientId: number) => Promise<void> {
  const navigate = useNavigate();
  const own = use(WindowDoctor);
  return async (doctor, patientId) => {
    if (doctor !== own) {
      await makeRequest('open-doctor', { doctor });
      await queryClient.refetchQueries({ queryKey: ['get-installation'] });
      // The page must not be opened with this card's id while the window still shows the former account.
      await new Promise(requestAnimationFrame);
    }
    await navigate(RECORD_PATH, { state: { patientId } });
  };
}
