/*
 * Gives an AI client the tools to work through the task board: list the waiting tasks, claim one,
 * look up patients, people, labels and boards, then comment on the task, change it, hand it on or
 * complete it. claim_task stores the claim through holdClaim; the tools that change a task get it
 * back through requireOwnTask and send claimedAt along with the change. Labels, assignees and
 * places named by the client are resolved against a freshly read board before the update goes out.
 * Handing on and completing belong at the end of the work.
 */
import { z } from 'zod';
import { displayName } from '#shared/tasks/shipped.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { type ToolAnswer, tool } from '../../ai/ai.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { Refusal } from '../../core/refusal.ts';
import { taskOperations } from '../../tasks/operations.ts';
import { aiOperations, attachmentOperations } from '../../tasks/tasks.ts';
import {
  doctorView,
  findAssignee,
  findLabels,
  findPlace,
  instructionView,
  labelNames,
  notReachedField,
  personName,
  readBoard,
} from './board.ts';
import { heldClaimOf, holdClaim, type OwnTask, readTaskId, requireOwnTask, taskIdOf } from './claims.ts';
import { sentenceOf, type ToolContext, toolError } from './context.ts';
import { assigneeView, patientView, placeView, taskAnswer } from './task-view.ts';

/**
 * JSON leaves out keys whose value is undefined, so the handlers can pass missing values as they
 * are. A null stays visible to the client.
 */
export const answerOf = (answer: object): ToolAnswer => ({ text: JSON.stringify(answer) });

/**
 * The input schema shared by the tools. In several handlers a local taskId, the id returned by
 * readTaskId or requireOwnTask, hides it.
 */
export const taskId = z
  .string()
  .describe(
    'The task_id given by list_ai_tasks or create_task, for example "27182818.6f1c2e40-…". Pass it exactly.',
  );
const offered = ['runner', 'mcp'] as const;
/**
 * Limits the tasks in one list_ai_tasks answer and is quoted in that tool's description. The
 * number of waiting tasks is reported uncut.
 */
const MOST_LISTED = 20;

/** Changes a task under the claim by which the caller holds it. */
export const changeOwn = (
  { call }: ToolContext,
  { doctor, task, claimedAt }: OwnTask,
  changes: TaskChangeInput[],
) => call.ask(taskOperations['update-task'], { uuid: task.uuid, changes, claimedAt }, doctor);

