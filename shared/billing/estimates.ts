import { type Cents, cents, dividedBy, euros, times } from '../money.ts';
import { fold } from '../text.ts';
import { type CnsCodeLine, quantityOf } from './act-line.ts';
import { type CnsCodeTable, cnsTariff, findCnsCode, isCoveredByCns } from './codes/cns-codes.ts';
import { indexesAtDate } from './codes/cns-indexes.ts';
import { suffixMultipliers } from './codes/suffixes.ts';
import type { Pricing } from './pricing.ts';

/** The request to the CNS's medical control, and the estimate for the patient. */
export const estimateDocuments = ['demande', 'devis'] as const;
export type EstimateDocument = (typeof estimateDocuments)[number];

/** The stored choice. Without one, the request is printed only if the CNS covers one of the acts. */
export function chosenDocuments(
  estimate: { invoice_devis_documents: string | null; invoice_not_for_cns: number | null },
  lines: readonly CnsCodeLine[],
  codes: CnsCodeTable,
): EstimateDocument[] {
  const stored = estimate.invoice_devis_documents?.split(',');
  if (stored) return estimateDocuments.filter((document) => stored.includes(document));
  const isForCns = !estimate.invoice_not_for_cns && lines.some(({ code }) => isCoveredByCns(codes, code));
  return isForCns ? ['demande', 'devis'] : ['devis'];
}

/** What the nomenclature allows for a line, whatever the dentist asks. Undefined for an act that isn't in it. */
export function actNomenclatureTariff(line: CnsCodeLine, pricing: Pricing, day: string): Cents | undefined {
  const found = findCnsCode(pricing.codes, line.code);
  const act = found?.nomenclature ?? found;
  const index = act && indexesAtDate(pricing.indexes, day)[act.nomenclatureNo];
  const unit = index && cnsTariff(act.coefficient, index, act.nomenclatureNo, act.tarif);
  if (!unit) return;
  return times(
    cents(unit),
    ...line.suffixes.map((letter) => suffixMultipliers[letter] ?? 1),
    quantityOf(line),
  );
}

/** What was billed to a patient, for an estimate to tell what of it still waits. */
export interface BilledActs {
  /** By the invoices made from the estimate. */
  fromIt?: CnsCodeLine[];
  /** By invoices made from no estimate. */
  typed?: CnsCodeLine[];
  /** By each invoice made from his other estimates, with the acts of those that waited then. */
  fromOthers?: { lines: CnsCodeLine[]; planned: CnsCodeLine[] }[];
}

/**
 * The acts of an estimate that aren't billed yet. What is left of a line keeps its share of the price.
 *
 * Another estimate may be a variant, which has the same act on the same tooth. Without a tooth, each plans its own: there
 * may be two dentures. Only what was added to its invoice by hand can be an act of this one.
 */
export function unbilledActs(
  acts: readonly CnsCodeLine[],
  { fromIt = [], typed = [], fromOthers = [] }: BilledActs,
): CnsCodeLine[] {
  const waiting = startOf(acts);
  settle(waiting, startOf(fromIt), sameActs);
  settle(waiting, startOf(typed), surelySameActs);
  for (const { lines, planned } of fromOthers) {
    settle(waiting, startOf(lines.filter(hasTooth)), surelySameActs.slice(0, 1));
    const billed = startOf(lines);
    settle(startOf(planned), billed, sameActs);
    const added = restOf(billed).filter((line) => !hasTooth(line));
    settle(waiting, startOf(added), surelySameActs);
  }
  return restOf(waiting);
}

/** An act, and how many hundredths of it are left to be matched. */
interface Matched {
  line: CnsCodeLine;
  left: number;
}

const startOf = (lines: readonly CnsCodeLine[]): Matched[] =>
  lines.map((line) => ({ line, left: hundredths(line) }));

const restOf = (matched: readonly Matched[]): CnsCodeLine[] =>
  matched.filter(({ left }) => left > 0).map(({ line, left }) => partOf(line, left));

