import { z } from 'zod';
import { repeatInput, withDay } from './repeat.ts';
import {
  aiStates,
  LONGEST_DESCRIPTION,
  LONGEST_TITLE,
  type TaskAuthor,
  type TaskPerson,
  type TaskRecord,
} from './task.ts';

/** What a change needs to know beside the task. The practice's settings fit. */
export interface TaskSurroundings {
  settings: {
    boards: readonly { uuid: string; columns: readonly { uuid: string }[] }[];
    labels: readonly { uuid: string }[];
    instructions: readonly { uuid: string; shipped: boolean }[];
  };
  people: readonly TaskPerson[];
  author: TaskAuthor;
  now: string;
}

/** The fields that a change writes. */
export type TaskPatch = Partial<TaskRecord & { description: string }>;
/** What a refused change names that doesn't exist. */
export type UnknownPart = 'board' | 'column' | 'instruction' | 'person' | 'ai';

interface Kind<Shape extends z.ZodRawShape> {
  input: Shape;
  /** Also for many tasks at once. */
  inBulk?: true;
  /** The patch, or what the change names wrongly. What only the back end can know, it adds itself. */
  apply(
    task: TaskRecord,
    change: z.output<z.ZodObject<Shape>>,
    around: TaskSurroundings,
  ): TaskPatch | UnknownPart;
}
const kind = <Shape extends z.ZodRawShape>(declared: Kind<Shape>) => declared;

const time = z.iso.datetime();
const uuid = z.string().min(1).max(100);
/** The text that the user saw when she began. The other's lines stay where only he changed them. */
const was = z.string().max(LONGEST_DESCRIPTION).optional();

export const assignee = z.union([z.object({ person: uuid }), z.object({ ai: uuid })]).nullable();
export type Assignee = z.output<typeof assignee>;

const taskChangeKinds = {
  title: kind({
    input: { title: z.string().trim().max(LONGEST_TITLE), was },
    apply: (_, { title }) => ({ title }),
  }),
  description: kind({
    input: { description: z.string().trim().max(LONGEST_DESCRIPTION), was },
    apply: (_, { description }) => ({ description }),
  }),
  labels: kind({
    input: { add: z.array(uuid).max(200).default([]), remove: z.array(uuid).max(200).default([]) },
    inBulk: true,
    apply({ labels }, { add, remove }, { settings }) {
      const kept = labels.filter((label) => !remove.includes(label));
      const known = add.filter((label) => settings.labels.some((each) => each.uuid === label));
      return { labels: [...new Set([...kept, ...known])] };
    },
  }),
  column: kind({
    input: { boardUuid: uuid, columnUuid: uuid.optional() },
    inBulk: true,
    apply(_, { boardUuid, columnUuid }, { settings }) {
      const board = settings.boards.find((each) => each.uuid === boardUuid);
      if (!board) return 'board';
      const column = columnUuid ? board.columns.find((each) => each.uuid === columnUuid) : board.columns[0];
      return column ? { boardUuid, columnUuid: column.uuid } : 'column';
    },
  }),
  assignee: kind({
    input: { assignee },
    inBulk: true,
    apply: (task, change, around) => assignTo(task, change.assignee, around),
  }),
  due: kind({ input: { dueAt: time.nullable() }, apply: (_, { dueAt }) => ({ dueAt: inFull(dueAt) }) }),
  /** Without a rule, the task keeps the one it has; null removes it. */
  schedule: kind({
    input: { showAt: time.nullable(), repeat: repeatInput.nullish() },
    apply(task, { showAt, repeat }) {
      if (!showAt) return { showAt: null, repeat: null };
      if (repeat === undefined) return { showAt: inFull(showAt) };
      const next = task.repeat?.nextUuid;
      return {
        showAt: inFull(showAt),
        repeat: repeat && { ...withDay(repeat, showAt), ...(next && { nextUuid: next }) },
      };
    },
  }),
  done: kind({ input: {}, inBulk: true, apply: finish }),
  reopen: kind({
    input: {},
    inBulk: true,
    apply: ({ doneAt }) => (doneAt ? { doneAt: null, doneByUuid: null, doneByName: null } : {}),
  }),
  patient: kind({ input: { patientId: z.number().int().positive().nullable() }, apply: () => ({}) }),
  /** Writes the task as a note into its patient's record, or takes the note back. */
  consultation: kind({ input: { on: z.boolean() }, apply: () => ({}) }),
  /** An appointment was booked for the task, which is done with that. */
  booked: kind({
    input: { at: time, with: z.string().max(200).default('') },
    apply: (task, _, around) => finish(task, {}, around),
  }),
  'scan-pages': kind({
    input: { pages: z.array(z.number().int().min(1).max(10_000)).max(10_000) },
    apply: ({ scanFiledPages }, { pages }) => ({
      scanFiledPages: [...new Set([...scanFiledPages, ...pages])].sort((one, other) => one - other),
    }),
  }),
  'ai-state': kind({
    input: { state: z.enum(aiStates).nullable() },
    apply: (_, { state }, { now }) => ({ aiState: state, aiClaimedAt: state === 'running' ? now : null }),
  }),
};