export const taskTools = [
  tool('list_ai_tasks', {
    title: 'List the AI tasks',
    description: `Lists the tasks of the Vuzo task board that wait for the AI, oldest first, at most ${MOST_LISTED} at a time, with the number of all tasks waiting. Each task names the instruction it must follow by instruction_id, and each instruction's text is given once, in instructions. Work only on these tasks. When the user writes only "Go" (or "Vas-y", "Los": the same word in any language), start here and process the waiting tasks without asking. Read-only.`,
    hints: 'read',
    offered,
    input: {},
    async run(_, { call }: ToolContext) {
      const board = await readBoard(call);
      // Returns a separate answer for each doctor, so the counts and the tasks have to be put
      // together here.
      const { answers } = await call.ofPractice(aiOperations['list-waiting-ai-tasks'], {});
      const waiting = answers.reduce((sum, { answer }) => sum + answer.waiting, 0);
      // Merge, sort, then cut, in this order: cutting before the sort could drop an old task of a
      // doctor who comes late in the list. createdAt is compared as text, which gives the order in
      // time as long as the timestamps share one format that starts with the year.
      const tasks = answers
        .flatMap(({ answer }) => answer.tasks)
        .sort((one, other) => one.createdAt.localeCompare(other.createdAt))
        .slice(0, MOST_LISTED);
      // Several tasks can share an instruction. The Set sends its text once, and the tasks point
      // to it by instruction_id.
      const instructions = [...new Set(tasks.map(({ instructionUuid }) => instructionUuid))];
      // next_step follows from the two counts: 33 waiting and 20 listed tells the client that
      // these are the oldest 20 of 33 and to list again afterwards; 5 and 5 just asks for the
      // first claim; an empty list ends the work.
      return answerOf({
        waiting,
        tasks: tasks.map((task) => ({
          task_id: taskIdOf(task),
          instruction_id: task.instructionUuid,
          title: task.title,
          doctor: doctorView(board, task.doctorCode).name,
          patient: task.patient && patientView(task.doctorCode, task.patient).name,
          ...(task.document && { document: task.document.name }),
          created_at: task.createdAt,
          ...(task.dueAt && { due_at: task.dueAt }),
        })),
        instructions: Object.fromEntries(
          instructions.flatMap((uuid) => {
            // For an instruction that instructionView does not find, name and text are undefined,
            // and the client sees an empty object under its id.
            const { name, text } = instructionView(board, uuid) ?? {};
            // A task without an instruction adds no entry; its missing uuid would otherwise turn
            // into a text key.
            return uuid ? [[uuid, { name, text }]] : [];
          }),
        ),
        ...notReachedField(board),
        next_step: !tasks.length
          ? 'Nothing is waiting for the AI. Tell the user.'
          : waiting > tasks.length
            ? `Call claim_task with the task_id of the first task. These are the oldest ${tasks.length} of the ${waiting} tasks waiting: when they are finished, call list_ai_tasks again for the next ones.`
            : 'Call claim_task with the task_id of the first task.',
      });
    },
  }),

  tool('claim_task', {
    title: 'Claim a task',
    description:
      'Takes a waiting task before working on it, so that no other program works on it at the same time. Returns the instruction, patient, document, comments and change history. If the claim is refused, leave the task alone. A claim lasts 15 minutes: finish the task before that with assign_task or complete_task.',
    hints: 'write',
    offered,
    input: { task_id: taskId },
    // Takes the task, remembers the claim, then reads the task. If the caller repeats the call
    // while it still holds the claim, it gets the task again and not a refusal, so a lost answer
    // can be fetched once more.
    async run({ task_id }, context: ToolContext) {
      const { call, client } = context;
      const { doctor, uuid, taskId } = readTaskId(task_id);
      try {
        const { task, runId } = await call.ask(aiOperations['claim-task'], { uuid, client }, doctor);
        // Stored as soon as the claim succeeds: the later tools and the check in the catch block
        // recognize the holder by this claimedAt.
        holdClaim(context, taskId, { claimedAt: task.aiClaimedAt!, runId });
        context.onClaimed?.();
      } catch (error) {
        // A Refusal carries its reason in detail. Any other error gives an empty object here, so
        // reason stays undefined and the client gets the sentence of the error itself.
        const { reason, claimedAt } = (error instanceof Refusal ? error.detail : {}) as Record<
          string,
          string
        >;
        // A running task is the caller's own if the time in the refusal equals the time it holds.
        // Held 10:15:00 and refused with 10:15:00 goes on; refused with 10:20:00 means that
        // another claim is in force. With nothing held, the comparison fails.
        const isOwn = reason === 'running' && claimedAt === heldClaimOf(context, taskId)?.claimedAt;
        if (!isOwn) toolError(reason ? whyRefused(reason, claimedAt) : sentenceOf(error));
      }
      // Read after the claim, so the answer shows the task as claimed, also when the claim was
      // made by an earlier call.
      const task = await call.ask(taskOperations['get-task'], { uuid }, doctor);
      return taskAnswer(call, await readBoard(call), task);
    },
  }),

  tool('get_task', {
    title: 'Read a task',
    description:
      'Reads the instruction, patient, document, comments and change history of a task given to the AI or made by it. Lab results come as text with the laboratory’s own marks, copied as the laboratory sent them; Vuzo adds no judgement of its own and does not compare values with reference ranges. A PDF includes its available text. To read a scanned page, request its picture with page_images. Read-only.',
    hints: 'read',
    offered,
    input: {
      task_id: taskId,
      page_images: z
        .array(z.number().int().min(1))
        .max(10)
        .optional()
        .describe('Page numbers to return as images, starting at 1. Request up to 10 at a time.'),
    },
    // Works from the task_id alone: unlike the tools that change a task, this handler asks for no
    // claim. Without page_images, taskAnswer falls back to an empty list of pages.
    async run({ task_id, page_images }, { call }: ToolContext) {
      const { doctor, uuid } = readTaskId(task_id);
      const task = await call.ask(taskOperations['get-task'], { uuid }, doctor);
      return taskAnswer(call, await readBoard(call), task, page_images);
    },
  }),

  tool('find_patient', {
    title: 'Find a patient',
    description:
      'Searches the patients of the available doctors. Search by the full matricule first; if the number is missing or has no exact match, search by name or date of birth (DD.MM.YYYY). The same person has a separate patient_id at each doctor. For a document, use the patient_id from the doctor it is addressed to, if available. Read-only.',
    hints: 'read',
    offered,
    input: {
      query: z
        .string()
        .describe(
          'Full matricule (social security number) first. Otherwise a name or date of birth (DD.MM.YYYY). At least 2 characters.',
        ),
    },
    async run({ query }, { call }: ToolContext) {
      // Trimmed before the length check, so " a " counts as one character and is refused. Text
      // beyond 100 characters is cut off.
      const wanted = query.trim().slice(0, 100);
      if (wanted.length < 2) toolError('query needs at least 2 characters.');
      const board = await readBoard(call);
      const { answers } = await call.ofPractice(aiOperations['find-patients-for-ai'], { query: wanted });
      // patient_id puts the doctor in front of the patient's number, because the number alone does
      // not tell at which doctor it counts. readPatientId takes the two apart again.
      return answerOf({
        patients: answers.flatMap(({ doctor, answer }) =>
          answer.map(({ id, name, maidenName, birthDate, matricule }) => ({
            patient_id: `${doctor}.${id}`,
            name,
            ...(maidenName && { maiden_name: maidenName }),
            birth_date: birthDate,
            matricule,
            doctor: doctorView(board, doctor),
          })),
        ),
        ...notReachedField(board),
      });
    },
  }),

  tool('list_people', {
    title: 'List people and AI instructions',
    description:
      'Lists the people of the practice a task can be assigned to, with the doctors they work with, and the AI instructions. A task can be given only to an AI instruction shipped with Vuzo, or put back on the instruction it already has: an instruction written by the practice is given to a task by a person. Read-only.',
    hints: 'read',
    offered,
    input: {},
    async run(_, { call }: ToolContext) {
      const board = await readBoard(call);
      // Keyed by uuid, because somebody who works with two doctors appears under both: the first
      // time makes the entry, the second adds the other doctor's name to it.
      const people = new Map<string, { person_id: string; name: string; doctors: string[] }>();
      for (const { name: doctor, people: users } of board.doctors) {
        for (const user of users) {
          const known = people.get(user.uuid);
          // Changes the entry in place, so it need not be set in the map again.
          if (known) known.doctors.push(doctor);
          else people.set(user.uuid, { person_id: user.uuid, name: personName(user), doctors: [doctor] });
        }
      }
      // The client tells shipped instructions by written_by, and the note quotes the exact word,
      // so the two must change together. An instruction whose name comes out empty gets a general
      // one.
      return answerOf({
        doctors: board.doctors.map(({ doctor }) => doctorView(board, doctor)),
        people: [...people.values()].sort((one, other) => one.name.localeCompare(other.name)),
        ai_instructions: board.settings.instructions.map((instruction) => ({
          ai_instruction_id: instruction.uuid,
          name: displayName(instruction, board.language) || 'Instruction',
          written_by: instruction.shipped ? 'Vuzo' : (instruction.authorName ?? 'the practice'),
        })),
        note: 'A task can be assigned only to a person who works with the doctor of that task. Of the AI instructions, you can give a task only to one shipped with Vuzo (written_by "Vuzo"), or put it back on the instruction it already has: an instruction written by the practice is given to a task by a person.',
        ...notReachedField(board),
      });
    },
  }),

  tool('list_labels', {
    title: 'List labels',
    description: 'Lists the labels of the practice. Read-only.',
    hints: 'read',
    offered,
    input: {},
    // Supplies the label_id values and the names, in the board's language, by which set_labels
    // accepts a label.
    async run(_, { call }: ToolContext) {
      const { settings, language } = await readBoard(call);
      return answerOf({
        labels: settings.labels.map((label) => ({
          label_id: label.uuid,
          name: displayName(label, language),
        })),
      });
    },
  }),

  tool('list_boards', {
    title: 'List boards',
    description: 'Lists the boards of the practice and their columns. Read-only.',
    hints: 'read',
    offered,
    input: {},
    async run(_, { call }: ToolContext) {
      const { settings, language } = await readBoard(call);
      // Serves the columns and the boards themselves, since both carry the fields needed for an id
      // and a displayed name.
      const view = (item: (typeof settings.boards)[number]['columns'][number]) => ({
        id: item.uuid,
        name: displayName(item, language),
      });
      return answerOf({
        boards: settings.boards.map((board) => ({ ...view(board), columns: board.columns.map(view) })),
      });
    },
  }),

  tool('add_comment', {
    title: 'Comment on a task',
    description:
      'Adds a comment to a task you have claimed or created. It appears in the task as written by the AI assistant.',
    hints: 'write',
    offered,
    input: { task_id: taskId, text: z.string().describe('The comment.') },
    // Ownership comes before the check of the text, so a task that is not the caller's is reported
    // as such even when the comment is empty.
    async run({ task_id, text }, context: ToolContext) {
      const { doctor, task, taskId, claimedAt } = await requireOwnTask(context, task_id);
      // trim serves the check alone; the comment is sent with its spaces and line breaks as given.
      if (!text.trim()) toolError('text is empty.');
      // Comments have an operation of their own, so changeOwn does not fit here and claimedAt has
      // to be added by hand.
      const comment = { uuid: task.uuid, text, claimedAt };
      await context.call.ask(attachmentOperations['comment-task'], comment, doctor);
      return answerOf({ done: true, task_id: taskId });
    },
  }),

  tool('set_labels', {
    title: 'Set labels',
    description:
      'Adds or removes labels of a task you have claimed or created. A label is given by its name or label_id (list_labels).',
    hints: 'repeatable',
    offered,
    input: {
      task_id: taskId,
      add: z.array(z.string()).optional().describe('Labels to add.'),
      remove: z.array(z.string()).optional().describe('Labels to remove.'),
    },
    async run({ task_id, add = [], remove = [] }, context: ToolContext) {
      // Both lists default to empty, so a call that names no label ends here, before any request.
      if (!add.length && !remove.length) toolError('Give labels to add or to remove.');
      const own = await requireOwnTask(context, task_id);
      const board = await readBoard(context.call);
      // Both lists are resolved before the update and travel as one change, so adding and removing
      // are not two separate writes.
      const change = { add: findLabels(board, add), remove: findLabels(board, remove) };
      const { task } = await changeOwn(context, own, [{ kind: 'labels', ...change }]);
      // Names the labels of the task that the update returned, so the client sees the resulting
      // set and not just its own request.
      return answerOf({ done: true, task_id: own.taskId, labels: labelNames(board, task.labels) });
    },
  }),

  tool('assign_task', {
    title: 'Hand a task on',
    description:
      'Hands a task you have claimed or created to a person (person_id from list_people), or back ("back") when its instruction does not say to whom: Vuzo then gives it to the person who handed it to the AI, or, if that person no longer works with the task’s doctor, to whoever receives that doctor’s new results; only at a doctor without users does the task stay unassigned. It can also go to an AI instruction shipped with Vuzo (ai_instruction_id from list_people), or back to the AI’s waiting list with the instruction it already has; an instruction written by the practice is given to a task only by a person. Do it last: afterwards the task is no longer yours.',
    hints: 'repeatable',
    offered,
    input: {
      task_id: taskId,
      assignee: z
        .string()
        .describe(
          'A person_id, "back", or an ai_instruction_id: of an instruction shipped with Vuzo, or the task’s own.',
        ),
    },
    async run({ task_id, assignee }, context: ToolContext) {
      const own = await requireOwnTask(context, task_id);
      const board = await readBoard(context.call);
      // A task has an instruction to be put back on only while it is with the AI. For a task
      // assigned to a person, null is passed, even if an instruction is still stored on it.
      const instruction = own.task.assigneeAi ? own.task.instructionUuid : null;
      // The doctor goes along because a task can go only to a person who works with its doctor.
      const to = findAssignee(board, assignee.slice(0, 200), { doctor: own.doctor, own: instruction });
      // The answer takes the assignee from the returned task, which shows the client where a
      // "back" ended up.
      const { task } = await changeOwn(context, own, [{ kind: 'assignee', assignee: to }]);
      return answerOf({
        done: true,
        task_id: own.taskId,
        assignee: assigneeView(board, task),
        note: 'The task is no longer yours.',
      });
    },
  }),

  tool('move_task', {
    title: 'Move a task',
    description:
      'Moves a task you have claimed or created to another column, or to another board. Board and column are given by name or id (list_boards).',
    hints: 'repeatable',
    offered,
    input: {
      task_id: taskId,
      column: z.string().optional().describe('The column; without it, the first column of the board.'),
      board: z.string().optional().describe('The board; without it, the task’s board.'),
    },
    async run({ task_id, ...place }, context: ToolContext) {
      const own = await requireOwnTask(context, task_id);
      const board = await readBoard(context.call);
      // The task's present board is the default, so a column given without a board is looked up
      // there.
      const wanted = findPlace(board, place, own.task.boardUuid);
      const { task } = await changeOwn(context, own, [{ kind: 'column', ...wanted }]);
      return answerOf({ done: true, task_id: own.taskId, ...placeView(board, task) });
    },
  }),

  tool('complete_task', {
    title: 'Complete a task',
    description: 'Marks a task you have claimed or created as done. Do it last.',
    hints: 'repeatable',
    offered,
    input: { task_id: taskId },
    async run({ task_id }, context: ToolContext) {
      // allowsDone lets a finished task through to the next check, so a repeated call gets a plain
      // answer and not an error.
      const own = await requireOwnTask(context, task_id, { allowsDone: true });
      // Returns before any update, so completing twice writes once.
      if (own.task.doneAt)
        return answerOf({ done: true, task_id: own.taskId, note: 'The task was already done.' });
      // With pages 1 and 2 of a scan filed, completing is refused and the message names "1, 2".
      // With none filed, the whole task can be completed.
      const { scanFiledPages } = own.task;
      // The last page finishes the task by itself, so some are left.
      if (own.task.document && scanFiledPages.length)
        toolError(
          `Only pages ${scanFiledPages.join(', ')} of this scan are filed. File the remaining pages with create_task (get_task shows them), or hand the task back with assign_task and "back".`,
        );
      await changeOwn(context, own, [{ kind: 'done' }]);
      return answerOf({ done: true, task_id: own.taskId, note: 'The task is done.' });
    },
  }),
];

