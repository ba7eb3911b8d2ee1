/*
 * Runs short stays through `generateStayLines` with a small price list and compares the code and
 * price of each day. A base stay is varied one field at a time, so each row shows the effect of
 * that field alone. The last test asks `stayTierCode` directly about tiers of the real table and
 * guards the size of the parsed lists.
 */
import { expect, test } from 'vitest';
import { generateStayLines, type HospitalStayRequest, stayTierCode } from './hospital-stay.ts';
import { hospitalStayGroups, hospitalStayKinds } from './hospital-stay-kinds.ts';

/**
 * Coefficients follow the position in the list: F11 is 1, F12 is 2, F121 is 3 and F13 is 4.
 */
const codes = Object.fromEntries(
  ['F11', 'F12', 'F121', 'F13'].map((code, index) => [
    code,
    { code, desc: `Forfait ${code}`, coefficient: String(index + 1), nomenclatureNo: '90' },
  ]),
);
/**
 * The index rises on the last day of the base stay, so F12 costs 2 × 5 = 10,00 in May but 2 × 6 =
 * 12,00 on 1 June.
 */
const indexes = [
  {
    nomenclature: 90,
    name: 'Médecins',
    cns_index: '6',
    changed_at: null,
    history: [
      { valid_from: '2026-01-01', cns_index: '5' },
      { valid_from: '2026-06-01', cns_index: '6' },
    ],
  },
];
/**
 * Both ends count, which makes four days; the third, 31 May, is a Sunday and takes F121.
 */
const stay: HospitalStayRequest = {
  seriesValue: 'sejour-base',
  startDate: '2026-05-29', // a Friday
  endDate: '2026-06-01',
  admissionDate: null,
  replacementCode: '',
  replacementDates: [],
};
/**
 * A code that the price list lacks has an empty price, hence the trailing space in 'X1 '.
 */
const billed = (request: Partial<HospitalStayRequest>) =>
  generateStayLines({ ...stay, ...request }, { codes, indexes }).map((line) => `${line.code} ${line.tarif}`);

// Admitted on 18 May, the patient is on day 12 when billing starts and on day 15 on 1 June, past
// the tier that ends at 14. A replacement date outside the stay, such as 2027-01-01, adds no line.
test.each([
  ['counts the days from its start', {}, ['F11 5,00', 'F12 10,00', 'F121 15,00', 'F12 12,00']],
  [
    'counts the days from the admission',
    { admissionDate: '2026-05-18' },
    ['F12 10,00', 'F12 10,00', 'F121 15,00', 'F13 24,00'],
  ],
  [
    'bills another code on chosen days',
    { replacementCode: 'X1', replacementDates: ['2026-05-30', '2027-01-01'] },
    ['F11 5,00', 'X1 ', 'F121 15,00', 'F12 12,00'],
  ],
  ['has no day without an end', { endDate: '' }, []],
  ['has no day when it ends before it starts', { endDate: '2026-05-20' }, []],
  ['has no day of an unknown kind', { seriesValue: 'x' }, []],
])('a stay %s', (_, request, lines) => {
  expect(billed(request)).toEqual(lines);
});

test('the last tier bills for all later days, and holidays count as Sundays', () => {
  const tiersOf = (value: string) => hospitalStayKinds.find((kind) => kind.value === value)!.tiers;
  expect(stayTierCode(tiersOf('neonatologie-intensive'), 31, false)).toBe('F808');
  expect(stayTierCode(tiersOf('reanimation'), 5, true)).toBe('F731');
  // Day 42 still belongs to the tier that ends at 42, which has no code for holidays.
  expect(stayTierCode(tiersOf('sejour-base'), 42, true)).toBe('F13');
  expect(hospitalStayGroups).toHaveLength(10);
  expect(hospitalStayKinds).toHaveLength(37);
  // 14 May 2026 is Ascension Day, a Thursday, so only the holiday rule can yield F121 here.
  expect(billed({ startDate: '2026-05-13', endDate: '2026-05-14' })).toEqual(['F11 5,00', 'F121 15,00']);
});
