import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { useAnswer } from '../data/operations.ts';

/** Whether the doctor whose account is open bills the CNS through HealthNet. */
export function useIsHealthNetDoctor(): boolean {
  const { data } = useAnswer('get-doctor', {});
  return !!data && isHealthNetDoctor(data);
}
