/*
 * Tests which entries `forgottenIn` names before printing and that `without` removes just those.
 * Each case opens a real `Composer` on drafts from a mocked back end, changes it as a doctor
 * would, and compares the names. The mock and the cases share one array of drafts, which `opened`
 * refills each time.
 */
import { expect, test, vi } from 'vitest';
import { localMoment } from '#shared/dates.ts';
import { prescriptionDraftTypes as types } from '#shared/records/consultations.ts';
import { forgottenIn, without } from './forgotten.ts';
import { Composer, type ComposerState, textOf } from './store.ts';

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory could not reach an
 * ordinary constant.
 */
const drafts = vi.hoisted(() => [] as object[]);

vi.mock('../../data/bridge.ts', async (original) => ({
  ...(await original<object>()),
  // Reads get the drafts, and any other call gets its own text back. The rest of the module stays
  // real.
  callBackEnd: async (name: string, input: { text: string }) =>
    name.startsWith('get-') ? drafts : input.text,
}));

const penicillin = { line1: 'Amoxicilline', line2: '3 par jour', medicationId: null };
const usual = { line1: 'Amlodipine', line2: null, medicationId: null };
const analysis = (cnsCodeId: number) => ({
  cnsCodeId,
  code: `B${cnsCodeId}`,
  desc: `Test ${cnsCodeId}`,
  label: '',
});
const hoursAgo = (hours: number) => localMoment(new Date(Date.now() - hours * 3_600_000));

/** The composer of a record that was opened on these drafts. */
async function opened(begun_at: string | null, texts: Record<number, string>) {
  // Finds nothing and stores nothing, so the content comes from the drafts alone and no case
  // affects the next.
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} });
  const rows = Object.entries(texts).map(([type, text]) => ({
    prescription_type_id: Number(type),
    text,
    begun_at,
  }));
  // Changes the array in place, since the mock holds on to this very one.
  drafts.splice(0, drafts.length, ...rows);
  const composer = new Composer('90000001', 1);
  composer.open();
  await composer.load();
  return composer;
}
const named = (composer: Composer, tab: ComposerState['tab']) => {
  const { blocks, textLines, analyses } = forgottenIn(composer, tab);
  return [
    ...blocks.map(({ line1 }) => line1),
    ...textLines.map(({ line_text }) => line_text),
    ...analyses.map(({ desc }) => desc),
  ];
};

// The limit is one hour, so the cases lie on both sides of it. An unknown time counts as old.
test.each([
  ['two hours ago', hoursAgo(2), ['Amoxicilline']],
  ['at an unknown time', null, ['Amoxicilline']],
  ['half an hour ago', hoursAgo(0.5), []],
])('a medicine that was begun %s', async (_, begun, expected) => {
  // A block saved with `tmp` is named like any other.
  const composer = await opened(begun, {
    [types.medications]: JSON.stringify([{ ...penicillin, tmp: true }]),
  });
  // Added after the opening, so it must not be named however old the drafts are.
  composer.set({ blocks: [usual, ...composer.state.blocks] });
  expect(named(composer, 'medications')).toEqual(expected);
  composer.set(without(composer.state, forgottenIn(composer, 'medications')));
  // With one name expected the slice ends at 1 and only `Amlodipine` is left. With none it ends at
  // 2 and both stay.
  expect(composer.state.blocks.map(({ line1 }) => line1)).toEqual(
    ['Amlodipine', 'Amoxicilline'].slice(0, 2 - expected.length),
  );
});

test('a medicine that this window still holds, while the drafts can’t be read', async () => {
  const composer = await opened(hoursAgo(2), { [types.medications]: JSON.stringify([penicillin]) });
  // Opened again without a load, as when the read fails. What the composer already held still
  // counts as standing there at the opening, while `usual`, added afterwards, doesn't.
  composer.open();
  composer.set({ blocks: [...composer.state.blocks, usual] });
  expect(named(composer, 'medications')).toEqual(['Amoxicilline']);
  // After this the same lines are no longer named, though they are still in the composer.
  composer.keepAll();
  expect(named(composer, 'medications')).toEqual([]);
});

test('only what would be printed with the tab, and hasn’t been written on since, is named', async () => {
  const composer = await opened(hoursAgo(30), {
    [types.medications]: JSON.stringify([penicillin, usual]),
    [types.analyses]: JSON.stringify([analysis(1)]),
    [types.text]: 'Chère consœur,',
    [types.textKind]: 'letter',
  });
  expect(composer.isToBeFinished).toBe(true);
  // The changed posology makes the penicillin a line that was written on, and the second analysis
  // wasn't there at the opening. So one old entry remains in each of the two tabs.
  composer.set({
    blocks: [{ ...penicillin, line2: '2 par jour' }, usual],
    analyses: [analysis(1), analysis(2)],
  });
  // The text is just as old but is a letter, so its own tab names nothing.
  expect([named(composer, 'medications'), named(composer, 'analyses'), named(composer, 'text')]).toEqual([
    ['Amlodipine'],
    ['Test 1'],
    [],
  ]);
  composer.keepAll();
  expect(named(composer, 'medications')).toEqual([]);

  // A text of the kind `analyses` is compared line by line: the old line is named, the one typed
  // since is not, and only the latter survives `without`.
  const request = await opened(hoursAgo(2), { [types.text]: 'Hémogramme', [types.textKind]: 'analyses' });
  request.setText('Hémogramme\nGlycémie');
  expect(named(request, 'text')).toEqual(['Hémogramme']);
  request.set(without(request.state, forgottenIn(request, 'text')));
  expect(textOf(request.state)).toBe('Glycémie');
});
