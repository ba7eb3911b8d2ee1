/*
 * Turns a task into the JSON text and the pictures that an AI client reads. taskAnswer first has
 * readDocument fetch the document, then builds one object from the small view functions, which
 * look up names on the board passed to them. If the document cannot be read, a note takes its
 * place and the rest of the task still arrives. Some of the view functions also shape the answers
 * of the task tools, so a changed field shows up there too.
 */
import { rangesOf } from '#shared/files/page-ranges.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { displayName } from '#shared/tasks/shipped.ts';
import type { TaskComment, TaskDetail, TaskPatient } from '#shared/tasks/task.ts';
import type { DocumentContent, ToolAnswer } from '../../ai/ai.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Call } from '../../core/operation.ts';
import { aiOperations } from '../../tasks/tasks.ts';
import { type Board, doctorView, instructionView, labelNames, personName } from './board.ts';
import { taskIdOf } from './claims.ts';
import { sentenceOf } from './context.ts';

/** A task as `claim_task` and `get_task` give it, with the pictures of the pages that were asked for. */
export async function taskAnswer(
  call: Call,
  board: Board,
  task: TaskDetail,
  pages: number[] = [],
): Promise<ToolAnswer> {
  const doctor = task.doctorCode as DoctorCode;
  const document = await readDocument(call, task, doctor, pages);
  // Spreading undefined, null, 0 or false adds no keys, which the conditional lines build on. The
  // description is given only when there is no document, and the name on a lab result only while
  // the task has no patient. History entries that eventView cannot word are dropped.
  const view = {
    task_id: taskIdOf(task),
    title: task.title,
    ...(task.description && !task.document && { description: task.description }),
    doctor: doctorView(board, doctor),
    patient: task.patient && patientView(doctor, task.patient),
    ...(!task.patient &&
      task.labSummary?.who && {
        patient_named_by_the_result: {
          ...task.labSummary.who,
          note: 'The result is not in a patient’s record yet.',
        },
      }),
    assignee: assigneeView(board, task),
    instruction: task.assigneeAi ? instructionView(board, task.instructionUuid) : null,
    state: stateOf(task),
    labels: labelNames(board, task.labels),
    ...placeView(board, task),
    ...(task.dueAt && { due_at: task.dueAt }),
    created_at: task.createdAt,
    created_by: task.source === 'ai' ? 'AI assistant' : (task.createdByName ?? task.source),
    ...(task.linkedFrom && {
      created_from: { task_id: `${doctor}.${task.linkedFrom.uuid}`, title: task.linkedFrom.title },
    }),
    ...document.view,
    comments: task.comments.map(commentView),
    history: task.history.flatMap((comment) => eventView(board, comment) ?? []),
    ...(task.attachments.length && { attachments: task.attachments.map(({ name }) => name) }),
  };
  return { text: JSON.stringify(view), images: document.images };
}

/**
 * Either part of the name may be missing: filter removes it, so no stray space remains. The
 * patient_id has the form that readPatientId takes apart.
 */
export const patientView = (
  doctor: string,
  {
    id,
    surname,
    name,
    birthDate,
    matricule,
  }: Pick<TaskPatient, 'id' | 'surname' | 'name' | 'birthDate' | 'matricule'>,
) => ({
  patient_id: `${doctor}.${id}`,
  name: [surname, name].filter(Boolean).join(' '),
  birth_date: birthDate,
  matricule,
});

export function assigneeView(
  board: Board,
  task: Pick<TaskDetail, 'assigneeAi' | 'assigneeUuid' | 'assigneeName' | 'instructionUuid'>,
) {
  // Comes before the check of assigneeUuid, so a task with the AI is shown as such whatever person
  // is stored on it.
  if (task.assigneeAi) return { ai: instructionView(board, task.instructionUuid)?.name ?? 'AI' };
  if (!task.assigneeUuid) return null;
  // Searches the people of all doctors on the board. Somebody who is not there appears under the
  // name kept on the task, or as "User" if there is none.
  const person = board.doctors.flatMap(({ people }) => people).find(({ uuid }) => uuid === task.assigneeUuid);
  return { person: person ? personName(person) : (task.assigneeName ?? 'User') };
}

/**
 * The column is searched within the board that was found, so an unknown board leaves out both
 * fields and the caller's spread adds nothing.
 */
export function placeView({ settings, language }: Board, task: Pick<TaskDetail, 'boardUuid' | 'columnUuid'>) {
  const board = settings.boards.find(({ uuid }) => uuid === task.boardUuid);
  const column = board?.columns.find(({ uuid }) => uuid === task.columnUuid);
  return {
    ...(board && { board: displayName(board, language) }),
    ...(column && { column: displayName(column, language) }),
  };
}

/**
 * The order decides: a finished task is "done" even if it is still with the AI, and aiState counts
 * only for an unfinished AI task.
 */
function stateOf({ doneAt, assigneeAi, aiState }: TaskDetail): string {
  if (doneAt) return 'done';
  if (!assigneeAi) return 'open';
  return aiState === 'running' ? 'claimed' : 'waiting for the AI';
}

