import { expect, test, vi } from 'vitest';
import { checkTemplateCodes, livreBleuSpecialtyOf, RULES_LEVEL1 } from './rules.ts';

const act = { doc: 'M', partie: 'ACTES TECHNIQUES', c: 20, page: 7 } as const;
const livreBleu = { codes: { GXA11: act, GXD11: act, GFQ15: act }, meta: { version: '1', pdfUrl: '' } };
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
  expect(check('GFQ15').needs.age).toBe(true);
  const errors = (age: number) => check('GFQ15', age).issues.filter(({ sev }) => sev === 'error').length;
  expect(errors(40)).toBe(errors(3) + 1);
});

test('a rule that throws makes the check incomplete', () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  vi.spyOn(RULES_LEVEL1[0]!, 'check').mockImplementationOnce(() => {
    throw new Error('broken rule');
  });
  expect([check('GXA11').hasFailed, check('GXA11').hasFailed]).toEqual([true, false]);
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
