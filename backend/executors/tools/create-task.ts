/*
 * Offers models a tool that makes a new task out of the one they work on. It first checks the
 * right to the source task and resolves the doctor, patient, labels, assignee and place. Then the
 * path splits: with pages, filePages separates them from the scan and adjusts the resulting task;
 * without pages, makeTask creates a titled task. makeTask also keeps a short memory of its
 * attempts, so that a repeated request leads to the same task.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { TaskRecord } from '#shared/tasks/task.ts';
import type { Assignee, TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { tool } from '../../ai/ai.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import { taskOperations } from '../../tasks/operations.ts';
import { moveOperations } from '../../tasks/tasks.ts';
import { asExecutor } from '../executor-call.ts';
import {
  type Board,
  doctorView,
  findAssignee,
  findLabels,
  findPlace,
  labelNames,
  readBoard,
} from './board.ts';
import { type OwnTask, rememberCreated, requireOwnTask, taskIdOf } from './claims.ts';
import { type ToolContext, toolError } from './context.ts';
import { answerOf, readPatientId } from './task-tools.ts';
import { assigneeView, patientView, placeView } from './task-view.ts';

/** A model that repeats itself gets the first task again, also if its answer got lost on the way from the server. */
const REPEAT_MS = 10 * 60_000;
/**
 * An entry without taskId is an attempt whose answer hasn't arrived. Its requestKey is used again
 * for the next try.
 */
const recent = new Map<string, { at: number; requestKey: string; taskId?: string }>();

const optional = (description: string) => z.string().optional().describe(description);

const input = {
  from_task_id: z.string().describe('The task you are working on (claimed).'),
  pages: z
    .array(z.number().int().min(1))
    .optional()
    .describe('Pages (from 1) of the scanned PDF of from_task_id that become the new document.'),
  patient_id: optional('The patient_id from find_patient.'),
  doctor_id: optional(
    'The addressee’s doctor_id from list_people or list_ai_tasks when leaving the patient field empty.',
  ),
  title: optional('Title of the new task (with pages: the name of the new document).'),
  description: optional('Optional description of a task without pages.'),
  labels: z.array(z.string()).optional().describe('Optional labels (name or label_id).'),
  assignee: optional(
    'Optional: a person_id, or the ai_instruction_id of an instruction shipped with Vuzo (an instruction written by the practice is given to a task only by a person). Without it, pages go to whoever receives that doctor’s new results, and a task without pages to the person who handed from_task_id to the AI.',
  ),
  board: optional('Optional board (name or id).'),
  column: optional('Optional column (name or id).'),
  source_ref: optional(
    'Optional: the id of the outside item the task is made from, for example an e-mail’s id; the same id never makes a second task.',
  ),
};
type Input = z.output<z.ZodObject<typeof input>>;

export const createTaskTool = tool('create_task', {
  title: 'Create a task',
  description:
    'Creates a task from the task being worked on (from_task_id). With pages, the selected PDF pages become a document in the patient’s record and a task for the doctor identified by patient_id; requesting the same pages again returns the same task. If the patient is uncertain or their card exists only at another doctor, pass only the addressee’s doctor_id: the new task then has an empty patient field. Without pages, create a titled task for a patient (patient_id) or a doctor (doctor_id).',
  hints: 'write',
  offered: ['runner', 'mcp'],
  input,
  async run(given, context: ToolContext) {
    // Comes first, so a model without a right to the source task gets no further.
    const own = await requireOwnTask(context, given.from_task_id, { argument: 'from_task_id' });
    const board = await readBoard(context.call);
    // Everything is resolved before the first write: an unknown label or column throws here, while
    // no page has been filed and no task made.
    const wanted: Wanted = { ...targetOf(board, own, given), ...chosenFields(board, own, given) };
    // An empty list of pages counts as no pages, and then a title is required.
    const made = given.pages?.length
      ? await filePages(context, own, wanted, given.pages)
      : await makeTask(context, own, wanted, given);
    // A note means that no new task was made. It returns before rememberCreated, so finding an
    // existing task by its source_ref gives no right to change it.
    if ('note' in made) return answerOf({ done: true, task_id: made.taskId, note: made.note });
    const { task } = made;
    rememberCreated(taskIdOf(task));
    return answerOf({
      done: true,
      task_id: taskIdOf(task),
      title: task.title,
      doctor: doctorView(board, task.doctorCode),
      patient: task.patient && patientView(task.doctorCode, task.patient),
      assignee: assigneeView(board, task),
      labels: labelNames(board, task.labels),
      ...placeView(board, task),
    });
  },
});

/**
 * In assignee, undefined means that none was chosen, while null hands the task back. The two must
 * not be merged, because filePages sends a change for null but none for undefined.
 */
interface Wanted {
  doctor: DoctorCode;
  patientId: number | null;
  title: string;
  labels: string[];
  assignee: Assignee | undefined;
  place: { boardUuid: string; columnUuid?: string } | undefined;
}