const commentView = ({ createdAt, kind, authorName, text, attachments }: TaskComment) => ({
  at: createdAt,
  by: kind === 'ai' ? 'AI assistant' : (authorName ?? 'someone at the practice'),
  text,
  ...(attachments.length && { files: attachments.map(({ name }) => name) }),
});

/**
 * Words a history entry, whose text is JSON with a key and params. A key outside the table gives
 * null, and taskAnswer then skips the entry.
 */
function eventView(board: Board, { createdAt, text }: TaskComment) {
  const { key, params: given } = asObject(parseJson(text));
  const params = asObject(given) as Record<string, string | undefined>;
  const doctor = (code: string | undefined) => (code ? doctorView(board, code).name : '');
  const [from, to] = [doctor(params.fromDoctor), doctor(params.toDoctor)];
  // Held as functions, so just the sentence needed is built. patientChanged covers two cases: the
  // same patient name on both sides with two different known doctors is a change of doctor;
  // anything else, a missing doctor included, is worded as a change of patient.
  const events: Record<string, () => string> = {
    resultCompleted: () => 'Lab result changed from partial to complete.',
    patientChanged: () =>
      (params.from || '') === (params.to || '') && from && to && from !== to
        ? `Doctor changed: ${from} → ${to}`
        : `Patient changed: ${params.from || 'none'} (${from}) → ${params.to || 'none'} (${to})`,
    pagesFiled: () => `Pages ${params.p} filed: ${params.who || 'no patient'} (${to})`,
    appointmentBooked: () => `Appointment booked: ${params.at} with ${params.with}`,
  };
  // hasOwn keeps inherited names such as "toString" from passing as events.
  const event = Object.hasOwn(events, String(key)) ? events[String(key)]!() : null;
  return event && { at: createdAt, event };
}

async function readDocument(call: Call, task: TaskDetail, doctor: DoctorCode, pages: number[]) {
  if (!task.document) return { view: {}, images: [] };
  try {
    const content = await call.ask(aiOperations['read-task-document'], { uuid: task.uuid, pages }, doctor);
    // Without content, view is empty and adds no fields to the task. The pictures of the main
    // document come before those of the further results.
    return {
      view: content && {
        document: documentView(content, task.scanFiledPages, pages),
        ...(content.further.length && {
          other_results_of_the_request: content.further.map((further) => documentView(further, [], [])),
        }),
      },
      images: [content ?? [], content?.further ?? []]
        .flat()
        .flatMap(({ pictures }) => pictures)
        .map(({ mimeType, data }) => ({
          type: 'image' as const,
          mimeType,
          data,
        })),
    };
  } catch (error) {
    const note = `The document could not be read now: ${sentenceOf(error)}`;
    // Takes the name from the task, since the content did not arrive.
    return { view: { document: { name: task.document.name, note } }, images: [] };
  }
}

/**
 * Tells the client what was read and also which pages are missing, so it knows what to ask for
 * next. Further results come with two empty lists, as filed and asked pages concern the main
 * document.
 */
function documentView(content: DocumentContent, scanFiledPages: readonly number[], asked: number[]) {
  const { kind, name, title, date, note, text, pageCount, pages, pictures, storedText, problem } = content;
  // Takes the last entry for the highest page, so pages must come in ascending order. Without
  // pages it is 0.
  const last = pages.at(-1)?.page ?? 0;
  // The pages after the last one read: with pageCount 8 and last 5, the length is 3 and the list
  // 6, 7, 8. If page 7 is already filed, unread keeps 6 and 8. Without a pageCount, Math.max holds
  // the length at 0.
  const later = Array.from({ length: Math.max(0, (pageCount ?? 0) - last) }, (_, index) => last + index + 1);
  const unread = later.filter((page) => !scanFiledPages.includes(page));
  const shown = pictures.map(({ page }) => page);
  const missing = asked.filter((page) => !shown.includes(page));
  // Looks for a page with neither text nor picture that was not asked for in vain. If pages 2 and
  // 3 have no text, both were asked for and only 2 came, then 3 is in missing, and the client is
  // not told to ask for it again.
  const needsPictures = pages.some(
    (page) => !page.text && !shown.includes(page.page) && !missing.includes(page.page),
  );
  // `last` guards pages_later: with no pages read at all, the whole document would count as later.
  // storedText suppresses the advice to fetch pictures, because recognized text is already in the
  // answer.
  return {
    kind,
    name,
    ...(title && { title }),
    ...(date && { date }),
    ...(note && { note }),
    ...(text && { [kind === 'lab results' ? 'lab_results' : 'text']: text }),
    ...(pageCount && { page_count: pageCount }),
    ...(scanFiledPages.length && { pages_already_filed: rangesOf(scanFiledPages) }),
    ...(pages.length && { pages }),
    ...(last &&
      unread.length && { pages_later: `The text of pages ${rangesOf(unread)} is not in this answer.` }),
    ...(needsPictures &&
      !storedText && {
        pages_note: 'For pages without text, use get_task with page_images to read them yourself.',
      }),
    ...(storedText && { text_recognized_before: storedText }),
    ...(shown.length && { page_pictures: `attached for page ${rangesOf(shown)}` }),
    ...(missing.length && { no_picture_for_pages: rangesOf(missing) }),
    ...(problem && { problem }),
  };
}