type Kinds = typeof taskChangeKinds;
type ShapeOf<Name extends keyof Kinds> = { kind: z.ZodLiteral<Name> } & Kinds[Name]['input'];
type ChangeOf<Name extends keyof Kinds> = z.output<z.ZodObject<Extract<ShapeOf<Name>, z.ZodRawShape>>>;
type InputOf<Name extends keyof Kinds> = z.input<z.ZodObject<Extract<ShapeOf<Name>, z.ZodRawShape>>>;
export type TaskChange = { [Name in keyof Kinds]: ChangeOf<Name> }[keyof Kinds];
export type TaskChangeInput = { [Name in keyof Kinds]: InputOf<Name> }[keyof Kinds];

const names = Object.keys(taskChangeKinds) as (keyof Kinds)[];
const schemaOf = (kinds: readonly (keyof Kinds)[]) =>
  z.discriminatedUnion(
    'kind',
    kinds.map((name) => z.object({ kind: z.literal(name), ...taskChangeKinds[name].input })) as never,
  ) as unknown as z.ZodType<TaskChange, TaskChangeInput>;

export const taskChange = schemaOf(names);
/** A request to change many tasks names no more. */
export const MOST_TASKS_AT_ONCE = 5000;
export const bulkTaskChange = schemaOf(names.filter((name) => 'inBulk' in taskChangeKinds[name]));

/** What a change makes of a task. The back end writes it; screens show it at once. */
export const applyTaskChange = (
  task: TaskRecord,
  change: TaskChange,
  around: TaskSurroundings,
): TaskPatch | UnknownPart => taskChangeKinds[change.kind].apply(task, change as never, around);

export function assigneeOf(task: TaskRecord): Assignee {
  if (task.assigneeAi) return task.instructionUuid ? { ai: task.instructionUuid } : null;
  return task.assigneeUuid ? { person: task.assigneeUuid } : null;
}

function assignTo(task: TaskRecord, to: Assignee, around: TaskSurroundings): TaskPatch | UnknownPart {
  const { author, now, people, settings } = around;
  const given = {
    assignedByUuid: author.uuid,
    assignedByName: author.name,
    assignedAt: now,
    aiClaimedAt: null,
  };
  if (to && 'ai' in to) {
    const instruction = settings.instructions.find((each) => each.uuid === to.ai);
    if (!instruction) return 'instruction';
    // An AI passes a task on only to what we ship: a practice's own instructions may do more than it was asked.
    const keepsIt = task.assigneeAi && task.instructionUuid === to.ai;
    if (author.kind === 'ai' && !instruction.shipped && !keepsIt) return 'ai';
    return {
      ...given,
      assigneeUuid: null,
      assigneeName: null,
      assigneeAi: true,
      instructionUuid: to.ai,
      aiState: 'queued',
    };
  }
  const person = to && people.find((each) => each.uuid === to.person);
  if (to && !person) return 'person';
  // A task that the AI has finished goes on saying so.
  const isFinished = task.aiState === 'done';
  return {
    ...given,
    assigneeUuid: person?.uuid ?? null,
    assigneeName: person?.name ?? null,
    assigneeAi: false,
    instructionUuid: isFinished ? task.instructionUuid : null,
    aiState: isFinished ? 'done' : null,
  };
}

function finish({ doneAt }: TaskRecord, _: object, { author, now }: TaskSurroundings): TaskPatch {
  return doneAt ? {} : { doneAt: now, doneByUuid: author.uuid, doneByName: author.name };
}

/** With milliseconds, so that times compare as texts. */
const inFull = (at: string | null) => at && new Date(at).toISOString();
