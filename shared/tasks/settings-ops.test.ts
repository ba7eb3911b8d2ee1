/*
 * Checks the changes of the practice's settings, and the reading of a stored copy, against the
 * default settings. The changes go through the schema first and then through the computation, as
 * `change` chains them. Since a change returns new settings, the cases share one starting point
 * and don't depend on their order.
 */
import { expect, test } from 'vitest';
import { defaultTaskSettings, PARTIAL_RESULT_LABEL } from './default-settings.ts';
import { practiceTaskSettings } from './settings.ts';
import {
  computePracticeSettingsOp,
  type PracticeSettingsOpInput,
  practiceSettingsOp,
} from './settings-ops.ts';

const settings = defaultTaskSettings({ mark: crypto.randomUUID(), enabled: false });
/**
 * The first default board has two columns, so moving its first column on by one reverses them.
 */
const [board] = settings.boards;
const [{ uuid: boardUuid, columns }, columnUuid] = [board!, board!.columns[0]!.uuid];
const change = (op: PracticeSettingsOpInput) =>
  computePracticeSettingsOp(settings, practiceSettingsOp.parse(op))?.next;
const label = (labelUuid: string, look: object) =>
  change({ kind: 'label-update', labelUuid, label: look })!.labels.find(({ uuid }) => uuid === labelUuid);

test('a change keeps the settings whole', () => {
  // In turn: no place before the first column, an unknown board, a label with a system use, a
  // built-in type, and a word that `isRuleWord` refuses.
  const impossible: PracticeSettingsOpInput[] = [
    { kind: 'column-move', boardUuid, columnUuid, direction: 0 },
    { kind: 'column-rename', boardUuid: 'gone', columnUuid, name: 'A' },
    { kind: 'label-delete', labelUuid: PARTIAL_RESULT_LABEL },
    { kind: 'file-type-delete', fileTypeId: 2 },
    { kind: 'regibox-rule-add', word: 'a/b', fileTypeId: 1 },
  ];
  expect(impossible.map(change)).toEqual(impossible.map(() => undefined));
  expect(change({ kind: 'column-move', boardUuid, columnUuid, direction: 1 })!.boards[0]!.columns).toEqual(
    columns.toReversed(),
  );
  // The blank name is trimmed to nothing and dropped, which leaves no column and brings in the two
  // default ones.
  expect(change({ kind: 'board-add', name: 'Labo', columns: [' '] })!.boards.at(-1)!.columns).toMatchObject([
    { nameKey: 'tasks.defaults.columns.new' },
    { nameKey: 'tasks.defaults.columns.doing' },
  ]);
  // The highest `sortOrder` is 30, so the new type gets 40.
  expect(change({ kind: 'file-type-add', name: 'ECG', icon: '', color: '#000000' })).toMatchObject({
    fileTypes: { length: 4, 3: { id: 4, sortOrder: 40 } },
    nextFileTypeId: 5,
  });
});

// 'l_call' begins with the phone icon and no text.
test.each([
  [{ text: 'Tel' }, { icon: null, text: 'Tel' }],
  [
    { icon: 'pill', text: 'Tel' },
    { icon: 'check', text: null },
  ],
  [{ icon: null }, { icon: 'check', text: null }],
  [{ name: 'Appel' }, { icon: 'phone', name: 'Appel' }],
])('a label given %o shows %o', (given, shown) => expect(label('l_call', given)).toMatchObject(shown));

test('a copy from elsewhere loses only what can’t be read', () => {
  const { boards } = settings;
  // The added board goes because its only column has an unreadable id, and the string 'board'
  // because it is no object.
  const stored = {
    ...settings,
    boards: [{ ...board, columns: [{ uuid: 'x' }] }, ...boards, 'board'],
    instructions: [{ uuid: crypto.randomUUID(), kind: 'new', executorUuid: settings.executors[0]!.uuid }],
    fileTypes: [...settings.fileTypes, { id: 7, name: 'ECG', icon: '', color: '' }],
    nextFileTypeId: 2,
  };
  const read = practiceTaskSettings.parse(JSON.parse(JSON.stringify(stored)));
  // Type 7 is in the list, so the next id is 8 although 2 was stored.
  expect(read).toMatchObject({ boards, nextFileTypeId: 8, instructions: [{ kind: 'generic' }] });
  expect(read.instructions[0]).not.toHaveProperty('executorUuid');
  expect(practiceTaskSettings.safeParse({ ...stored, boards: [] }).success).toBe(false);
});
