import { z } from 'zod';
import { labelColors, labelIcons } from './label-looks.ts';

export const LONGEST_NAME = 100;
export const LONGEST_LABEL_TEXT = 5;
export const LONGEST_INSTRUCTION = 20_000;

/** A copy of the settings may come from an earlier version: what can't be read in a list is left out of it. */
const readable = <Item extends z.ZodType>(item: Item) =>
  z
    .array(z.union([item, z.unknown().transform(() => null)]))
    .transform((list) => list.filter((each) => each !== null) as z.output<Item>[]);

const id = z.guid();
/** Without a name of its own, a part that comes with the application is shown under the text of its `nameKey`. */
const naming = {
  name: z
    .string()
    .transform((name) => name.trim().slice(0, LONGEST_NAME) || null)
    .nullable()
    .catch(null),
  nameKey: z
    .string()
    .regex(/^tasks\.defaults(\.\w+)+$/)
    .optional()
    .catch(undefined),
};

const column = z.object({ uuid: id, ...naming });
const board = z.object({
  uuid: id,
  ...naming,
  columns: readable(column).refine((columns) => columns.length > 0),
});

const label = z.object({
  /** The labels that come with the application have short ids. */
  uuid: z.string().min(1).max(100),
  ...naming,
  /** An icon or a short text, never both. */
  icon: z.enum(labelIcons).nullable().catch(null),
  text: z.string().max(LONGEST_LABEL_TEXT).nullable().catch(null),
  color: z.enum(labelColors).catch('gray'),
  /** Marks important tasks on the edge of their cards. */
  top: z.boolean().catch(false),
  /** What the application itself uses the label for. Such a label can't be changed. */
  system: z.string().optional().catch(undefined),
});

const instruction = z.object({
  uuid: id,
  kind: z.literal('split').or(z.literal('generic')).catch('generic'),
  ...naming,
  text: z
    .string()
    .transform((text) => text.trim().slice(0, LONGEST_INSTRUCTION))
    .catch(''),
  textKey: naming.nameKey,
  authorUuid: z.string().nullable().catch(null),
  authorName: z.string().nullable().catch(null),
  shipped: z.boolean().catch(false),
  /** Absent for the main executor. */
  executorUuid: id.optional().catch(undefined),
});

const executor = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('mcp'), uuid: id, ...naming }),
  z.object({
    kind: z.literal('api'),
    uuid: id,
    ...naming,
    provider: z.string(),
    model: z.string().catch(''),
    mode: z.enum(['auto', 'manual']).catch('manual'),
    limits: z.object({ steps: z.number(), minutes: z.number(), perDay: z.number() }),
  }),
]);

const fileType = z.object({
  id: z.number().int().positive(),
  name: z.string().trim().min(1).max(LONGEST_NAME),
  icon: z.string(),
  color: z.string(),
  sortOrder: z.number().int().min(0).catch(0),
  deleted: z.boolean().catch(false),
});

const typeRule = z.object({ uuid: id, word: z.string().min(1), fileTypeId: z.number().int() });

/** The settings that all doctors of a practice share: its task board, and the types of its documents. */
export const practiceTaskSettings = z
  .object({
    /** The practice that the settings belong to, and how often they were changed. */
    mark: id,
    version: z.number().int().min(1),
    enabled: z.boolean().catch(false),
    boards: readable(board).refine((boards) => boards.length > 0),
    labels: readable(label).default([]),
    instructions: readable(instruction).default([]),
    /** The first one is the main executor. */
    executors: readable(executor).default([]),
    /** One id means the same type in the documents of every doctor. */
    fileTypes: readable(fileType).default([]),
    nextFileTypeId: z.number().int().catch(0),
    /** The first word that is found in the path of a delivery gives its type. */
    regiboxTypeRules: readable(typeRule).default([]),
    aiSeenAt: z.iso.datetime().nullable().catch(null),
  })
  .transform((settings) => {
    const typeIds = settings.fileTypes.map((type) => type.id);
    const helpers = settings.executors.slice(1).map(({ uuid }) => uuid);
    return {
      ...settings,
      instructions: settings.instructions.map(({ executorUuid, ...each }) =>
        executorUuid && helpers.includes(executorUuid) ? { ...each, executorUuid } : each,
      ),
      nextFileTypeId: Math.max(settings.nextFileTypeId, 4, ...typeIds.map((typeId) => typeId + 1)),
      regiboxTypeRules: settings.regiboxTypeRules.filter(({ fileTypeId }) => typeIds.includes(fileTypeId)),
    };
  });

export type PracticeTaskSettings = z.output<typeof practiceTaskSettings>;
export type TaskBoard = PracticeTaskSettings['boards'][number];
export type TaskColumn = TaskBoard['columns'][number];
export type TaskLabel = PracticeTaskSettings['labels'][number];
export type FileType = PracticeTaskSettings['fileTypes'][number];
