/*
 * Checks that a billing line ends up with the right price whatever order the user fills it in, and
 * that later changes neither lose nor invent cents. Most cases go through `typed`, which feeds one
 * field after another to `changeLine`, as a form would. All of them share one small code table
 * with two index values, so each expected price can be worked out by hand. The last tests cover
 * the surcharge, the order of the factors, a missing table and a line that has been stored and
 * read again.
 */
import { expect, test } from 'vitest';
import { blankCodeLine, type CnsCodeLine } from './act-line.ts';
import type { CnsCodeTable } from './codes/cns-codes.ts';
import type { CnsIndex } from './codes/cns-indexes.ts';
import { readSuffixes } from './codes/suffixes.ts';
import { readInvoiceData, writeClassicData } from './invoices/invoice-data.ts';
import {
  changeLine,
  hasSurcharge,
  type Pricing,
  priceCnsCode,
  repriceCodeForIndexDate,
  repriceLine,
} from './pricing.ts';

/**
 * Each entry reaches another branch of the pricing. C1 gives 10,00 × 5,25 = 52,50, while C2 gives
 * 53,025, which rounds to 53,03 and so exposes a wrong order of rounding. FX1 has a price of its
 * own that wins over its coefficient, and DA1 belongs to a nomenclature without an index. The last
 * two are written in lower or mixed case, and their coefficient is already the price.
 */
const codes: CnsCodeTable = {
  C1: { code: 'C1', desc: 'Consultation', coefficient: '10,00', nomenclatureNo: '90' },
  C2: { code: 'C2', desc: 'Consultation majorée', coefficient: '10,10', nomenclatureNo: '90' },
  FX1: { code: 'FX1', desc: 'Forfait', coefficient: '3', nomenclatureNo: '90', tarif: '25,5' },
  K1: { code: 'K1', desc: 'Kilomètre', coefficient: '0,1', nomenclatureNo: '90' },
  DA1: { code: 'DA1', desc: 'Acte dentaire', coefficient: '2', nomenclatureNo: '92' },
  '3.06a': { code: '3.06a', desc: 'Petit rapport', coefficient: '76,00', nomenclatureNo: '0' },
  Cert: { code: 'Cert', desc: 'Certificat', coefficient: '12,5', nomenclatureNo: '0' },
};
/**
 * The index changes on 1 June 2026, so 31 May is the last day at 5,00: C1 costs 50,00 on that day
 * and 52,50 from the next.
 */
const indexes: CnsIndex[] = [
  {
    nomenclature: 90,
    name: 'Médecins',
    cns_index: '5,25',
    changed_at: null,
    history: [
      { valid_from: '2026-01-01', cns_index: '5,00' },
      { valid_from: '2026-06-01', cns_index: '5,25' },
    ],
  },
];
const pricing: Pricing = { codes, indexes };

/** A line as the user gets it by typing these fields one after the other. */
function typed(fields: Partial<CnsCodeLine>, from: Pricing = pricing): CnsCodeLine {
  let line = blankCodeLine('1');
  // The order of the fields in a test row is the order of typing, and it matters: a price typed
  // after the suffixes clears them, and a quantity typed after a price multiplies it.
  for (const [field, value] of Object.entries(fields)) line = changeLine(line, { [field]: value }, from);
  return line;
}

