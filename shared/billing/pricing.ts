import { type Cents, cents, dividedBy, euros, times } from '../money.ts';
import { type CnsCodeLine, quantityOf, type TarifPath } from './act-line.ts';
import { type CnsCodeTable, cnsTariff, findCnsCode, readDecimal } from './codes/cns-codes.ts';
import { type CnsIndex, indexesAtDate } from './codes/cns-indexes.ts';
import { suffixMultipliers, suffixSlots } from './codes/suffixes.ts';
import { isKilometreCode } from './travel.ts';

/** What the price of a line depends on besides the line. */
export interface Pricing {
  codes: CnsCodeTable;
  indexes: readonly CnsIndex[];
  /** The doctor bills this patient's insurance 15 % more (`hasSurcharge`). */
  surcharge?: boolean;
}

/** The doctor's setting for insurances other than the CNS, applied to the patient's insurance. */
export const hasSurcharge = (enabled: boolean, insurance: string | null | undefined): boolean =>
  enabled && insurance?.trim().toUpperCase() === 'RCAM';

/**
 * Applies a change to a line and recomputes its label, suffixes and price. Undefined fields are left alone. While a
 * code is being typed, pass the line as it was when the field got the focus, so that a half-typed code doesn't leave
 * its price behind.
 */
export function changeLine(line: CnsCodeLine, change: Partial<CnsCodeLine>, pricing: Pricing): CnsCodeLine {
  const given = Object.entries(change).filter(([, value]) => value !== undefined);
  const changed: CnsCodeLine = { ...line, ...Object.fromEntries(given) };
  if (change.code !== undefined) return withCode({ ...changed, code: line.code }, change.code, pricing);
  if (change.tarif !== undefined) return withTypedTarif(changed);
  if (change.dateOfService !== undefined) {
    return { ...changed, ...repriceCodeForIndexDate(line, change.dateOfService, pricing) };
  }
  if (!cents(line.tarif)) return { ...changed, suffixes: suffixSlots([]) };
  if (change.is66Percent) changed.isPlus66Percent = false;
  if (change.isPlus66Percent) changed.is66Percent = false;
  if (factorsOf(changed).join() === factorsOf(line).join()) return changed;
  const baseTarif = baseTarifOf(line, pricing);
  const tarif = euros(firstClass(units(baseTarif, changed), changed));
  return { ...changed, tarif, baseTarif, tarifPath: 'code' };
}

function withCode(line: CnsCodeLine, typed: string, pricing: Pricing): CnsCodeLine {
  const code = typed.trim().toUpperCase();
  const inTable = [code, line.code].some((each) => findCnsCode(pricing.codes, each));
  // Label and price that the user gave to a code of his own stay while he corrects that code.
  if (code === line.code.toUpperCase() || !inTable) return { ...line, code };
  const { tarifPath, baseTarif, is66Percent, isPlus66Percent, ...rest } = line;
  // Kilometres would bill as many consultations.
  const number = isKilometreCode(line.code) && !isKilometreCode(code) ? '1' : line.number;
  const unpriced = { ...rest, number, desc: '', tarif: '' };
  const indexValues = indexesAtDate(pricing.indexes, line.dateOfService);
  const priced = priceCnsCode(pricing.codes, code, indexValues, unpriced, suffixSlots([]));
  return priced.tarif ? withUnitTarif(priced, cents(priced.tarif), pricing, 'code') : priced;
}

/** A price typed by hand applies to the whole line and replaces the suffixes. */
function withTypedTarif(line: CnsCodeLine): CnsCodeLine {
  const typed = { ...line, suffixes: suffixSlots([]) };
  return { ...typed, baseTarif: dividedBy(cents(typed.tarif), ...factorsOf(typed)) };
}

/** The line with a code of the table, its label and the price of one unit. An unknown code changes only the code. */
export function priceCnsCode(
  codes: CnsCodeTable | null | undefined,
  code: string,
  indexValues: Readonly<Record<string, string>>,
  line: CnsCodeLine,
  suffixes: string[],
): CnsCodeLine {
  const found = codes && findCnsCode(codes, code);
  if (!found) return { ...line, code };
  const { coefficient, nomenclatureNo, tarif } = found;
  return {
    ...line,
    code: found.code,
    desc: found.desc,
    number: readDecimal(line.number) ? line.number : '1',
    suffixes,
    tarif: cnsTariff(coefficient, indexValues[nomenclatureNo], nomenclatureNo, tarif),
  };
}

