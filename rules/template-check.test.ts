/*
 * Runs template checks on small invented nomenclatures and compares the issues, notes, needs and
 * unknown codes that come back. The first tests put three codes through the engine's own rules.
 * The table after them feeds listed remarks to the same entry point, and the last one maps
 * specialty numbers to keys.
 */
import { expect, test, vi } from 'vitest';
import { checkTemplateCodes, type LivreBleu, livreBleuSpecialtyOf, RULES_LEVEL1 } from './rules.ts';

const act = { doc: 'M', partie: 'ACTES TECHNIQUES', c: 20, page: 7 } as const;
const livreBleu: LivreBleu = {
  codes: { GXA11: act, GXD11: act, GFQ15: act },
  remarques: [],
  meta: { version: '1', pdfUrl: '' },
};
const check = (codes: string, age?: number) =>
  checkTemplateCodes(
    livreBleu,
    codes.split(' ').map((code) => ({ code, suffixes: [] })),
    { specialty: 'orl', age },
  );

test('errors come first with their page, and an unknown code is named once', () => {
  const { issues, unknownCodes, needs } = check('GXA11 GXD11 NONE NONE');
  expect(issues[0]?.sev).toBe('error');
  expect(issues).toContainEqual(
    expect.objectContaining({ msg: expect.stringContaining('non cumulables'), pdfPage: 7 }),
  );
  expect([unknownCodes, needs.age]).toEqual([['NONE'], false]);
});

test('the age is asked for only where a rule reads it', () => {
  // No age is passed here, yet the need is reported: the getter in `checkTemplateCodes` records
  // that a rule read the age, whatever its value.
  expect(check('GFQ15').needs.age).toBe(true);
  const errors = (age: number) => check('GFQ15', age).issues.filter(({ sev }) => sev === 'error').length;
  // Comparing two ages cancels out errors that don't depend on age, so exactly one error must come
  // from being 40 rather than 3.
  expect(errors(40)).toBe(errors(3) + 1);
});

test('a rule that throws makes the check incomplete', () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  // The first level 1 rule has to run for GXA11, otherwise the mock stays unused and the first
  // result below would be false.
  vi.spyOn(RULES_LEVEL1[0]!, 'check').mockImplementationOnce(() => {
    throw new Error('broken rule');
  });
  // Evaluated left to right: the first call uses up the throwing mock, the second runs the real
  // rule and starts from a fresh result.
  expect([check('GXA11').hasFailed, check('GXA11').hasFailed]).toEqual([true, false]);
});

/**
 * The text equals the kind, so an expected message shows which remark fired. An empty `codes`
 * string splits to one empty entry, which the filter drops. `more` comes last and can override any
 * default, even with undefined.
 */
const listed = (kind: 'text' | 'assistance-none' | 'non-cumul' | 'requires', codes: string, more = {}) => ({
  ...{ kind, codes: codes.split(' ').filter(Boolean), requires: [], text: kind, ch: 'Ch', page: 9 },
  ...more,
});
const withRemarks: LivreBleu = {
  ...livreBleu,
  codes: { T1: { ch: 'Ch' }, T2: { ch: 'Ch', partie: 'ACTES TECHNIQUES' }, T3: {}, T4: {}, T5: {} },
  remarques: [
    listed('assistance-none', 'T1 T2'),
    listed('non-cumul', 'T3 T4 T5'),
    listed('requires', 'T1 T2', { requires: ['T4', 'T5'] }),
    listed('text', ''),
    listed('text', 'T5', { ch: undefined, se: 'Se' }),
  ],
};

test.each([
  ['T4 T1', [], ['Ch: T1']],
  ['T4 T1*P', ['1 DERIVED-ASSISTANCE-T1 T1P : assistance-none'], ['Ch: T1']],
  ['T4 T3 T4', ['1 DERIVED-NON-CUMUL-T3-T4-T5 non-cumul'], []],
  ['T3 T2 T1', ['2 DERIVED-REQUIRES-T1-T2 requires'], ['Ch: T2, T1']],
  ['T5 T5', [], ['Se: T5']],
])('the remarks listed with the nomenclature judge %s', (codes, findings, notes) => {
  // "T1*P" becomes code T1 with suffixes ["P"]; a plain "T4" gets none. Codes must be two
  // characters long.
  const rows = codes.split(' ').map((row) => ({ code: row.slice(0, 2), suffixes: row.split('*').slice(1) }));
  const result = checkTemplateCodes(withRemarks, rows, { specialty: null });
  const errors = result.issues.filter(({ sev }) => sev === 'error');
  // Row indexes count from zero: in "T4 T3 T4" the single non-cumul error sits on index 1, the T3.
  expect(errors.map(({ codeIdx, ruleId, msg }) => `${codeIdx} ${ruleId} ${msg}`)).toEqual(findings);
  expect(errors.every(({ ruleRef, pdfPage }) => ruleRef === 'Ch' && pdfPage === 9)).toBe(true);
  expect(result.notes.map((note) => `${note.scope}: ${note.codes.join(', ')}`)).toEqual(notes);
});

test.each([
  [30, { key: 'orl' }],
  [83, { key: 'dentiste' }],
  [42, { key: null, otherNomenclature: 'Kinésithérapie' }],
  [61, { key: null, unmapped: true }],
  [null, { key: null, unmapped: false }],
])('speciality %s', (specialty_v2, expected) => {
  expect(livreBleuSpecialtyOf({ specialty_v2, specialty_v2_text: null })).toMatchObject(expected);
});
