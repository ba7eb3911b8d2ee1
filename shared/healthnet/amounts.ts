import { type CnsCodeTable, cnsTariff, findCnsCode } from '../billing/codes/cns-codes.ts';
import { type CnsIndex, indexesAtDate } from '../billing/codes/cns-indexes.ts';
import { type Cents, cents, times } from '../money.ts';
import type { HealthNetConfig } from './config.ts';
import type { HealthNetMemoLine } from './records.ts';

/** What the price of an act depends on: the doctor's list of acts, and the dated indexes. */
export interface ActPrices {
  codes: CnsCodeTable;
  indexes: readonly CnsIndex[];
}

/** The official tariff of an act on a day, or null if none is known. */
export function actAmountAtDate(act: string, day: string, { codes, indexes }: ActPrices): Cents | null {
  const found = findCnsCode(codes, act);
  // The doctor may have an act of his own under an official code; the CNS pays the official one.
  const official = found?.nomenclature ?? found;
  if (!official || !(Number(official.nomenclatureNo) > 0)) return null;
  const { coefficient, nomenclatureNo, tarif } = official;
  const amount = cents(
    cnsTariff(coefficient, indexesAtDate(indexes, day)[nomenclatureNo], nomenclatureNo, tarif),
  );
  return amount > 0 ? amount : null;
}

export interface LineAmounts {
  brut: Cents;
  /** The CNS's share, and the patient's. */
  net: Cents;
  part: Cents;
}

/** Splits an act's tariff at a rate in percent. */
export function splitTariff(tariff: Cents, rate: number): LineAmounts {
  const net = times(tariff, rate / 100);
  return { brut: tariff, net, part: tariff - net };
}

/** What the CNS still owes of a line that is billed again: its share, less what it has paid for earlier memos too. */
export function netAgain(
  { net }: LineAmounts,
  line: Pick<HealthNetMemoLine, 'brut' | 'net' | 'part' | 'paid'>,
): Cents {
  const paidBefore = cents(line.brut) - cents(line.part) - cents(line.net);
  return Math.max(0, net - paidBefore - cents(line.paid));
}

/** An indemnity is the patient's alone. */
export const indemnityAmounts = (amount: Cents): LineAmounts => ({ brut: amount, net: 0, part: amount });

/** The most that an indemnity may cost beside an act of this tariff. */
export const indemnityFor = (code: string, tariff: Cents, { indemnityShares }: HealthNetConfig): Cents =>
  times(tariff, (indemnityShares[code] ?? 0) / 100);

/** Amounts are stored and exchanged in euros. */
export const inEuros = (amount: Cents): number => amount / 100;