function targetOf({ doctors }: Board, own: OwnTask, { patient_id, doctor_id }: Input) {
  const patient = patient_id?.trim() ? readPatientId(patient_id) : null;
  const named = doctor_id?.trim()
    ? (DoctorCode.parse(doctor_id) ?? toolError('doctor_id is not valid.'))
    : null;
  // Both ids may be given as long as they agree. A contradiction is refused rather than settled in
  // favour of one of them.
  if (patient && named && patient.doctor !== named)
    toolError(
      'patient_id belongs to another doctor than doctor_id: give one of them (patient_id names its doctor).',
    );
  // The patient's doctor comes first, then the named one, then the doctor of the source task. With
  // only a doctor_id, patientId becomes null and the patient field stays empty.
  const doctor = patient?.doctor ?? named ?? own.doctor;
  if (!doctors.some((each) => each.doctor === doctor))
    toolError(`This computer cannot reach ${getDoctorName(doctor) ?? doctor} in Vuzo.`);
  return { doctor, patientId: patient?.patientId ?? null };
}

function chosenFields(board: Board, own: OwnTask, given: Input) {
  // The assignee is looked up among the people of the doctor who receives the task, who may be
  // another than the source task's doctor.
  const { doctor } = targetOf(board, own, given);
  // A column alone is enough to set a place. It is then searched on the source task's board if
  // pages are filed, and on the first board otherwise.
  const place = { board: given.board?.slice(0, 300), column: given.column?.slice(0, 300) };
  return {
    title: given.title?.trim().slice(0, 300) ?? '',
    labels: findLabels(board, given.labels ?? []),
    assignee: given.assignee ? findAssignee(board, given.assignee.slice(0, 200), { doctor }) : undefined,
    place:
      place.board || place.column
        ? findPlace(board, place, given.pages?.length ? own.task.boardUuid : undefined)
        : undefined,
  };
}

type Made = { task: TaskRecord } | { taskId: string; note: string };

/**
 * Works in two requests, which may concern two doctors: the split is asked of the source task's
 * doctor, the changes of the receiving one. If the second fails, the document and its task exist
 * already.
 */
async function filePages(
  { call }: ToolContext,
  own: OwnTask,
  wanted: Wanted,
  pages: number[],
): Promise<Made> {
  const { doctor, patientId, title, labels, assignee, place } = wanted;
  const { task } = await call.ask(
    moveOperations['split-scan'],
    {
      ...{ uuid: own.task.uuid, claimedAt: own.claimedAt, pages, title: title || undefined },
      ...{ toDoctor: doctor, toPatientId: patientId },
    },
    own.doctor,
  );
  // Holds only what was chosen. Labels without an assignee or place give a single change; with
  // nothing chosen, the second request is skipped and the task is returned as the split made it.
  const changes: TaskChangeInput[] = [
    ...(labels.length ? [{ kind: 'labels' as const, add: labels }] : []),
    ...(assignee === undefined ? [] : [{ kind: 'assignee' as const, assignee }]),
    ...(place ? [{ kind: 'column' as const, ...place }] : []),
  ];
  return changes.length
    ? call.ask(taskOperations['update-task'], { uuid: task.uuid, changes }, doctor)
    : { task };
}

async function makeTask(
  { executor }: ToolContext,
  own: OwnTask,
  wanted: Wanted,
  given: Input,
): Promise<Made> {
  const { doctor, patientId, title, labels, assignee, place } = wanted;
  if (!title) toolError('title is required for a task without pages.');
  // The age counts from the first attempt and isn't renewed by repeats: an entry from 10:00 still
  // serves at 10:09 and is dropped at 10:10.
  for (const [known, { at }] of recent) if (Date.now() - at >= REPEAT_MS) recent.delete(known);
  // Source task, doctor, patient and title make a request the same. Another description or other
  // labels don't make it a new one within that time.
  const key = [own.taskId, doctor, patientId ?? '', title].join('\n');
  const attempt = recent.get(key) ?? { at: Date.now(), requestKey: randomUUID() };
  if (attempt.taskId) return { taskId: attempt.taskId, note: 'This task was already created.' };
  // Stored before the request is sent. If that throws, the entry stays, and the next try sends the
  // same requestKey instead of a fresh one.
  recent.set(key, attempt);
  // The new task is linked to the source task, and whoever assigned that one is passed on as the
  // giver.
  const input = {
    ...{ source: 'ai' as const, title, description: given.description, patientId, labels, assignee },
    ...{ linkedFromUuid: own.task.uuid, giverUuid: own.task.assignedByUuid, ...place },
    sourceRef: given.source_ref?.slice(0, 200),
  };
  const { task, existing } = await asExecutor(
    executor,
    doctor,
    (call) => call.ask(taskOperations['create-task'], input),
    attempt.requestKey,
  );
  const taskId = taskIdOf(task);
  if (existing) return { taskId, note: 'A task was already made from this source_ref: no second task.' };
  // Set only for a task made just now. From here on, a repeat is answered from memory without
  // asking the server.
  attempt.taskId = taskId;
  return { task };
}