/**
 * Words the refusals of claim-task. A reason outside the table, such as "running", gets the
 * sentence about another program; claim_task has already let the caller's own claim pass before it
 * comes here.
 */
function whyRefused(reason: string, claimedAt?: string): string {
  const reasons: Record<string, string> = {
    done: 'This task is already done: leave it.',
    scheduled: 'This task is scheduled for later: leave it.',
    executor: 'This task is for another AI assistant of the practice: leave it.',
    not_ai: 'This task is not assigned to the AI: leave it.',
  };
  // The time may be missing or empty, hence || and not ?? for its replacement.
  return (
    reasons[reason] ??
    `Another program claimed this task at ${claimedAt || 'an earlier time'} and is working on it: leave it.`
  );
}

/**
 * Splits the patient_id made by find_patient: "27182818.451" gives the code 27182818 and the
 * patient 451. Spaces around it are dropped; a letter, a missing dot or a second dot does not
 * match the pattern.
 */
export const readPatientId = (given: string) => {
  // exec gives null when nothing matches. The empty array and the defaults keep the destructuring
  // from throwing, so the client gets the message below.
  const [, code = '', id = ''] = /^(\d+)\.(\d+)$/.exec(given.trim()) ?? [];
  const doctor = DoctorCode.parse(code);
  if (!doctor) toolError('patient_id must be exactly as find_patient gave it.');
  return { doctor, patientId: Number(id) };
};
