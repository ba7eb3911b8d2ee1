import { z } from 'zod';
import { aiProviders } from '../ai/providers.ts';
import { labelColors, labelIcons } from './label-looks.ts';
import { MAIN_EXECUTOR, mainExecutor } from './main-executor.ts';
import { shippedInstructions } from './shipped.ts';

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

/** What an executor may use for one task, and how many tasks it may take in a day. A claim lasts a quarter of an hour. */
export const aiLimits = {
  steps: { usual: 40, most: 200 },
  minutes: { usual: 10, most: 14 },
  perDay: { usual: 100, most: 1000 },
} as const;
export type AiLimit = keyof typeof aiLimits;
export const TASK_AI_HELPER_LIMITS: Record<AiLimit, number> = {
  steps: aiLimits.steps.usual,
  minutes: aiLimits.minutes.usual,
  perDay: aiLimits.perDay.usual,
};

const limit = (name: AiLimit) => z.number().int().min(1).max(aiLimits[name].most).catch(aiLimits[name].usual);

const executor = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('mcp'), uuid: id, ...naming }),
  z.object({
    kind: z.literal('api'),
    uuid: id,
    ...naming,
    provider: z.enum(aiProviders),
    model: z.string().catch(''),
    mode: z.enum(['auto', 'manual']).catch('manual'),
    limits: z
      .object({ steps: limit('steps'), minutes: limit('minutes'), perDay: limit('perDay') })
      .catch(TASK_AI_HELPER_LIMITS),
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
    /** How many of the instructions that come with the application the practice has had. */
    shippedInstructions: z.number().int().min(0).catch(0),
    aiSeenAt: z.iso.datetime().nullable().catch(null),
  })
  .transform((settings) => {
    const typeIds = settings.fileTypes.map((type) => type.id);
    const others = settings.executors.filter(({ uuid }) => uuid !== MAIN_EXECUTOR);
    const helpers = others.map(({ uuid }) => uuid);
    const instructions = [
      ...settings.instructions,
      // One that the practice has deleted doesn't come back.
      ...shippedInstructions.slice(settings.shippedInstructions),
    ];
    return {
      ...settings,
      executors: [mainExecutor, ...others],
      shippedInstructions: shippedInstructions.length,
      instructions: instructions.map(({ executorUuid, ...each }) => ({
        ...each,
        ...(executorUuid && helpers.includes(executorUuid) && { executorUuid }),
      })),
      nextFileTypeId: Math.max(settings.nextFileTypeId, 4, ...typeIds.map((typeId) => typeId + 1)),
      regiboxTypeRules: settings.regiboxTypeRules.filter(({ fileTypeId }) => typeIds.includes(fileTypeId)),
    };
  });

export type PracticeTaskSettings = z.output<typeof practiceTaskSettings>;
export type AiInstruction = z.output<typeof instruction>;
export type AiExecutor = PracticeTaskSettings['executors'][number];
export type ApiExecutor = Extract<AiExecutor, { kind: 'api' }>;
export type TaskBoard = PracticeTaskSettings['boards'][number];
export type TaskColumn = TaskBoard['columns'][number];
export type TaskLabel = PracticeTaskSettings['labels'][number];
export type FileType = PracticeTaskSettings['fileTypes'][number];
