import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { useAnswer } from '../../../data/operations.ts';

/** False for those who bill the CNS through HealthNet: their patients pay classic invoices only. */
export function useHasDirectPayment(): boolean {
  const { data } = useAnswer('get-doctor', {});
  return !data || !isHealthNetDoctor(data);
}
