/*
 * Builds the settings that a practice starts with: two boards, six labels, the built-in document
 * types, and the instructions and executor that ship with the application. The caller supplies
 * `mark` and `enabled`, and the rest is put together anew on each call by the `board` and `label`
 * helpers. Boards and labels get no name of their own but a key for a text, which gives way as
 * soon as somebody renames them. Their ids are fixed, so that `demoPlaces` and stored settings can
 * point at them.
 */
import { mainExecutor } from './main-executor.ts';
import type { FileType, PracticeTaskSettings, TaskLabel } from './settings.ts';
import { shippedInstructions } from './shipped.ts';

/** Where a task stands whose own board is gone, and where new tasks begin. */
export const DEFAULT_BOARD = '598e740e-380b-436c-b5a0-62b6d5b01691';
/**
 * Board and column ids must be GUIDs, because `practiceTaskSettings` leaves out of a list what has
 * another form. Settings already stored keep the old value if one is changed here.
 */
const DEFAULT_COLUMN = '8d2da272-19b7-4578-a4b5-97481432e944';
const RESULTS_IN_WORK = '80ac2816-6a92-4f56-bb19-c093f56233c9';
const PRACTICE_BOARD = '7b896b7c-5ace-4bd4-9f72-a0d81e824ebd';
const PRACTICE_TO_DO = '7ba9e734-50ea-4f41-ab72-8ed265838f99';
const PRACTICE_IN_WORK = 'd18fcb71-f4c2-49ba-ad37-24662a286bff';
const PRACTICE_WAITING = '3511e96d-ad2d-4313-aedd-e716c4b4339f';

/** A result carries this label until the laboratory has finished it. */
export const PARTIAL_RESULT_LABEL = 'l_partial';

/** Where the demo practice puts its tasks. */
export const demoPlaces = {
  results: { boardUuid: DEFAULT_BOARD, columnUuid: RESULTS_IN_WORK },
  toDo: { boardUuid: PRACTICE_BOARD, columnUuid: PRACTICE_TO_DO },
  inWork: { boardUuid: PRACTICE_BOARD, columnUuid: PRACTICE_IN_WORK },
} as const;

/** The types of documents that every database begins with. */
export const builtInFileTypes: readonly FileType[] = [
  { id: 1, name: 'Analyses', icon: 'IconTestPipe', color: '#ff8787', sortOrder: 10, deleted: false },
  {
    id: 2,
    name: 'Medical imaging',
    icon: 'IconRadioactive',
    color: '#94d82d',
    sortOrder: 20,
    deleted: false,
  },
  { id: 3, name: 'Medical reports', icon: 'IconMail', color: '#3b82f6', sortOrder: 30, deleted: false },
];

/** The settings of a practice that hasn't changed anything yet. */
export const defaultTaskSettings = (
  own: Pick<PracticeTaskSettings, 'mark' | 'enabled'>,
): PracticeTaskSettings => ({
  ...own,
  version: 1,
  boards: [
    board(DEFAULT_BOARD, 'results', [
      [DEFAULT_COLUMN, 'new'],
      [RESULTS_IN_WORK, 'doing'],
    ]),
    board(PRACTICE_BOARD, 'practice', [
      [PRACTICE_TO_DO, 'todo'],
      [PRACTICE_IN_WORK, 'doing'],
      [PRACTICE_WAITING, 'waiting'],
    ]),
  ],
  labels: [
    label('l_urgent', 'urgent', { icon: 'alert', color: 'red', top: true }),
    label('l_call', 'call', { icon: 'phone', color: 'blue' }),
    label('l_rx', 'prescription', { icon: 'pill', color: 'teal' }),
    label('l_mail', 'mail', { icon: 'mail', color: 'violet' }),
    label('l_cmcm', 'cmcm', { text: 'CMCM', color: 'orange' }),
    label(PARTIAL_RESULT_LABEL, 'partial', { icon: 'hourglass', color: 'yellow', system: 'partial' }),
  ],
  instructions: [...shippedInstructions],
  shippedInstructions: shippedInstructions.length,
  executors: [mainExecutor],
  fileTypes: [...builtInFileTypes],
  nextFileTypeId: 4,
  regiboxTypeRules: [],
  aiSeenAt: null,
});

/**
 * The key 'results' becomes "tasks.defaults.boards.results". Reading the settings drops a
 * `nameKey` that has other characters than word characters between its dots.
 */
const board = (uuid: string, key: string, columns: [uuid: string, key: string][]) => ({
  uuid,
  name: null,
  nameKey: `tasks.defaults.boards.${key}`,
  columns: columns.map(([column, columnKey]) => ({
    uuid: column,
    name: null,
    nameKey: `tasks.defaults.columns.${columnKey}`,
  })),
});

/**
 * `look` is spread last and so wins over the blanks: 'l_cmcm' keeps `icon: null` and gets the text
 * "CMCM", which fits the five characters a label may show.
 */
const label = (
  uuid: string,
  key: string,
  look: Partial<TaskLabel> & Pick<TaskLabel, 'color'>,
): TaskLabel => ({
  uuid,
  name: null,
  nameKey: `tasks.defaults.labels.${key}`,
  icon: null,
  text: null,
  top: false,
  ...look,
});