/**
 * Reprices a line for another date of service. Returns nothing if the price isn't the table's: a typed price is never
 * replaced.
 */
export function repriceCodeForIndexDate(
  line: CnsCodeLine,
  date: string,
  pricing: Pricing,
): Pick<CnsCodeLine, 'tarif' | 'baseTarif' | 'tarifPath'> | undefined {
  const before = unitTarif(line, line.dateOfService, pricing);
  const after = unitTarif(line, date, pricing);
  const path = before !== after && pathOf(line, before, pricing);
  if (!path || after === undefined) return;
  const { tarif, baseTarif, tarifPath } = withUnitTarif(line, after, pricing, path);
  return { tarif, baseTarif, tarifPath };
}

/** The line under other tables or for another patient's insurance. A price that the user typed stays. */
export function repriceLine(line: CnsCodeLine, before: Pricing, after: Pricing): CnsCodeLine {
  const path = pathOf(line, unitTarif(line, line.dateOfService, before), before);
  const unit = unitTarif(line, line.dateOfService, after);
  return path && unit !== undefined ? withUnitTarif(line, unit, after, path) : line;
}

/** The table's price of one unit on a day. */
function unitTarif(line: CnsCodeLine, date: string, { codes, indexes }: Pricing): Cents | undefined {
  const { tarif } = priceCnsCode(
    codes,
    line.code.trim(),
    indexesAtDate(indexes, date),
    { ...line, tarif: '' },
    [],
  );
  return tarif ? cents(tarif) : undefined;
}

/** The line at the table's price of one unit, all factors applied in the order of the path. */
export function withUnitTarif(
  line: CnsCodeLine,
  unit: Cents,
  pricing: Pricing,
  path: TarifPath,
): CnsCodeLine {
  return {
    ...line,
    tarif: euros(lineTarif(line, unit, pricing, path)),
    baseTarif: surcharge(unit, line, pricing),
    tarifPath: path,
  };
}

function baseTarifOf(line: CnsCodeLine, pricing: Pricing): Cents {
  if (line.baseTarif !== undefined) return line.baseTarif;
  const unit = unitTarif(line, line.dateOfService, pricing);
  return unit !== undefined && pathOf(line, unit, pricing)
    ? surcharge(unit, line, pricing)
    : dividedBy(cents(line.tarif), ...factorsOf(line));
}

type Step = (amount: Cents, line: CnsCodeLine, pricing: Pricing) => Cents;

const surcharge: Step = (amount, _, pricing) => (pricing.surcharge ? times(amount, 1.15) : amount);
const units = (amount: Cents, line: CnsCodeLine) => times(amount, ...unitFactors(line));
const firstClass = (amount: Cents, line: CnsCodeLine) => times(amount, firstClassFactor(line));

/** Each step rounds to the cent, so their order affects the price. Stored lines use all three orders. */
const paths: Record<TarifPath, Step[]> = {
  code: [surcharge, units, firstClass],
  template: [units, surcharge, firstClass],
  factorFirst: [surcharge, firstClass, units],
};

const lineTarif = (line: CnsCodeLine, unit: Cents, pricing: Pricing, path: TarifPath): Cents =>
  paths[path].reduce((amount, step) => step(amount, line, pricing), unit);

/** The path that gives the line's price, its own tried first. */
function pathOf(line: CnsCodeLine, unit: Cents | undefined, pricing: Pricing): TarifPath | undefined {
  if (unit === undefined) return;
  const tried = [line.tarifPath ?? 'code', ...(Object.keys(paths) as TarifPath[])];
  return tried.find((path) => lineTarif(line, unit, pricing, path) === cents(line.tarif));
}

const factorsOf = (line: CnsCodeLine) => [...unitFactors(line), firstClassFactor(line)];

const unitFactors = (line: CnsCodeLine) => [
  ...line.suffixes.map((letter) => suffixMultipliers[letter] ?? 1),
  quantityOf(line),
];

function firstClassFactor(line: CnsCodeLine): number {
  if (line.is66Percent) return 0.66;
  return line.isPlus66Percent ? 1.66 : 1;
}