/** Takes from both sides what is the same. */
function settle(planned: readonly Matched[], billed: readonly Matched[], comparisons: readonly Comparison[]) {
  for (const isSame of comparisons) {
    for (const act of planned) {
      for (const bill of billed) {
        if (!isSame(act.line, bill.line)) continue;
        const quantity = Math.min(act.left, bill.left);
        act.left -= quantity;
        bill.left -= quantity;
      }
    }
  }
}

const plain = (text: string) => fold(text.trim());
const nameOf = ({ code, desc }: CnsCodeLine) => plain(code) || plain(desc);
const hasTooth = ({ dent }: CnsCodeLine) => !!plain(dent);

type Comparison = (act: CnsCodeLine, bill: CnsCodeLine) => boolean;

/** A tooth may be added or left out when an act is billed, but never another one be meant. */
const onSameTooth: Comparison[] = [
  (act, bill) => plain(act.dent) === plain(bill.dent) && plain(act.face) === plain(bill.face),
  (act, bill) => plain(act.dent) === plain(bill.dent),
  (act, bill) => !plain(act.dent) || !plain(bill.dent),
];

/**
 * The label of an act without a code may be completed or changed when it is billed, but not with its price. If it gets a
 * code, the whole label must stay: another act may cost the same.
 */
const withSameName: Comparison[] = [
  (act, bill) => nameOf(act) === nameOf(bill),
  (act, bill) => hasSamePrice(act, bill) && labelHas(bill, plain(act.desc)),
  // "Prothèse inférieure" becomes "Prothèse partielle inférieure" before "Prothèse supérieure" does.
  ...[3, 2, 1].map(
    (count): Comparison =>
      (act, bill) =>
        !plain(bill.code) && hasSamePrice(act, bill) && countSharedWords(act, bill) >= count,
  ),
];

/** The closest match first. */
const sameActs = withSameName.flatMap((hasName) =>
  onSameTooth.map(
    (isOnTooth): Comparison =>
      (act, bill) =>
        hasName(act, bill) && isOnTooth(act, bill),
  ),
);

/** Nothing tells that a typed act was the planned one, so the tooth must be the same, or else the price. */
const surelySameActs = onSameTooth.slice(0, 2).map(
  (isOnTooth): Comparison =>
    (act, bill) =>
      nameOf(act) === nameOf(bill) && isOnTooth(act, bill) && (hasTooth(act) || costsSame(act, bill)),
);

const labelHas = ({ desc }: CnsCodeLine, words: string) => !!words && plain(desc).includes(words);

/** Without the first long word, the others tell nothing. "Bas" or "21" may be all that tells two acts apart. */
function countSharedWords(act: CnsCodeLine, bill: CnsCodeLine): number {
  const words = plain(act.desc).match(/\p{L}{3,}|\d{2}/gu) ?? [];
  // One of the "Facettes" is billed as "Facette".
  const shared = words.filter((word) => labelHas(bill, word.replace(/(?<=....)s$/, '')));
  const first = words.find((word) => word.length > 3);
  return first && shared.includes(first) ? shared.length : 0;
}

const hasSamePrice: Comparison = (act, bill) => !plain(act.code) && costsSame(act, bill);

/** One of them, and but for the cent by which a part of a price is rounded. */
function costsSame(act: CnsCodeLine, bill: CnsCodeLine): boolean {
  const priceOfOne = (line: CnsCodeLine) => cents(line.tarif) / quantityOf(line);
  return Math.abs(priceOfOne(act) - priceOfOne(bill)) <= 1;
}

/** A quantity may be "1,5", and the difference of two such fractions isn't exact. */
const hundredths = (line: CnsCodeLine): number => Math.round(quantityOf(line) * 100);

function partOf(line: CnsCodeLine, left: number): CnsCodeLine {
  const [price, whole] = [cents(line.tarif), hundredths(line)];
  if (left === whole) return line;
  // Half of 12,61 € was billed as 6,31 €, so 6,30 € are left.
  const billed = dividedBy(price * (whole - left), whole);
  return { ...line, number: String(left / 100).replace('.', ','), tarif: euros(price - billed) };
}
