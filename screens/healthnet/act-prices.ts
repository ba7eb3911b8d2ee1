import { type ActPrices, actAmountAtDate, splitTariff } from '#shared/healthnet/amounts.ts';
import type { HealthNetSession } from '#shared/healthnet/records.ts';
import { type Cents, cents } from '#shared/money.ts';
import { useAnswer } from '../data/operations.ts';

/** What the prices of acts are computed from, once it is loaded. */
export function useActPrices(): ActPrices | undefined {
  const codes = useAnswer('fetch-cns-codes-indexed-by-code-data', {}).data;
  const indexes = useAnswer('get-cns-indexes', {}).data;
  return codes && indexes && { codes, indexes };
}

/** What the patient pays of a session, at the CNS's rate in percent. Null if the act has no price that day. */
export function patientPart(
  { acte, date, isIndemnity, amount }: HealthNetSession,
  rate: number,
  prices: ActPrices,
): Cents | null {
  if (isIndemnity) return cents(amount);
  const tariff = actAmountAtDate(acte, date, prices);
  return tariff === null ? null : splitTariff(tariff, rate).part;
}
