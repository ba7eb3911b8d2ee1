/*
 * Recognises which plotted analyte a lab result belongs to and converts its unit. `findLabAnalyte`
 * tries the LOINC code first, then runs the description through `comparisonForm` and asks the
 * table entries in order. `matchLabUnit` then takes the chosen entry and a unit text and returns a
 * conversion to the entry's unit, or null. The name patterns depend on the comparison form, so a
 * change to that form affects all of them.
 */
import type { LAB_ANALYTE_KEYS } from '../records/layout/vocabulary.ts';
import { fold } from '../text.ts';

export type LabAnalyteKey = (typeof LAB_ANALYTE_KEYS)[number];

export interface LabAnalyte {
  key: LabAnalyteKey;
  /** Every plotted value is in this unit. */
  unit: string;
  /**
   * Codes separated by single spaces, split into the keys of `analyteOfLoinc`.
   */
  loinc: string;
  /** `name` is the description without what stands in brackets; `context` is all of it. */
  matchName(name: string, context: string, section: string): boolean;
  /** The accepted units in comparison form, best first, each with its factor or conversion. */
  units: Record<string, number | ((value: number) => number)>;
  plausible: readonly [lowest: number, highest: number];
  /**
   * Tested on the normalised unit when `units` has no such key. A match is taken with factor 1 and
   * ranked after the listed units.
   */
  acceptUnit?: RegExp;
  /** Lower is preferred among several results of one report. */
  rank?(context: string): number;
  sex?: 'male';
}

/**
 * The group makes both anchors apply to every alternative; without it, `^a|b$` would match a mere
 * prefix or suffix.
 */
const is = (pattern: string) => new RegExp(`^(?:${pattern})$`);
/**
 * Spaces are the only separators left in comparison form. `\b` would not do here, as it finds no
 * boundary between a space and the `%` in `psaFraction`.
 */
const word = (pattern: string) => new RegExp(`(?:^| )(?:${pattern})(?: |$)`);

/**
 * Also tested on the headings, so a plain glucose result under `hgpo 75 g` is ruled out.
 */
const challenge = word(
  '[th] ?\\d+|\\d+ ?g|\\d+ ?(e|er|eme|nd|rd|th) ?(h|heures?|hours?)|hgpo|o?gtt|o ?sullivan|challenge|(sur)?charge|' +
    '(toleran|belastung|post ?prandial)\\w*|provoquee|pp|apres (le |un )?repas|nach (dem )?essen|non a jeun|' +
    'nicht nuchtern|cycle|courbe',
);
/**
 * A time rules glucose out unless fasting is mentioned too: `120 min` alone is rejected, but `a
 * jeun 8 h` is accepted.
 */
const timed = word('\\d+ ?(min\\w*|mn|h\\d*|hrs?|heures?|hours?|std|stunden?)');
const fasting = word('jeune?|nuchtern\\w*|fasting|fasten');
const psaFraction = word(
  'libre|free|%|[ck]omplex|liee?|[fc] ?psa|dichte|vitesse|doubling|doublement|(frei|gebunden|densit|velocit)\\w*',
);
/**
 * Tested on the context, because a variant often stands in the brackets that the name has lost.
 */
const hemoglobinVariant = word(
  '(glyqu|glycosyl|glycat|glyk|fotal|reti[ck]ulo|frei|okkult)\\w*|a1c?|a2|fo?etale?|corpusculaire|[tc]cmh|mchc?|chr|' +
    'plasma(tique)?|libre|free|fecale?s?|occulte',
);
/** The same names are used for urine and other fluids, whose values don't belong on a line of blood values. */
const notBlood = word('(urin|harn|liquor|stuhl|selle|ponction|punktat)\\w*|lcr|liquide');
/**
 * Outweighs `notBlood` in a heading that names both, but not in the description itself.
 */
const blood = word('(sang|serum|plasma|blut)\\w*');

/**
 * Patterns must be in lower case without accents, as they are tested on comparison forms. Those
 * made with `is` must cover the whole text, while those made with `word` may match anywhere in it.
 */
