/*
 * Runs the settings operations against a test practice and checks what ends up stored. Most cases
 * play two people who started from the same state: the second save still carries the old `base`,
 * and must either merge with the first or be refused with `changed_meanwhile`. Where the stored
 * form matters, the tests write or read the setting directly in the database, past the operations.
 */
import { expect, test } from 'vitest';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { testPractice } from '../app/testing.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

/**
 * The smallest layout these tests store: one column with one item. The width tells one layout from
 * another.
 */
const layoutOfWidth = (width: number) => ({
  columns: [{ items: [{ component: 'historyList', height: 10, unit: '%' }], width, unit: '%' }],
});

test('a layout is stored only when it can be read, and only with the right to the settings', async () => {
  const { ask, userWithout } = testPractice();
  await ask('set-patient-layout', { value: classicTemplate.layout });
  // A column without items is refused. The last expectation of this test shows that neither
  // refusal touched the stored template.
  await expect(
    ask('set-patient-layout', { value: { columns: [{ width: 30, items: [] }] } }),
  ).rejects.toThrow();
  const askAsSecretary = await userWithout('settings.access');
  await expect(askAsSecretary('set-patient-layout', { value: layoutOfWidth(30) })).rejects.toMatchObject({
    code: 'permission_denied',
  });
  expect((await askAsSecretary('get-patient-page-settings')).layout).toEqual(classicTemplate.layout);
});

// Saving widths 1 to 31 pushes out 1. Saving 5 again removes its old row and adds a new one, so 5
// moves to the front and nothing else drops off: 5, 31 down to 6, then 4, 3, 2 make 30.
test('the history keeps the 30 newest layouts, each once', async () => {
  const { ask } = testPractice();
  for (const width of [...Array.from({ length: 31 }, (_, index) => index + 1), 5]) {
    await ask('save-layout-history', { layoutJson: JSON.stringify(layoutOfWidth(width)) });
  }
  const widths = (await ask('get-layout-history')).map(
    ({ layout_json }) => JSON.parse(layout_json).columns[0].width,
  );
  expect([widths.length, ...widths.slice(0, 2), ...widths.slice(-4)]).toEqual([30, 5, 31, 6, 4, 3, 2]);
});

test('an older header record is completed when it is read, and a partial change keeps the other switches', async () => {
  const { db, doctor, ask } = testPractice();
  writeSetting(db, doctor, 'patientHeaderDisplay', '{"showPinnedPatients":"yes"}');
  // Called for its side effect: reading the page settings completes the header record and writes
  // it back, which the direct read below then finds.
  await ask('get-patient-page-settings');
  expect(readJsonSetting(db, 'patientHeaderDisplay')).toMatchObject({
    showTabs: true,
    showPrintButton: false,
  });
  expect(await ask('set-patient-header-display', { value: { showAge: false } })).toMatchObject({
    showTabs: true,
    showAge: false,
  });
});

test('two people change the history’s actions, and each keeps the other’s change', async () => {
  const { db, doctor, ask } = testPractice();
  const start = { showInMenu: ['letter', 'cve'], showInPanel: ['text'] };
  // Written past the operation, because `ofNewerVersion` stands for a member this version doesn't
  // know. It has to survive all the saves below.
  writeSetting(
    db,
    doctor,
    'patientHistoryActionsConfig',
    JSON.stringify({ version: 2, ...start, ofNewerVersion: 1 }),
  );
  const save = (value: object, base: object) =>
    ask('set-patient-history-actions', { value, base: { value: base } });
  await save({ showInMenu: ['letter', 'cve', 'dsp'] }, { showInMenu: start.showInMenu });
  // The base is still the list without `dsp`. Measured against it, this save only removes
  // `letter`, so the `dsp` added meanwhile stays and the result is `cve`, `dsp`. The null says
  // that `composerRows` had no value at the start.
  await save({ showInMenu: ['cve'], composerRows: 3 }, { showInMenu: start.showInMenu, composerRows: null });
  await save({ saveConsultationWithoutAsking: true }, {});
  expect(readJsonSetting(db, 'patientHistoryActionsConfig')).toEqual({
    version: 2,
    showInMenu: ['cve', 'dsp'],
    showInPanel: ['text'],
    composerRows: 3,
    saveConsultationWithoutAsking: true,
    ofNewerVersion: 1,
  });
  // The stored value is 3, neither the base 1 nor the new 5, so a single number can't be merged
  // and the save is refused.
  await expect(save({ composerRows: 5 }, { composerRows: 1 })).rejects.toThrow('changed_meanwhile');
});

test('a member of a settings record is saved alone, and checked like the whole', async () => {
  const { ask } = testPractice();
  // The empty base makes each save a change of just the members it sends.
  const save = (value: object) => ask('save-navbar-personalization', { value, base: { value: {} } });
  await save({ displayName: 'Cabinet Weber' });
  await save({ navbarBg: '#112233' });
  await expect(save({ navbarBg: 'red' })).rejects.toThrow('invalid_input');
  expect(await ask('get-navbar-personalization')).toMatchObject({
    displayName: 'Cabinet Weber',
    navbarBg: '#112233',
    avatarPosition: 'bottom',
  });
});

test('two people arrange the record, open forms and rename its blocks', async () => {
  const { ask } = testPractice();
  // Without a readable layout the page shows the classic template, and `setPatientLayout` compares
  // a base with that same template, so the first save matches.
  const { columns } = (await ask('get-patient-page-settings')).layout ?? classicTemplate.layout;
  const save = (width: number, base: object) =>
    ask('set-patient-layout', { value: { columns: layoutOfWidth(width).columns }, base: { value: base } });
  await save(30, { columns });
  // The base still holds the columns from before width 30 was saved.
  await expect(save(40, { columns })).rejects.toThrow('changed_meanwhile');
  expect((await ask('get-patient-page-settings')).layout).toEqual(layoutOfWidth(30));

  // Both calls claim that no panel width was set. The merge goes into `panelWidths`, so `letter`
  // and `text` both remain.
  const show = (value: object) =>
    ask('set-patient-history-action-display', { value, base: { value: { panelWidths: {} } } });
  await show({ panelWidths: { letter: 400 } });
  await show({ panelWidths: { text: 350 }, letter: { mode: 'modal' } });
  expect((await ask('get-patient-page-settings')).historyActionDisplay).toMatchObject({
    panelWidths: { letter: 400, text: 350 },
    letter: { mode: 'modal' },
  });

  const paint = (value: Record<string, string>) =>
    ask('set-history-icon-colors', { value, base: { value: {} } });
  await paint({ pdf: '#ef4444' });
  await paint({ zip: '#10b981' });
  await expect(paint({ doc: 'url(x)' })).rejects.toThrow();
  await ask('set-patient-growth-charts-min-width', { value: 900 });
  expect(await ask('get-patient-page-settings')).toMatchObject({
    historyIconColors: { pdf: '#ef4444', zip: '#10b981' },
    growthChartsMinWidth: 640,
  });

  const [one, other] = await ask('get-fixed-data-types');
  // The base is the name as first read. After `one` has been renamed, its old name no longer
  // matches the stored one, so the third rename is refused.
  const rename = ({ id, name }: { id: number; name: string }, to: string) =>
    ask('rename-fixed-data-types', { names: { [id]: to }, base: { names: { [id]: name } } });
  await rename(one!, 'Antécédents familiaux');
  await rename(other!, 'Opérations');
  await expect(rename(one!, 'Famille')).rejects.toThrow('changed_meanwhile');
  const names = (await ask('get-fixed-data-types')).map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(['Antécédents familiaux', 'Opérations']));
});
