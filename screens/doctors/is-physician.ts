import { isParamedical } from '#shared/doctors/specialities.ts';
import { useAnswer } from '../data/operations.ts';

/** False for paramedical practitioners, who need fewer settings. Dentists count as physicians. */
export function useIsPhysician(): boolean {
  const { data } = useAnswer('get-doctor', {});
  return !data || !isParamedical(data);
}
