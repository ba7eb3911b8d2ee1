/*
 * Checks the round trip through flat values and a three-way merge: a depth saved by a colleague
 * and a sextant recorded here, both begun from an empty chart, must both survive.
 */
import { expect, test } from 'vitest';
import { mergeVersions } from '#shared/merge-versions.ts';
import { newChart, sextantsOf } from '#shared/perio/chart.ts';
import { examOfValues, valuesOfExam } from './merge.ts';

test('a first sextant is merged into an exam that a colleague has saved meanwhile', () => {
  const version = (data = newChart()) => valuesOfExam({ examDate: '2026-03-04', data });
  const theirs = version({ teeth: { 16: { sites: { b: { ppd: 6 } } } } });
  // Changes one sextant and leaves the others as they are in a new chart.
  const bpe = sextantsOf(newChart()).map((sextant, index) =>
    index === 3 ? { code: 2, star: true } : sextant,
  );
  const { merged } = mergeVersions({ start: version(), theirs, mine: version({ ...newChart(), bpe }) });
  expect(examOfValues(merged).data).toMatchObject({ teeth: { 16: { sites: { b: { ppd: 6 } } } }, bpe });
});
