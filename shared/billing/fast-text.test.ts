/*
 * Checks the way of a fast text in both directions: read into priced lines, and written from
 * templates and past invoices, where the most frequent come first. `read` cuts each line down to
 * code, suffixes and price, and the small code table keeps those prices easy to work out by hand.
 * The last test divides lines by what the CNS covers.
 */
import { expect, test } from 'vitest';
import { blankCodeLine } from './act-line.ts';
import type { CnsCodeTable } from './codes/cns-codes.ts';
import { suffixMultipliers } from './codes/suffixes.ts';
import { divideLines, fastTextOf, parseFastText, readTemplateCodes, topFastTexts } from './fast-text.ts';

/**
 * C1 costs 10 × 5,2346 = 52,35 €, rounded to the cent before any suffix counts. R.1 has no index,
 * and its coefficient is the price itself. S1 differs from it by `duplicates` and counts as
 * covered.
 */
const codes: CnsCodeTable = {
  C1: { code: 'C1', desc: 'Consultation', coefficient: '10', nomenclatureNo: '90' },
  C43: { code: 'C43', desc: 'Consultation', coefficient: '5,05', nomenclatureNo: '90' },
  'R.1': { code: 'R.1', desc: 'Rapport', coefficient: '76', nomenclatureNo: '0' },
  S1: { code: 'S1', desc: 'Rapport transmis', coefficient: '20', nomenclatureNo: '0', duplicates: true },
};
const indexes = [{ nomenclature: 90, name: 'Médecins', cns_index: '5,2346', changed_at: null }];
const read = (text: string, surcharge = false) =>
  parseFastText(text, { codes, indexes, surcharge }).map((line) => [
    line.code,
    line.suffixes.join(''),
    line.tarif,
  ]);

// The multipliers are applied together and rounded once: 52,35 × 1.1 × 2 is 115,17, while rounding
// after the E would give 115,18. A fifth letter is dropped with its effect, so the E behind CKZX
// adds nothing.
test.each([
  [
    'c1*e + C43',
    [
      ['C1', 'E', '57,59'],
      ['C43', '', '26,43'],
    ],
  ],
  ['C1*E*N', [['C1', 'EN', '115,17']]],
  ['C1*en', [['C1', 'EN', '115,17']]],
  ['C1 * P', [['C1', 'P', '15,71']]],
  [
    'C1+C1',
    [
      ['C1', '', '52,35'],
      ['C1', '', '52,35'],
    ],
  ],
  ['C1*E*Q*1*', [['C1', 'E', '57,59']]],
  ['C1*C*K*Z*X*E', [['C1', 'CKZX', '52,35']]],
  ['r.1', [['R.1', '', '76,00']]],
  ['ABC*E', [['ABC', '', '']]],
  ['', []],
  [' + ', []],
  ['*E', []],
])('the fast text %j', (text, lines) => {
  expect(read(text)).toEqual(lines);
});

test('every suffix has its say in the price', () => {
  // The letters come from the table itself, so a new suffix fails here until its price is listed,
  // in the table's order.
  const prices = Object.keys(suffixMultipliers).map((letter) => read(`C1*${letter}`)[0]!.join(' '));
  expect(prices).toEqual([
    'C1 E 57,59',
    'C1 N 104,70',
    'C1 D 104,70',
    'C1 F 104,70',
    'C1 B 78,53',
    'C1 R 26,18',
    'C1 P 15,71',
    'C1 V 65,44',
    'C1 A 23,56',
    'C1 L 60,20',
    ...['C', 'K', 'Z', 'X', 'M'].map((letter) => `C1 ${letter} 52,35`),
  ]);
});

// 15 % on top of 57,59 gives 66,23; on the unrounded 57,585 it would give 66,22.
test('the surcharge comes last, on the rounded price', () => {
  expect(read('C1*E', true)).toEqual([['C1', 'E', '66,23']]);
});

test('templates and past invoices turn into fast texts', () => {
  const template = '[{"code":"c1 ","prefixes":"en"},{"code":"C43"},{"code":""}]';
  expect(fastTextOf(readTemplateCodes(template))).toBe('C1*E*N+C43');
  expect(fastTextOf(readTemplateCodes(`{"codes":${template}}`))).toBe('C1*E*N+C43');
  expect(fastTextOf(readTemplateCodes('not JSON'))).toBe('');

  // The second and fourth invoices give the same text, as empty suffix slots are dropped and both
  // stored forms are read.
  const invoices = [
    '[{"code":"C43"}]',
    '[{"code":"C1","suffixes":["E","","",""]},{"code":"C43"}]',
    'not JSON',
    '{"codesCNS":[{"code":"C1","suffixes":["E"]},{"code":"C43"}]}',
    '[{"code":"R.1"}]',
  ].map((data) => ({ data }));
  // Without a readable limit, up to five are returned. C43 and R.1 occur once each, and equal
  // counts keep the order in which they were first met.
  expect(topFastTexts(invoices, null)).toEqual(['C1*E+C43', 'C43', 'R.1']);
  expect(topFastTexts(invoices, '2.9')).toEqual(['C1*E+C43', 'C43']);
  expect(topFastTexts(invoices, 0)).toEqual([]);
  const many = Array.from({ length: 60 }, (_, index) => ({ data: `[{"code":"C${index}"}]` }));
  expect(topFastTexts(many, 80)).toHaveLength(50);
});

test('a series of sessions counts as what is done on one day, once per invoice', () => {
  // Each argument holds the codes of one day, counted from the 10th.
  const series = (...days: string[][]) => {
    const lines = days.flatMap((codes, day) =>
      codes.map((code) => ({ code, dateOfService: `2027-03-${10 + day}` })),
    );
    return { data: JSON.stringify(lines) };
  };
  const invoices = [
    series(['ZK30', 'ZKD']),
    series(...Array.from({ length: 12 }, () => ['ZK21'])),
    series(['ZK10'], ['ZK20'], ['ZK20']),
    series(...Array.from({ length: 6 }, () => ['ZK20'])),
    series(['ZK10'], ['ZK20']),
  ];
  // ZK20 is in three invoices and ZK10 in two. ZK21 counts once despite its twelve days.
  expect(topFastTexts(invoices, null)).toEqual(['ZK20', 'ZK10', 'ZK30+ZKD', 'ZK21']);
});

test('what the CNS does not cover stands apart', () => {
  const lines = ['c1', 'R.1', 'S1', 'abc', ' '].map((code) => ({ ...blankCodeLine(), code, tarif: '10,10' }));
  const { codesCNS, codesNotCNS, totalAmountCents } = divideLines(lines, codes);
  expect(codesCNS.map(({ code }) => code)).toEqual(['C1', 'S1']);
  expect(codesNotCNS.map(({ code }) => code)).toEqual(['R.1', 'ABC']);
  // Four lines of 10,10 € count, covered or not; the one with a blank code doesn't.
  expect(totalAmountCents).toBe(4040);
});