const names = {
  hemoglobin: is('(h(e|ae|a)moglobine?|hb|hgb)( (totale?|sanguine|gesamt|sang|blut))?'),
  ferritin: is('ferritine?( (serique|plasmatique|(im )?serum))?'),
  crp: is(
    '((hs|us) )?crp( (us|hs|ultra ?sensible|quantitati(ve?|f)|serique))?|' +
      '(proteine? c reactive|c reactive proteine?|c reaktives protein)( (us|hs|ultra ?sensible))?',
  ),
  glucose: is(
    '(glycemie|glu[ck]ose|nuchternglukose|blutzucker)' +
      '( (a jeun|nuchtern|plasmatique|(im )?(plasma|serum)|serique|sanguine?|veineuse?|venos|fluore))*',
  ),
  hba1c: is(
    '(hb ?)?a1c( (ifcc|dcct|ngsp|hplc))?|' +
      '(hemoglobine (glyquee|glycosylee|a1c)|glyko ?hamoglobin|ha?emoglobin a1c|glycated ha?emoglobin)( hb ?a1c)?',
  ),
  creatinine: is(
    '(creatinine?|kreatinin)( (serique|plasmatique|sanguine|(im )?serum|plasma|enzymati(que|sch)|jaffe( compensee)?|idms))*|' +
      'creatininemie',
  ),
  egfr: word('dfg|e?gfr|filtration glomerulaire|glomerulare filtrationsrate|ckd ?epi|mdrd'),
  notEgfr: /cockcroft|clairance|clearance|cystatin|des?index|(non|nicht) index|nicht normiert|absolu/,
  ldl: word('ldl'),
  notLdl: word('hdl|non|ratio|rapport|quotient|index|taille|small|sd|(ox[yi]d|apo|particul)\\w*'),
  tsh: /^(tsh|thyreostimuline|thyre?otropine?|hormone thyreotrope)( |$)/,
  notTsh: word('trak|a[ck]|trh|test|stimulation|(recept|anti)\\w*'),
  psa: is(
    '(t ?|total |gesamt )?psa|psa (total|totale|totaux|gesamt|serique)|' +
      'antigene (prostatique specifique|specifique (de la )?prostate)( total)?|prostataspezifisches antigen( gesamt)?',
  ),
};
const origin = 'afro|africaine?|noire?|black';
/**
 * `non africain` matches both patterns, and the second lifts the exclusion made by the first.
 */
const [forOrigin, notForOrigin] = [word(origin), word(`non (${origin})`)];

/**
 * Order matters where entries overlap: `creatinine (dfg)` fits both creatinine and egfr, and the
 * earlier creatinine entry takes it.
 */
export const labAnalyteTable: readonly LabAnalyte[] = [
  {
    key: 'hemoglobin',
    unit: 'g/dL',
    loinc: '718-7 20509-6 30313-1 30350-3 30351-1 30352-9 55782-7 59260-0 93846-4',
    matchName: (name, context) => names.hemoglobin.test(name) && !hemoglobinVariant.test(context),
    units: { 'g/dl': 1, 'g/100ml': 1, 'g/l': 0.1, 'mmol/l': 1.6114 },
    plausible: [2, 25],
  },
  {
    key: 'ferritin',
    unit: 'µg/L',
    loinc: '2276-4 20567-4 24373-3 35209-6',
    matchName: (name) => names.ferritin.test(name),
    units: { 'ug/l': 1, 'ng/ml': 1, 'pmol/l': 0.445 },
    plausible: [0, 100_000],
  },
  {
    key: 'crp',
    unit: 'mg/L',
    loinc: '1988-5 30522-7 71426-1 76485-2',
    matchName: (name) => names.crp.test(name),
    units: { 'mg/l': 1, 'ug/ml': 1, 'mg/dl': 10 },
    plausible: [0, 1000],
  },
  {
    key: 'glucose',
    unit: 'mg/dL',
    loinc: '2345-7 14749-6 1558-6 14771-0 2339-0 15074-8 41653-7 32016-8 77145-1 1547-9',
    // The headings count only for challenges; a time is looked for in the description alone.
    matchName: (name, context, section) =>
      names.glucose.test(name) &&
      !challenge.test(`${section} ${context}`) &&
      (!timed.test(context) || fasting.test(context)),
    units: { 'mg/dl': 1, 'g/l': 100, 'mmol/l': 18.016, 'mg/l': 0.1 },
    plausible: [10, 2000],
  },
  {
    key: 'hba1c',
    unit: '%',
    loinc: '4548-4 17856-6 4549-2 59261-8 41995-2 62388-4 71875-9',
    // The context is tried as well, since `Hémoglobine (A1c)` loses its decisive part in the name.
    matchName: (name, context) => names.hba1c.test(name) || names.hba1c.test(context),
    // The master equation from IFCC to NGSP.
    units: { '%': 1, '%hb': 1, '%dcct': 1, '%ngsp': 1, 'mmol/mol': (value) => value * 0.09148 + 2.152 },
    plausible: [2, 25],
  },
  {
    key: 'creatinine',
    unit: 'mg/dL',
    loinc: '2160-0 14682-9 38483-4 59826-8 21232-4',
    matchName: (name) => names.creatinine.test(name),
    units: { 'mg/dl': 1, 'mg/l': 0.1, 'umol/l': 1 / 88.42 },
    plausible: [0.05, 30],
  },
  {
    key: 'egfr',
    unit: 'mL/min/1,73 m²',
    loinc: '33914-3 48642-3 62238-1 88294-4 98979-8 50044-7 69405-9 77147-7 70969-1',
    // Looks at the context only, so the term may stand in brackets or among other words.
    matchName: (_, context) =>
      names.egfr.test(context) &&
      !names.notEgfr.test(context) &&
      (!forOrigin.test(context) || notForOrigin.test(context)),
    units: { 'ml/min/1.73m2': 1 },
    acceptUnit: /^($|ml\/mi?n)/,
    plausible: [1, 250],
    // With several eGFR results, one that mentions CKD comes before an unnamed method, and MDRD
    // comes last.
    rank: (context) => (context.includes('ckd') ? 0 : context.includes('mdrd') ? 2 : 1),
  },
  {
    key: 'ldl',
    unit: 'mg/dL',
    loinc: '2089-1 13457-7 18262-6 22748-8 39469-2 69419-0 18261-8 96259-7',
    matchName: (_, context) => names.ldl.test(context) && !names.notLdl.test(context),
    units: { 'mg/dl': 1, 'g/l': 100, 'mmol/l': 38.67, 'mg/l': 0.1 },
    plausible: [1, 1500],
  },
  {
    key: 'tsh',
    unit: 'mUI/L',
    loinc: '3016-3 11580-8 11579-0 27975-2',
    // The name only has to begin with the term, so the context is checked for antibodies and
    // stimulation tests.
    matchName: (name, context) => names.tsh.test(name) && !names.notTsh.test(context),
    units: { 'mu/l': 1, 'uu/ml': 1 },
    plausible: [0, 1000],
  },
  {
    key: 'psa',
    unit: 'ng/mL',
    loinc: '2857-1 35741-8 83112-3',
    matchName: (name, context) => names.psa.test(name) && !psaFraction.test(context),
    units: { 'ng/ml': 1, 'ug/l': 1 },
    plausible: [0, 100_000],
    sex: 'male',
  },
];