// Only the fields named in the last column are compared. First class for two C1 is 52,50 × 2 ×
// 0,66 = 69,30. A typed 60 fits no price of the table, so a new date leaves it alone.
// "constructor" is a name that plain objects inherit, and it must not pass for a code.
test.each([
  ['a code in any letter case', { code: ' c1' }, { code: 'C1', desc: 'Consultation', tarif: '52,50' }],
  ['the index of the day', { dateOfService: '2026-05-31', code: 'C1' }, { tarif: '50,00' }],
  ['a date typed after the code', { code: 'C1', dateOfService: '2026-05-31' }, { tarif: '50,00' }],
  ['an amount instead of a coefficient', { code: 'FX1' }, { tarif: '25,50' }],
  ['a code of the doctor', { code: '3.06A' }, { code: '3.06a', tarif: '76,00' }],
  ['a code spelt in both cases', { code: 'CERT' }, { code: 'Cert', tarif: '12,50' }],
  ['no index for the nomenclature', { code: 'DA1' }, { desc: 'Acte dentaire', tarif: '' }],
  ['an unknown code', { code: 'constructor' }, { code: 'CONSTRUCTOR', desc: '', tarif: '' }],
  [
    'suffixes',
    { code: 'C1', suffixes: readSuffixes('en') },
    { suffixes: ['E', 'N', '', ''], tarif: '115,50' },
  ],
  [
    'nonsense after suffixes',
    { code: 'C1', suffixes: readSuffixes('e n') },
    { suffixes: ['', '', '', ''], tarif: '52,50' },
  ],
  ['a half cent', { code: 'C2', suffixes: readSuffixes('B') }, { tarif: '79,55' }], // 53,03 × 1,5 = 79,545
  ['a fraction as quantity', { code: 'C1', number: '1,5' }, { tarif: '78,75' }],
  ['an emptied quantity', { code: 'C1', number: '' }, { number: '', tarif: '52,50' }],
  ['suffixes without a price', { suffixes: readSuffixes('E') }, { suffixes: ['', '', '', ''], tarif: '' }],
  ['first class', { code: 'C1', number: '2', is66Percent: true }, { tarif: '69,30' }],
  [
    'first class on top',
    { code: 'C1', is66Percent: true, isPlus66Percent: true },
    { tarif: '87,15', is66Percent: false },
  ],
  [
    'a price typed by hand',
    { code: 'C1', suffixes: readSuffixes('E'), tarif: '60,' },
    { tarif: '60,', suffixes: ['', '', '', ''] },
  ],
  ['a quantity after a typed price', { code: 'C1', tarif: '60', number: '3' }, { tarif: '180,00' }],
  ['a date after a typed price', { code: 'C1', tarif: '60', dateOfService: '2026-02-01' }, { tarif: '60' }],
])('%s', (_, fields, expected) => {
  expect(typed(fields)).toMatchObject(expected);
});

// Empty input gives four empty slots, which clears the suffixes, whereas undefined means
// unreadable input, which `changeLine` ignores. Blanks are accepted around the letters but not
// between them.
test.each([
  ['', ['', '', '', '']],
  [' enb', ['E', 'N', 'B', '']],
  ['ENBR', ['E', 'N', 'B', 'R']],
  ['ENBRP', undefined],
  ['E N', undefined],
  ['Q', undefined],
  ['1', undefined],
])('the typed suffixes %j fill the slots %j', (typed, slots) => {
  expect(readSuffixes(typed)).toEqual(slots);
});

test('a changed code drops the price, label and suffixes of the one before', () => {
  const line = typed({ code: 'C1', suffixes: readSuffixes('E'), is66Percent: true });
  expect(changeLine(line, { code: 'C1Z' }, pricing)).toMatchObject({ code: 'C1Z', desc: '', tarif: '' });
  // 53,03 is the full price, so the reduction to 66 % went with the old code too.
  expect(changeLine(line, { code: 'C2' }, pricing)).toMatchObject({
    tarif: '53,03',
    suffixes: ['', '', '', ''],
  });
  // Neither AB nor ABC is in the table, so the label and price can only be the user's own and have
  // to survive the correction.
  const own = { ...blankCodeLine('1'), code: 'AB', desc: 'Attestation', tarif: '20,00' };
  expect(changeLine(own, { code: 'ABC' }, pricing)).toMatchObject({ desc: 'Attestation', tarif: '20,00' });
});

