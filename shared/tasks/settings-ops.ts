/*
 * Turns one requested change into new settings and leaves the given ones untouched. A table holds,
 * for each kind of change, its input fields, the right it needs and a function that returns just
 * the members it changes. Types, schemas and the lookup of rights are derived from that table. An
 * operation has to go through `practiceSettingsOp` first, since the functions count on its
 * trimming, defaults and ranges; `computePracticeSettingsOp` then applies it and merges the
 * result. Helpers that find nothing to change throw `Impossible`, which reaches the caller as
 * `undefined`.
 */
import { z } from 'zod';
import { aiProviders } from '../ai/providers.ts';
import { isBuiltInLabel } from '../files/labels.ts';
import { isRuleWord, LONGEST_RULE_WORD } from '../labs/type-words.ts';
import type { Permission } from '../permissions.ts';
import { labelColors, labelIcons } from './label-looks.ts';
import { MAIN_EXECUTOR } from './main-executor.ts';
import {
  type AiExecutor,
  type AiInstruction,
  type AiLimit,
  aiLimits,
  type FileType,
  LONGEST_INSTRUCTION,
  LONGEST_LABEL_TEXT,
  LONGEST_NAME,
  type PracticeTaskSettings,
  TASK_AI_HELPER_LIMITS,
  type TaskColumn,
  type TaskLabel,
} from './settings.ts';

interface Kind<Shape extends z.ZodRawShape> {
  /** The right to it, if it isn't "tasks.boards". */
  needs?: Permission;
  /**
   * Without `kind`, which `schemaOf` adds from the name of the entry.
   */
  input: Shape;
  /** Returns the changed members, and the id of what was created. Throws `Impossible`. */
  apply(
    settings: PracticeTaskSettings,
    op: z.output<z.ZodObject<Shape>>,
    author: SettingsAuthor,
  ): Partial<PracticeTaskSettings> & { created?: string };
}
/**
 * Stored with an instruction that is added; the other changes ignore it.
 */
export interface SettingsAuthor {
  uuid: string | null;
  name: string | null;
}
/**
 * Returns its argument as it is. The call lets TypeScript infer `Shape` for each entry, so that
 * `apply` sees the fields of its own `input`.
 */
const kind = <Shape extends z.ZodRawShape>(declared: Kind<Shape>) => declared;

/**
 * Looser than a GUID, because labels have short ids such as 'l_call'. Whether the id exists is
 * found out in `apply`.
 */
const id = z.string().min(1).max(100);
const name = z.string().trim().min(1).max(LONGEST_NAME);
const instructionText = z.string().trim().max(LONGEST_INSTRUCTION);
/**
 * For 'minutes' this allows 1 to 14. A value outside is rejected here, whereas reading stored
 * settings replaces it with the usual one.
 */
const limitOf = (limit: AiLimit) => z.number().int().min(1).max(aiLimits[limit].most);
/** 1 moves towards the end of the list, anything else towards its start. */
const direction = z.number().int();
/**
 * Null and a missing field differ: null clears the icon or text, a missing one keeps what the
 * label has.
 */
const look = {
  icon: z.enum(labelIcons).nullish(),
  text: z.string().trim().max(LONGEST_LABEL_TEXT).nullish(),
  top: z.boolean().optional(),
};
/**
 * An empty icon is allowed, but a colour needs its six hex digits: "#fff" is refused.
 */