const analyteOfLoinc = new Map(
  labAnalyteTable.flatMap((analyte) => analyte.loinc.split(' ').map((code) => [code, analyte] as const)),
);

/**
 * Spaces around `%` make it a word of its own, so `12%` becomes `12 %`. Any other run of
 * characters outside a-z and digits becomes one space.
 */
export const comparisonForm = (text: string): string =>
  fold(text)
    .replace(/%/g, ' % ')
    .replace(/[^a-z\d%]+/g, ' ')
    .trim();

/** The comparison forms of the heading above a result, and of all headings that still apply to it. */
export interface LabHeadings {
  nearest: string;
  all: string;
}

export function findLabAnalyte(
  description: string,
  loincCode: string | undefined,
  { nearest, all }: LabHeadings,
) {
  const context = comparisonForm(description);
  // Brackets are replaced by a space so that the words on either side don't run together.
  const name = comparisonForm(description.replace(/\(.*?\)|\[.*?\]/g, ' '));
  const byName = () =>
    notBlood.test(context) || (notBlood.test(nearest) && !blood.test(nearest))
      ? undefined
      : labAnalyteTable.find(({ matchName }) => matchName(name, context, all));
  // A known LOINC code settles the analyte without the name or urine checks; an unknown or absent
  // one falls back to the name.
  const analyte = analyteOfLoinc.get(loincCode ?? '') ?? byName();
  return analyte && { analyte, rank: analyte.rank?.(context) ?? 1 };
}

export function matchLabUnit({ units, acceptUnit }: LabAnalyte, text: string) {
  // The micro sign and the Greek mu both become `u` before the last replacement, which needs that
  // prefix: `µUI/mL` goes through `uui/ml` to `uu/ml`. `mL/min/1,73 m²` becomes `ml/min/1.73m2`.
  const key = text
    .toLowerCase()
    .replace(/\s/g, '')
    .replace(/[µμ]/g, 'u')
    .replace('²', '2')
    .replace(',', '.')
    .replace(/^([mu])(ui|iu)\//, '$1u/');
  // The position in `units` is the rank, so reordering an entry's units changes which one is
  // preferred. For hba1c, `%` has rank 0 and `mmol/mol` rank 4.
  const unitRank = Object.keys(units).indexOf(key);
  if (unitRank < 0 && !acceptUnit?.test(key)) return null;
  const factor = unitRank < 0 ? 1 : units[key]!;
  return {
    convert: typeof factor === 'number' ? (value: number) => value * factor : factor,
    isIdentity: factor === 1,
    unitRank: unitRank < 0 ? Object.keys(units).length : unitRank,
  };
}