test('a corrected code keeps its quantity, but kilometres never become as many consultations', () => {
  const corrected = (code: string, number: string, next: string) =>
    changeLine(typed({ code, number }), { code: next }, pricing);
  // The unit price is rounded before it is multiplied: 53,03 × 2 = 106,06, not 53,025 × 2 =
  // 106,05.
  expect(corrected('C1', '2', 'C2')).toMatchObject({ number: '2', tarif: '106,06' });
  expect(corrected('K1', '20', 'C1')).toMatchObject({ number: '1', tarif: '52,50' });
  // Left half-typed, and completed later.
  expect(changeLine(corrected('K1', '20', 'C'), { code: 'C1' }, pricing).number).toBe('1');
});

test('whatever is added to a price can be taken away again without a cent lost', () => {
  for (const letters of ['P', 'A', 'R', 'EN', 'PRAB']) {
    for (const stored of [false, true]) {
      let line = typed({ code: 'C2', number: '3', suffixes: readSuffixes(letters), is66Percent: true });
      // Without `baseTarif`, the unit price has to be found again by recognising the line's price
      // as one that the table gives.
      if (stored) line = { ...line, baseTarif: undefined };
      line = changeLine(line, { suffixes: readSuffixes('') }, pricing);
      line = changeLine(line, { number: '1' }, pricing);
      expect(changeLine(line, { is66Percent: false }, pricing).tarif).toBe('53,03');
    }
  }
});

test('the surcharge stands in every price, and a line keeps its order of factors at another date', () => {
  const surcharged = { ...pricing, surcharge: hasSurcharge(true, ' rcam ') };
  expect(hasSurcharge(true, 'CNS') || hasSurcharge(false, 'RCAM')).toBe(false);
  // 52,50 × 1,15 = 60,375 is rounded to 60,38 before it is doubled.
  expect(typed({ code: 'C1', number: '2' }, surcharged).tarif).toBe('120,76'); // 60,375 a piece
  // Here the quantity comes before the surcharge: 105,00 × 1,15 = 120,75. That one cent is how the
  // path is recognised, although the line still names "code" as its path.
  const fromTemplate = { ...typed({ code: 'C1', number: '2' }), tarif: '120,75', baseTarif: undefined };
  expect(repriceCodeForIndexDate(fromTemplate, '2026-05-31', surcharged)).toMatchObject({
    tarif: '115,00',
    tarifPath: 'template',
  });
  expect(repriceLine(typed({ code: 'C1', number: '2' }), pricing, surcharged).tarif).toBe('120,76');
  expect(repriceLine(typed({ code: 'C1', tarif: '60' }), pricing, surcharged).tarif).toBe('60');
});

test('without a table the code is all that changes', () => {
  // The quantity stays empty too, as the default of 1 is set only when a code is found.
  expect(priceCnsCode(null, 'C1', {}, blankCodeLine(), [])).toMatchObject({
    code: 'C1',
    number: '',
    tarif: '',
  });
});

test('a stored line at 66 % more follows the index of a new date', () => {
  const tables = { codes, indexes };
  // The date is set before the code, so the code is priced at that day's index: 50,00 × 1,66 =
  // 83,00 for the early line and 52,50 × 1,66 = 87,15 for the late one.
  const plus66On = (dateOfService: string) =>
    changeLine(
      changeLine({ ...blankCodeLine(), dateOfService }, { code: 'C1' }, tables),
      { isPlus66Percent: true },
      tables,
    );
  const [early, late] = [plus66On('2026-01-02'), plus66On('2030-01-01')];
  const [stored] = readInvoiceData(writeClassicData([early]))!.lines;
  expect(late.tarif).not.toBe(early.tarif);
  // The flag for 66 % more has to survive storing. Without it, 83,00 would match no price of the
  // table, and the new date would leave it unchanged.
  expect(changeLine(stored!, { dateOfService: '2030-01-01' }, tables).tarif).toBe(late.tarif);
});
