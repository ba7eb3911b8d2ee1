import { type Cents, cents, times } from '../money.ts';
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

/** The acts of an estimate that the invoices made from it don't bill yet. */
export function unbilledActs(acts: readonly CnsCodeLine[], billed: readonly CnsCodeLine[]): CnsCodeLine[] {
  const keyOf = ({ code, dent, face }: CnsCodeLine) => [code, dent, face].join(' ').toUpperCase();
  const quantities = new Map<string, number>();
  const add = (line: CnsCodeLine, quantity: number) =>
    quantities.set(keyOf(line), (quantities.get(keyOf(line)) ?? 0) + quantity);
  for (const line of billed) add(line, quantityOf(line));
  return acts.filter((act) => {
    const isBilled = (quantities.get(keyOf(act)) ?? 0) >= quantityOf(act);
    if (isBilled) add(act, -quantityOf(act));
    return !isBilled;
  });
}
