/*
 * Checks the paging of texts and lab tests, the default expiry, the birth date in place of a
 * matricule, and the fuzzy drug search. Most tests are tables of inputs with their expected
 * result.
 */
import { expect, test } from 'vitest';
import { fuzzySearch } from '../fuzzy-search.ts';
import { fillPrescriptionFreeText } from './free-text.ts';
import { renderLabPrescription } from './pages.ts';
import { paginateTextLines } from './paginate.ts';
import { headOf } from './prescription.ts';
import { defaultExpiry } from './settings.ts';

const times = (count: number, entry = 'a') => Array<string>(count).fill(entry);

// The numbers are entries per page. 62 narrow letters count as two lines because 62 / 61 is
// rounded up, while 50 capitals do so by their measured width. A medicine takes three lines with
// its empty one: 14 make 42, and a fifteenth would pass 44.
test.each<[string, string[], number[]]>([
  ['nothing', [], []],
  ['full pages', times(44 + 73 + 1), [44, 73, 1]],
  ['a line of 62 characters', [...times(43), 'i'.repeat(62)], [43, 1]],
  ['capitals that are wider than counted', [...times(43), 'M'.repeat(50)], [43, 1]],
  ['medicines', times(15, 'name\ninstructions\n'), [14, 1]],
  ['typed line breaks', times(9, 'name\nmorning\nnoon\nnight\n'), [8, 1]],
  ['an entry that is longer than a page', [times(130).join('\n')], [44, 73, 13]],
])('pagination of %s', (_, entries, counts) => {
  expect(paginateTextLines(entries).map((page) => page.length)).toEqual(counts);
});

// The first sheet holds 7 tests and the next one 11, so 18 fill two. The extra test without a code
// would push 7 to a second sheet if it counted.
test.each([
  [0, 1],
  [7, 1],
  [8, 2],
  [18, 2],
  [19, 3],
])('%i lab tests take %i sheets', (count, sheets) => {
  // This `meta` is broken JSON, which must read as an empty object and not throw.
  const head = headOf({ created_at: null, incident_date: null, incident_number: null, meta: '{' });
  const tests = [{ label: 'no code' }, ...times(count).map((code) => ({ code }))];
  expect(renderLabPrescription(1, head, tests, { patient: {}, doctor: {} }).sheets).toHaveLength(sheets);
});

// A month after 31 January ends on the last day of February. An offset of 0 gives 31 July, and the
// string 'true' doesn't enable the setting.
test.each([
  [{ enabled: true, offsetMonths: 1 }, '2027-02-28 00:00:00'],
  [{ enabled: true, offsetMonths: 0 }, '2027-07-31 00:00:00'],
  [{ enabled: 'true' }, null],
])('the default expiry %o', (setting, expiry) => {
  expect(defaultExpiry({ kind: setting }, 'kind', '2027-01-31')).toBe(expiry);
});

test('a patient without matricule is named by the birth date', () => {
  const patient = { no_matricule: 1, matricule: '1985031500000', birth_date: '1985-03-15' };
  expect(fillPrescriptionFreeText('{patientMatricule}', { patient, doctor: {} })).toBe('15/03/1985');
});

const drugs = ['Co-amoxicilline 875 mg', 'Amoxicilline 500 mg', 'Paracétamol 500 mg', 'Paracétamol 1 g'];
// The numbers found are positions in `drugs`, best match first.
test.each<[string, number, number[]]>([
  ['amox', 0.5, [1, 0]],
  ['500 PARACE', 0.5, [2]],
  ['paracetmol 1g', 0.5, [3]],
  ['paracetmol', 0.8, []],
  ['amoxicilline 600', 0, []],
  ['paracetamol 1 g', 1, [3]],
  ['paracetamol', 1, []],
  [' ', 0, []],
])('the drug search for "%s" at %d', (query, threshold, found) => {
  expect(fuzzySearch(drugs, String)(query, threshold).items).toEqual(found.map((index) => drugs[index]));
});
