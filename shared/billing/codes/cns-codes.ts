import { cents, euros, times } from '../../money.ts';

/** An act that can be billed: of the official nomenclature, or the doctor's own. */
export interface CnsCode {
  code: string;
  desc: string;
  /** Index units of an official act ("11,95"); euros of an own code. */
  coefficient: string;
  /** The nomenclature whose index prices the code: "90" for doctors. Own codes: "0", or "-1" when sent to the CNS. */
  nomenclatureNo: string;
  /** The amount of an official act that has one in place of a coefficient. */
  tarif?: string;
  /** An own code that the CNS knows too. */
  duplicates?: boolean;
  /** The official act that an own code overrides. */
  nomenclature?: CnsCode;
  /** Label and price are examples, not official ones. */
  sample?: boolean;
}

/** Codes by their code. */
export type CnsCodeTable = Readonly<Record<string, CnsCode>>;

/** Finds a code ignoring case; an exact match wins. */
export function findCnsCode(codes: CnsCodeTable, typed: string): CnsCode | undefined {
  const code = typed.trim();
  return Object.hasOwn(codes, code) ? codes[code] : anyCase(codes).get(code.toUpperCase());
}

const byUpperCase = new WeakMap<CnsCodeTable, Map<string, CnsCode>>();

function anyCase(codes: CnsCodeTable) {
  let found = byUpperCase.get(codes);
  if (!found) {
    found = new Map(Object.entries(codes).map(([code, entry]) => [code.toUpperCase(), entry]));
    byUpperCase.set(codes, found);
  }
  return found;
}

/** Whether the CNS covers the code: an official one, or an own one that is sent to it. */
export function isCoveredByCns(codes: CnsCodeTable, code: string): boolean {
  const found = findCnsCode(codes, code);
  return !!found && (isOfficial(found.nomenclatureNo) || !!found.duplicates);
}

const isOfficial = (nomenclatureNo: string) => Number(nomenclatureNo) > 0;

/** The price of one unit as tariff text; empty for an official code whose nomenclature has no index. */
export function cnsTariff(
  coefficient: string,
  index: string | undefined,
  nomenclatureNo: string,
  tarif?: string,
): string {
  if (tarif) return euros(cents(tarif));
  if (!isOfficial(nomenclatureNo)) return euros(cents(coefficient));
  const units = readDecimal(coefficient);
  const value = readDecimal(index ?? '');
  return Number.isFinite(units * value) ? euros(times(100, units, value)) : '';
}

/** "11,95" or "11.95" as a number; not a number when empty. */
export function readDecimal(text: string): number {
  return text.trim() ? Number(text.trim().replace(',', '.')) : Number.NaN;
}
