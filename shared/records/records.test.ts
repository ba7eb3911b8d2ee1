/*
 * Feeds the helpers around a patient's record with conflicting, badly typed or incomplete data.
 * Stored settings and recipients are expected to come back limited, defaulted or as null, never as
 * an exception.
 */
import { expect, test } from 'vitest';
import { normalizePatientHeaderDisplay, patientHeaderDisplayDefaults } from './header-display.ts';
import { manualAddressState, parseLetterRecipients } from './letter-recipients.ts';
import { healthnetSessionLabels } from './session-labels.ts';
import { formatConflictTime, mergeFixedDataTexts } from './text-conflict.ts';

// In the last case "b" and "d" are common, so their "c" stands before my "x" between them.
// Non-breaking and trailing spaces don't make lines differ, and the merged line keeps their
// spelling of them.
test.each([
  ['a\nb\nc', 'a\nB\nc', 'a\nb\nB\nc'],
  ['a\nb', 'a\nb', 'a\nb'],
  ['', 'a\nb\n', 'a\nb'],
  ['new\na', 'a\nmine', 'new\na\nmine'],
  ['Allergie :\u00a0oui  \r\nb', 'Allergie : oui\nb', 'Allergie :\u00a0oui  \nb'],
  ['a\nb\nc\nd', 'b\nx\nd\ne', 'a\nb\nc\nx\nd\ne'],
])('%j merged with %j', (theirs, mine, merged) => expect(mergeFixedDataTexts(theirs, mine)).toBe(merged));

test('the other version tells its hour today, and its day before', () => {
  const now = new Date();
  expect(formatConflictTime(now.toISOString())).toBe(now.toTimeString().slice(0, 5));
  // At noon, a shift of a few hours leaves the day as it is, and the pattern accepts any hour.
  expect(formatConflictTime('2020-06-15 12:00')).toMatch(/^15\/06\/2020 \d\d:\d\d$/);
  expect(formatConflictTime('soon')).toBeNull();
  expect(formatConflictTime('')).toBeNull();
});

test('the head of a record is read from whatever was stored', () => {
  const read = (value: unknown) => normalizePatientHeaderDisplay(value);
  expect(read(null)).toEqual(patientHeaderDisplayDefaults);
  // Without a value of its own, showTabs follows showPinnedPatients; the next check shows that its
  // own value wins.
  expect(read({ showPinnedPatients: true }).showTabs).toBe(true);
  expect(read({ showPinnedPatients: true, showTabs: false }).showTabs).toBe(false);
  const odd = read({ showNotes: ' TRUE ', showAge: 'off', showSex: 0, copyTemplate: 7 });
  expect(odd).toMatchObject({ showNotes: true, showAge: true, showSex: false, copyTemplate: '7' });
});

test('recipients stored with a letter are read as far as they make sense', () => {
  expect(parseLetterRecipients('x')).toBeNull();
  // Numbers are limited to 0 to 10, and the text '2' isn't converted but gives 1.
  expect(
    [12, '2', -1].map((copies) => parseLetterRecipients({ patient_copies: copies })?.patient_copies),
  ).toEqual([10, 1, 0]);
  const lines = ['Dr Weber', ' ', ...'123456'];
  // The second entry with id 1 and the one whose id is no number are dropped. The blank line is
  // skipped, and of the seven lines left, six are kept.
  const doctors = [
    { id: 1, s: 'Weber', sp: ['x', 2] },
    { id: 1, s: 'other' },
    { id: 'a' },
    { id: -1, lines },
  ];
  expect(parseLetterRecipients({ doctors })?.doctors).toMatchObject([
    { id: 1, s: 'Weber', sp: ['x'], sex: null },
    { id: -1, lines: ['Dr Weber', '1', '2', '3', '4', '5'] },
  ]);
  expect(manualAddressState(lines.join('\n'))).toMatchObject({ tooManyLines: true, pending: true });
});

test('a treatment is numbered within its course', () => {
  // The first session has no consultation and so gets no label, but it still counts: the second
  // one is 2 of 8.
  const sessions = [
    { acte: 'ZK10', consultationId: null },
    { acte: 'ZK11', consultationId: 5 },
  ];
  expect([...healthnetSessionLabels({ ordonnances: [{ sessions, total: 8 }] })]).toEqual([[5, 'ZK11 2 / 8']]);
});
