import { use } from 'react';
import { useNavigate } from 'react-router';
import { makeRequest, queryClient, WindowDoctor } from '../data/operations.ts';
import { useHandOver } from '../patients/open/hand-over.ts';
import { RECORD_PATH } from '../patients/open/open-patients.ts';

/** Returns a function that opens a card's record at its own doctor, changing the window's account if need be. */
export function useOpenDoctorDossier(): (
  doctor: string,
  patientId: number,
  options?: { inNewTab?: boolean },
) => Promise<void> {
  const openPage = useOpenDoctorPage();
  return (doctor, patientId, options) => openPage(doctor, RECORD_PATH, { patientId, ...options });
}

/** The same for any page about a doctor's card. */
export function useOpenDoctorPage(): (doctor: string, path: string, state: object) => Promise<void> {
  const navigate = useNavigate();
  const handOver = useHandOver();
  const own = use(WindowDoctor);
  return async (doctor, path, state) => {
    // Leaving an account asks first about what goes on in it, such as a dictation.
    if (own !== undefined && doctor !== own) return handOver(doctor, { route: path, state });
    if (own === undefined) {
      await makeRequest('open-doctor', { doctor });
      await queryClient.refetchQueries({ queryKey: ['get-installation'] });
      // The page must not be opened with this card's id while the window still shows the former account.
      await new Promise(requestAnimationFrame);
    }
    await navigate(path, { state });
  };
}