const typeFields = {
  name,
  icon: z.string().regex(/^(Icon[A-Za-z\d]{1,60})?$/),
  color: z.string().regex(/^#[\da-f]{6}$/i),
};
const sortOrder = z.number().int().min(0).max(1_000_000);
const fileTypeId = z.number().int().positive();

/**
 * The table is built while the module loads, so the schemas it uses must stand above it. The
 * helpers further down are constants too, but they are reached only when an `apply` runs.
 */
const settingsOpKinds = {
  'board-add': kind({
    input: { name, columns: z.array(z.string().trim().max(LONGEST_NAME)).max(50).default([]) },
    apply({ boards }, { name, columns }) {
      const board = {
        uuid: newId(),
        name,
        columns: columns.filter(Boolean).map((column): TaskColumn => ({ uuid: newId(), name: column })),
      };
      // A board needs at least one column, or `practiceTaskSettings` would leave it out when the
      // settings are read again.
      if (!board.columns.length)
        board.columns = ['new', 'doing'].map((key) => ({
          uuid: newId(),
          name: null,
          nameKey: `tasks.defaults.columns.${key}`,
        }));
      return { boards: [...boards, board], created: board.uuid };
    },
  }),
  'board-rename': kind({
    input: { boardUuid: id, name },
    apply: ({ boards }, op) => ({ boards: edit(boards, op.boardUuid, renameTo(op.name)) }),
  }),
  'board-delete': kind({
    input: { boardUuid: id },
    // The last board can't go: settings without a board fail to parse.
    apply: ({ boards }, op) => ({ boards: removeOfSeveral(boards, op.boardUuid) }),
  }),

  'column-add': kind({
    input: { boardUuid: id, name },
    apply(settings, op) {
      const column = { uuid: newId(), name: op.name };
      return { ...editColumns(settings, op, (columns) => [...columns, column]), created: column.uuid };
    },
  }),
  'column-rename': kind({
    input: { boardUuid: id, columnUuid: id, name },
    apply: (settings, op) =>
      editColumns(settings, op, (columns) => edit(columns, op.columnUuid, renameTo(op.name))),
  }),
  'column-move': kind({
    input: { boardUuid: id, columnUuid: id, direction },
    apply: (settings, op) =>
      editColumns(settings, op, (columns) => move(columns, op.columnUuid, op.direction)),
  }),
  'column-delete': kind({
    input: { boardUuid: id, columnUuid: id },
    apply: (settings, op) => editColumns(settings, op, (columns) => removeOfSeveral(columns, op.columnUuid)),
  }),

  'label-add': kind({
    input: { label: z.object({ ...look, name, color: z.enum(labelColors) }) },
    apply({ labels }, { label }) {
      const blank = {
        uuid: newId(),
        name: label.name,
        icon: null,
        text: null,
        color: label.color,
        top: false,
      };
      // The blank label has neither icon nor text, so `withLook` gives it the 'check' icon unless
      // the input brings one of them.
      return { labels: [...labels, withLook(blank, label)], created: blank.uuid };
    },
  }),
  'label-update': kind({
    input: {
      labelUuid: id,
      label: z.object({ ...look, name: name.optional(), color: z.enum(labelColors).optional() }),
    },
    // A label with a system use keeps its name, and a new name for it is passed over without an
    // error. Its icon, text, colour and `top` can still change.
    apply: ({ labels }, { labelUuid, label }) => ({
      labels: edit(labels, labelUuid, (present) =>
        withLook(label.name && !present.system ? renameTo(label.name)(present) : present, label),
      ),
    }),
  }),
  'label-delete': kind({
    input: { labelUuid: id },
    apply: ({ labels }, { labelUuid }) => ({
      labels: find(labels, labelUuid).system ? impossible() : remove(labels, labelUuid),
    }),
  }),

  'instruction-add': kind({
    needs: 'tasks.ai_instructions',
    input: { name, text: instructionText.default('') },
    apply({ instructions }, { name, text }, author) {
      // Has no `executorUuid`, which means that the main executor works under it.
      const added: AiInstruction = {
        ...{ uuid: newId(), kind: 'generic', name, text, shipped: false },
        ...{ authorUuid: author.uuid, authorName: author.name },
      };
      return { instructions: [...instructions, added], created: added.uuid };
    },
  }),
  'instruction-update': kind({
    needs: 'tasks.ai_instructions',
    input: {
      instructionUuid: id,
      name: name.optional(),
      text: instructionText.optional(),
      executorUuid: id.optional(),
    },
    apply({ instructions, executors }, { instructionUuid, name, text, executorUuid }) {
      // Called only for its throw: an instruction can't be given to an executor that isn't in the
      // list.
      if (executorUuid) find(executors, executorUuid);
      return {
        instructions: edit(instructions, instructionUuid, (present) => {
          const named = name === undefined ? present : renameTo(name)(present);
          // Both are taken off and put back only where they still hold. A new text replaces
          // `textKey`, just as a new name replaces `nameKey`; without a new text the key stays.
          const { textKey, executorUuid: former, ...rest } = named;
          // Choosing the main executor is stored as no executor at all, so naming `MAIN_EXECUTOR`
          // takes a former helper off the instruction.
          const worker = executorUuid ?? former;
          return {
            ...rest,
            ...(text === undefined ? textKey && { textKey } : { text }),
            ...(worker && worker !== MAIN_EXECUTOR && { executorUuid: worker }),
          };
        }),
      };
    },
  }),
  'instruction-delete': kind({
    needs: 'tasks.ai_instructions',
    input: { instructionUuid: id },
    apply: ({ instructions }, op) => ({ instructions: remove(instructions, op.instructionUuid) }),
  }),

  'executor-add': kind({
    needs: 'tasks.ai_instructions',
    input: { name, provider: z.enum(aiProviders).optional() },
    apply({ executors }, { name, provider }) {
      const uuid = newId();
      // With a provider it becomes an 'api' executor, which starts in manual mode with an empty
      // model and the usual limits. Without one it is 'mcp' and has nothing to set but its name.
      const added: AiExecutor = provider
        ? { kind: 'api', uuid, name, provider, model: '', mode: 'manual', limits: TASK_AI_HELPER_LIMITS }
        : { kind: 'mcp', uuid, name };
      return { executors: [...executors, added], created: uuid };
    },
  }),
  'executor-update': kind({
    needs: 'tasks.ai_instructions',
    input: {
      executorUuid: id,
      model: z.string().trim().max(200).optional(),
      mode: z.enum(['auto', 'manual']).optional(),
      limits: z
        .object({ steps: limitOf('steps'), minutes: limitOf('minutes'), perDay: limitOf('perDay') })
        .partial()
        .optional(),
    },
    // Limits are merged one by one: `{ steps: 50 }` leaves minutes and tasks per day as they were.
    // An 'mcp' executor has none of these fields, so the change is impossible for it.
    apply: ({ executors }, { executorUuid, limits, model, mode }) => ({
      executors: edit(executors, executorUuid, (executor) =>
        executor.kind === 'api'
          ? {
              ...executor,
              model: model ?? executor.model,
              mode: mode ?? executor.mode,
              limits: { ...executor.limits, ...limits },
            }
          : impossible(),
      ),
    }),
  }),
  'executor-rename': kind({
    needs: 'tasks.ai_instructions',
    input: { executorUuid: id, name },
    apply: ({ executors }, { executorUuid, name }) => ({
      executors:
        executorUuid === MAIN_EXECUTOR ? impossible() : edit(executors, executorUuid, renameTo(name)),
    }),
  }),
  /** The main executor takes over the instructions of one that is deleted. */
  'executor-delete': kind({
    needs: 'tasks.ai_instructions',
    input: { executorUuid: id },
    // Dropping `executorUuid` is what hands an instruction to the main executor; instructions of
    // other helpers keep theirs.
    apply: ({ executors, instructions }, { executorUuid }) => ({
      executors: executorUuid === MAIN_EXECUTOR ? impossible() : remove(executors, executorUuid),
      instructions: instructions.map(({ executorUuid: worker, ...instruction }) => ({
        ...instruction,
        ...(worker && worker !== executorUuid && { executorUuid: worker }),
      })),
    }),
  }),

  /** Written by the application itself, when an outside AI works. */
  'ai-seen': kind({
    needs: 'tasks.ai_instructions',
    input: { at: z.iso.datetime() },
    apply: (_, { at }) => ({ aiSeenAt: at }),
  }),

  /** A board can't be switched off: its tasks would be out of sight. */
  enabled: kind({ input: { enabled: z.literal(true) }, apply: () => ({ enabled: true }) }),

  'file-type-add': kind({
    needs: 'settings.access',
    input: { ...typeFields, sortOrder: sortOrder.optional() },
    apply({ fileTypes, nextFileTypeId }, type) {
      // Leaves gaps of ten: after 10, 20 and 30 comes 40. The 0 makes the first type of an empty
      // list get 10. Deleted types count too.
      const afterAll = Math.max(0, ...fileTypes.map((each) => each.sortOrder)) + 10;
      // The order of the spread matters: a `sortOrder` in the input wins over `afterAll`, while
      // `id` and `deleted` can't be set from outside.
      const added = { sortOrder: afterAll, ...type, id: nextFileTypeId, deleted: false };
      return {
        fileTypes: [...fileTypes, added],
        nextFileTypeId: nextFileTypeId + 1,
        created: String(nextFileTypeId),
      };
    },
  }),
  'file-type-update': kind({
    needs: 'settings.access',
    input: { fileTypeId, ...z.object({ ...typeFields, sortOrder }).partial().shape },
    // Fields that are left out aren't among the changes, so they keep their value.
    apply: (settings, { fileTypeId, ...changes }) => editFileType(settings, fileTypeId, changes),
  }),
  'file-type-move': kind({
    needs: 'settings.access',
    input: { fileTypeId, sortOrder },
    apply: (settings, { fileTypeId, sortOrder }) => editFileType(settings, fileTypeId, { sortOrder }),
  }),
  'file-type-delete': kind({
    needs: 'settings.access',
    input: { fileTypeId },
    // The type is only marked and stays in the list, so rules that point at its id still survive a
    // reading of the settings.
    apply: (settings, { fileTypeId }) =>
      isBuiltInLabel(fileTypeId) ? impossible() : editFileType(settings, fileTypeId, { deleted: true }),
  }),

  'regibox-rule-add': kind({
    needs: 'settings.access',
    input: { word: z.string().trim().max(LONGEST_RULE_WORD), fileTypeId },
    apply({ fileTypes, regiboxTypeRules }, { word, fileTypeId }) {
      // A type marked as deleted gets no new rules.
      const isKnown = fileTypes.some((type) => type.id === fileTypeId && !type.deleted);
      if (!isRuleWord(word) || !isKnown) impossible();
      const rule = { uuid: newId(), word, fileTypeId };
      // Goes to the end, behind the rules that are already there. The first match decides, so an
      // earlier rule can take precedence until this one is moved up.
      return { regiboxTypeRules: [...regiboxTypeRules, rule], created: rule.uuid };
    },
  }),
  'regibox-rule-move': kind({
    needs: 'settings.access',
    input: { ruleUuid: id, direction },
    apply: ({ regiboxTypeRules }, op) => ({
      regiboxTypeRules: move(regiboxTypeRules, op.ruleUuid, op.direction),
    }),
  }),
  'regibox-rule-delete': kind({
    needs: 'settings.access',
    input: { ruleUuid: id },
    apply: ({ regiboxTypeRules }, op) => ({ regiboxTypeRules: remove(regiboxTypeRules, op.ruleUuid) }),
  }),
};

type Kinds = typeof settingsOpKinds;
type Shapes = { [Name in keyof Kinds]: z.ZodObject<Kinds[Name]['input']> };
type OpOf<Name extends keyof Kinds> = { kind: Name } & z.output<Shapes[Name]>;
type InputOf<Name extends keyof Kinds> = { kind: Name } & z.input<Shapes[Name]>;
/**
 * Looking up the mapped type by all its keys gives a union in which each `kind` stays tied to its
 * own fields.
 */
export type PracticeSettingsOp = { [Name in keyof Kinds]: OpOf<Name> }[keyof Kinds];
export type PracticeSettingsOpInput = { [Name in keyof Kinds]: InputOf<Name> }[keyof Kinds];

/**
 * Mapping over the names loses which name belongs to which shape, so the casts state the type
 * again. With three names, as in `typeRuleOp`, the schema accepts those kinds and rejects the
 * rest.
 */
const schemaOf = <Name extends keyof Kinds>(...names: Name[]) =>
  z.discriminatedUnion(
    'kind',
    names.map((name) => z.object({ kind: z.literal(name), ...settingsOpKinds[name].input })) as never,
  ) as unknown as z.ZodType<{ [Each in Name]: OpOf<Each> }[Name], { [Each in Name]: InputOf<Each> }[Name]>;

/** One change of the practice's settings. */
export const practiceSettingsOp = schemaOf(...(Object.keys(settingsOpKinds) as (keyof Kinds)[]));
/** One change of the rules that give a delivery its type. */
export const typeRuleOp = schemaOf('regibox-rule-add', 'regibox-rule-move', 'regibox-rule-delete');

/**
 * 'column-add' declares no right and gives 'tasks.boards'; 'executor-add' gives
 * 'tasks.ai_instructions'.
 */
export const permissionOf = ({ kind }: PracticeSettingsOp): Permission =>
  (settingsOpKinds[kind] as { needs?: Permission }).needs ?? 'tasks.boards';

/** The change names something that doesn't exist, or would remove what must stay. */
class Impossible extends Error {}
/**
 * The type `never` lets it stand as a value after `??` or in a conditional, where it ends the
 * whole change.
 */
const impossible = (): never => {
  throw new Impossible();
};

/** Returns the settings after a change and the id of what it created, or nothing if the change is impossible. */
export function computePracticeSettingsOp(
  settings: PracticeTaskSettings,
  op: PracticeSettingsOp,
  author: SettingsAuthor = { uuid: null, name: null },
): { next: PracticeTaskSettings; created?: string } | undefined {
  try {
    // `created` is split off so that it doesn't end up in the settings. No entry returns `mark` or
    // `version`, so both come out as they went in. The cast is needed because TypeScript can't
    // link the kind of `op` to the `apply` that was looked up by it.
    const { created, ...changed } = settingsOpKinds[op.kind].apply(settings, op as never, author);
    return { next: { ...settings, ...changed }, created };
  } catch (error) {
    // Only the expected refusal becomes `undefined`; any other error is passed on.
    if (error instanceof Impossible) return undefined;
    throw error;
  }
}

const newId = () => crypto.randomUUID();

interface Item {
  uuid: string;
}
/**
 * Throws `Impossible` for an unknown id, so the helpers built on it never work with an index of
 * -1.
 */
const find = <Kept extends Item>(list: readonly Kept[], uuid: string): Kept =>
  list.find((each) => each.uuid === uuid) ?? impossible();

/**
 * The changed item keeps its place, and the list passed in stays as it was.
 */
const edit = <Kept extends Item>(list: readonly Kept[], uuid: string, change: (item: Kept) => Kept): Kept[] =>
  list.with(list.indexOf(find(list, uuid)), change(find(list, uuid)));

const remove = <Kept extends Item>(list: readonly Kept[], uuid: string): Kept[] =>
  list.toSpliced(list.indexOf(find(list, uuid)), 1);

/**
 * The length is checked first: with a single item left, even an unknown id ends as impossible.
 */
const removeOfSeveral = <Kept extends Item>(list: readonly Kept[], uuid: string): Kept[] =>
  list.length > 1 ? remove(list, uuid) : impossible();

function move<Kept extends Item>(list: readonly Kept[], uuid: string, direction: number): Kept[] {
  const item = find(list, uuid);
  // Before the first item this is -1 and after the last one the length of the list. Neither holds
  // an item, so the move is refused.
  const place = list.indexOf(item) + (direction === 1 ? 1 : -1);
  // The place still fits after the removal: moving A on in A, B, C gives place 1, removing it
  // leaves B, C, and inserting it there gives B, A, C.
  return list[place] ? remove(list, uuid).toSpliced(place, 0, item) : impossible();
}

/**
 * Takes `nameKey` away along with the old name, so the part no longer refers to a default text. It
 * returns a function so that it can be handed to `edit`.
 */
const renameTo =
  (name: string) =>
  <Named extends { nameKey?: string }>({ nameKey: _, ...item }: Named) =>
    ({ ...item, name }) as unknown as Named;

/**
 * Shared by the column changes. An unknown board throws before `change` is called.
 */
const editColumns = (
  { boards }: PracticeTaskSettings,
  { boardUuid }: { boardUuid: string },
  change: (columns: TaskColumn[]) => TaskColumn[],
) => ({ boards: edit(boards, boardUuid, (board) => ({ ...board, columns: change(board.columns) })) });

function editFileType({ fileTypes }: PracticeTaskSettings, id: number, changes: Partial<FileType>) {
  // A type marked as deleted counts as missing, so it can't be edited, moved or deleted again.
  const type = fileTypes.find((each) => each.id === id && !each.deleted) ?? impossible();
  return { fileTypes: fileTypes.with(fileTypes.indexOf(type), { ...type, ...changes }) };
}

/** A label has an icon or a text: giving one takes away the other. */
function withLook(
  label: TaskLabel,
  given: Partial<Pick<TaskLabel, 'icon' | 'text' | 'color' | 'top'>>,
): TaskLabel {
  // The defaults fill in only for undefined. A null icon stays null and so clears the one the
  // label had.
  const { icon = label.icon, text = label.text, color = label.color, top = label.top } = given;
  // Each side is cleared by the other being given. Giving 'pill' and "Tel" together therefore
  // clears both, and the label ends up with 'check'. An empty text clears no icon and is stored as
  // null.
  const shown = {
    icon: given.text ? null : icon,
    text: given.icon ? null : text || null,
  };
  if (!shown.icon && !shown.text) shown.icon = 'check';
  // The name isn't taken from `given`, even if the caller's object has one; renaming is left to
  // `renameTo`.
  return { ...label, ...shown, color, top };
}
