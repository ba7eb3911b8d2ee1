import { z } from 'zod';

/** How long the steps of a run are kept. The run itself stays. */
export const TASK_AI_RUN_STEPS_DAYS = 90;
/** The error of a run that a person has stopped. */
export const TASK_AI_RUN_STOPPED = 'stopped';

export const aiRunStatuses = ['running', 'done', 'released', 'failed'] as const;
export type AiRunStatus = (typeof aiRunStatuses)[number];

const text = z.string().nullable().catch(null);
const count = z.number().catch(0);

/** One step of a run: its start, what the model said, a tool that it called, and the end. */
export const aiRunStep = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('start'), at: z.string(), model: text, instruction: text, task: text }),
  z.object({
    kind: z.literal('turn'),
    at: z.string(),
    ms: count,
    text,
    tokensIn: count,
    tokensOut: count,
    tools: z.array(z.string()).catch([]),
  }),
  z.object({
    kind: z.literal('tool'),
    at: z.string(),
    ms: count,
    name: z.string().max(64),
    args: z.record(z.string(), z.unknown()).catch({}),
    ok: z.boolean().catch(true),
    result: z.string().catch(''),
    read: z
      .object({
        what: z.enum(['record', 'file', 'task']),
        since: z.string().optional(),
        items: z.number().optional(),
        name: text.optional(),
        pages: z.number().nullable().optional(),
        chars: count,
      })
      .nullable()
      .catch(null),
    /** The page that each picture shows. */
    images: z.array(z.number().nullable()).catch([]),
  }),
  z.object({
    kind: z.literal('end'),
    at: z.string(),
    status: z.string(),
    error: text,
    summary: text,
    tokensIn: count,
    tokensOut: count,
    costUsd: z.number().nullable().catch(null),
  }),
]);
export type AiRunStep = z.output<typeof aiRunStep>;
export type AiToolStep = Extract<AiRunStep, { kind: 'tool' }>;

/** One time that an executor worked at a task. */
export interface AiRun {
  doctorCode: string;
  id: number;
  taskUuid: string;
  taskTitle: string | null;
  executorKind: 'api' | 'mcp';
  executorUuid: string | null;
  /** The program or model that worked. */
  client: string | null;
  startedAt: string;
  finishedAt: string | null;
  status: AiRunStatus;
  /** The names of the tools, in the order of their calls. */
  tools: string[];
  error: string | null;
  tokensInput: number | null;
  tokensOutput: number | null;
  costUsd: number | null;
  /** Empty for a listing that doesn't ask for them. */
  steps: AiRunStep[];
  hasSteps: boolean;
}
