/*
 * Builds 200 artificial invoices, registers their codes as the nomenclature, warms the rules up
 * and then times them. One pass yields both the total and the single times, which figure turns
 * into rounded records in milliseconds. The invoices depend only on their position, so runs are
 * comparable.
 */
import {
  initNomenclature,
  type NomenclatureEntry,
  RULES_LEVEL2,
  type RuleContext,
  runAllChecks,
} from './rules.ts';

/** How long the whole list of rules takes: on a day's invoices in one go, and on one invoice while typing. */
export async function bench() {
  const day = Array.from({ length: 200 }, (_, at) => invoice(at));
  // A code can occur in several invoices with different entries; fromEntries keeps the last one.
  const codes = day.flatMap(({ rows }) => rows.map((row) => [row.code, row.info!]));
  initNomenclature({ codes: Object.fromEntries(codes) });
  // Untimed rounds, so that the measured pass runs on code the engine has already optimised.
  for (let round = 0; round < 10; round++) for (const invoice of day) runAllChecks(invoice);

  const started = performance.now();
  const times = day.map((context) => {
    const before = performance.now();
    runAllChecks(context);
    return performance.now() - before;
  });
  const total = performance.now() - started;
  // The fixed indexes 100 and 199 below rely on this order and on there being 200 times.
  times.sort((a, b) => a - b);
  return [
    figure('rules: 200 invoices in one go', total),
    figure('rules: one invoice, median', times[100]!),
    figure('rules: one invoice, slowest of 200', times[199]!),
  ];
}

const figure = (name: string, value: number) => ({
  name,
  value: Number(value.toFixed(3)),
  unit: 'ms',
  against: null,
  ratio: null,
});

const CHAPTERS: NomenclatureEntry[] = [
  {
    doc: 'M',
    partie: 'ACTES GENERAUX',
    ch: 'Chapitre 1 - Consultations',
    se: 'Section 1 - Consultations',
    c: 5,
  },
  { doc: 'M', partie: 'ACTES TECHNIQUES', ch: 'Chapitre 2 - Chirurgie', d: 'Opération', c: 40 },
  { doc: 'M', partie: 'ACTES TECHNIQUES', ch: 'Chapitre 5 - Urologie', d: 'Endoscopie', c: 20 },
  { doc: 'D', partie: 'ACTES TECHNIQUES', ch: 'Chapitre 9 - Orthodontie', d: 'Traitement', c: 10 },
];

/** One to eight acts, most of them named by one rule, as the acts of a session are. */
function invoice(at: number): RuleContext {
  // Needs at least 120 rules with scope codes; with fewer, some positions would give undefined.
  const related = RULES_LEVEL2.flatMap(({ scope_codes }) => (scope_codes ? [scope_codes] : []))[at % 120]!;
  return {
    rows: Array.from({ length: 1 + (at % 8) }, (_, row) => ({
      code: related[(at + row) % related.length]!,
      suffixes: row % 3 === 2 ? ['R'] : [],
      info: CHAPTERS[(at + row) % CHAPTERS.length]!,
      quantity: 1,
      dent: '',
    })),
    age: 40,
    specialty: 'chirurgie',
    establishment: 'hopital',
    toothKnown: true,
    today: '2026-06-01',
  };
}
