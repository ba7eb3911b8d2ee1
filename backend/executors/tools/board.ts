/*
 * Reads which doctors can be reached and the practice's task settings, and translates between
 * those and what a model writes or reads. readBoard makes the requests; the other functions work
 * on the Board it returns, without asking again. The find functions turn ids or names given by a
 * model into ids, and throw a ToolError with a usable hint when nothing fits, except findNamed,
 * which returns undefined. The view functions go the other way and prepare names for an answer.
 */
import { displayName, instructionText } from '#shared/tasks/shipped.ts';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import type { Call } from '../../core/operation.ts';
import { taskOperations } from '../../tasks/operations.ts';
import { settingsOperations } from '../../tasks/tasks.ts';
import { toolError } from './context.ts';

/** The doctors whom this computer reaches now, and the practice's settings. */
export async function readBoard(call: Call) {
  // Answers and failures arrive side by side, so one doctor who can't be reached doesn't spoil the
  // board for the others.
  const { answers, failed } = await call.ofPractice(taskOperations['get-task-context'], {});
  const doctors = answers.flatMap(({ doctor, answer }) =>
    answer.archived ? [] : { doctor, name: answer.doctorName || doctor, people: answer.people },
  );
  // Needed before the next request, which asks the first reachable doctor for the settings of the
  // whole practice.
  if (!doctors[0]) toolError('Vuzo reaches no doctor of the practice from this computer now.');
  const { settings } = await call.ask(settingsOperations['get-task-settings'], {}, doctors[0].doctor);
  // Names only doctors whose server is unreachable or who failed with a fault. Other failures are
  // left out without a word.
  const notReached = failed
    .filter(({ code }) => code === 'server_unreachable' || code === 'fault')
    .map(({ doctor }) => getDoctorName(doctor) ?? doctor);
  return { doctors, settings, notReached, language: call.language };
}
export type Board = Awaited<ReturnType<typeof readBoard>>;

/**
 * Made to be spread into an answer: with nobody missing, the field is absent instead of an empty
 * list.
 */
export const notReachedField = ({ notReached }: Pick<Board, 'notReached'>) =>
  notReached.length ? { doctors_not_reached: notReached } : {};

export const doctorView = ({ doctors }: Board, doctor: string) => ({
  doctor_id: doctor,
  name: doctors.find((each) => each.doctor === doctor)?.name ?? doctor,
});

export const personName = ({ name, userId }: TaskPerson): string => name ?? `User #${userId}`;

export function instructionView({ settings, language }: Board, uuid: string | null) {
  const instruction = settings.instructions.find((each) => each.uuid === uuid);
  return instruction
    ? {
        ai_instruction_id: instruction.uuid,
        name: displayName(instruction, language),
        text: instructionText(instruction, language),
      }
    : null;
}

/**
 * The names come in the order of the settings, not of the given ids, and ids that the settings
 * don't know are dropped.
 */
export const labelNames = ({ settings, language }: Board, labels: readonly string[]): string[] =>
  settings.labels.filter(({ uuid }) => labels.includes(uuid)).map((label) => displayName(label, language));

interface Named {
  uuid: string;
  name: string | null;
  nameKey?: string;
}

/** Finds something by its id or by its name, however that is written. */
export function findNamed<Item extends Named>(
  list: readonly Item[],
  given: string,
  { language }: Pick<Board, 'language'>,
): Item | undefined {
  // Ids are compared exactly and through the whole list before any name is tried. Names ignore
  // case and outer spaces: " urgent " finds "Urgent". If two items share a name, the first one
  // wins.
  const wanted = given.trim().toLowerCase();
  return (
    list.find(({ uuid }) => uuid === given.trim()) ??
    list.find((item) => displayName(item, language).trim().toLowerCase() === wanted)
  );
}

const namesOf = (list: readonly Named[], { language }: Board) =>
  list.map((item) => displayName(item, language) || item.uuid).join(', ');

/**
 * One unknown label throws for the whole list, so a caller never goes on with only some of the
 * labels.
 */
export function findLabels(board: Board, given: readonly string[]): string[] {
  return given.map(
    (label) =>
      findNamed(board.settings.labels, label, board)?.uuid ??
      toolError(`Unknown label "${label}". The labels are: ${namesOf(board.settings.labels, board)}.`),
  );
}

/** Without a column, the task goes into the board's first one. */
export function findPlace(
  board: Board,
  given: { board?: string; column?: string },
  usual?: string,
): { boardUuid: string; columnUuid?: string } {
  // A board named by the model must exist. Without one, the usual board is taken if it is still
  // there, otherwise the first.
  const { boards } = board.settings;
  const found = given.board
    ? (findNamed(boards, given.board, board) ??
      toolError(`Unknown board "${given.board}". The boards are: ${namesOf(boards, board)}.`))
    : (boards.find(({ uuid }) => uuid === usual) ?? boards[0] ?? toolError('There is no board.'));
  if (!given.column) return { boardUuid: found.uuid };
  // Searched on the chosen board only, so a column of another board is refused even if its id is
  // right.
  const column =
    findNamed(found.columns, given.column, board) ??
    toolError(
      `Unknown column "${given.column}" on the board "${displayName(found, board.language)}". Its columns are: ${namesOf(found.columns, board)}.`,
    );
  return { boardUuid: found.uuid, columnUuid: column.uuid };
}

const backWords = ['back', 'nobody', 'none', 'unassigned'];

/** Null hands a task back. `own` is the instruction that it has. */
export function findAssignee(
  board: Board,
  given: string,
  { doctor, own }: { doctor: DoctorCode; own?: string | null },
): Assignee {
  const wanted = given.trim();
  // Checked before people and instructions, in any case: "Nobody" gives null. An instruction with
  // such a name can be reached only by its id.
  if (backWords.includes(wanted.toLowerCase())) return null;
  const at = board.doctors.find((each) => each.doctor === doctor);
  // People are matched by exact id, and only among those of the given doctor. A person's name is
  // not accepted here, while an instruction's name is.
  const person = at?.people.find(({ uuid }) => uuid === wanted);
  if (person) return { person: person.uuid };
  const instruction = findNamed(board.settings.instructions, wanted, board);
  if (!instruction)
    toolError(
      `"${wanted}" is neither a person who works with ${at?.name ?? doctor} nor an AI instruction: use a person_id or ai_instruction_id from list_people, or "back".`,
    );
  // A caller that passes no `own`, as for a new task, can therefore choose shipped instructions
  // only.
  if (!instruction.shipped && instruction.uuid !== own)
    toolError(
      `"${displayName(instruction, board.language) || wanted}" is an AI instruction written by the practice: only a person gives a task to it. You can hand a task to a person (person_id), back ("back"), to an AI instruction shipped with Vuzo, or to the instruction the task already has.`,
    );
  return { ai: instruction.uuid };
}
