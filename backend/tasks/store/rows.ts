/*
 * Reads tasks and their documents from one doctor's database and turns them into the records that
 * windows show. The callers' conditions are joined to shared SQL fragments, `readTasks` runs the
 * query, and `recordOf` shapes each row: it puts the task on an existing board, parses the JSON
 * columns and leaves out what the reader may not see. Code that changes tasks uses the bare
 * `TaskRow` instead, without joins or rights. Stored text that doesn't have the expected form
 * becomes null, an empty list or a default.
 */
import { asObject, parseJson } from '#shared/json.ts';
import { labTitles } from '#shared/labs/titles.ts';
import { type RawText, shownIdentity } from '#shared/patients/card.ts';
import {
  aiStates,
  type LabSummary,
  type RepeatRule,
  type TaskDocument,
  type TaskRecord,
  taskSources,
} from '#shared/tasks/task.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';

/** A row of `tasks`, in the order of the table. */
export interface TaskRow {
  id: number;
  uuid: string;
  board_uuid: string | null;
  column_uuid: string | null;
  title: string | null;
  description: string | null;
  patient_id: number | null;
  file_id: number | null;
  /**
   * `doc_name` and `doc_ref` stand in for the file's own name and reference once its row is gone.
   */
  doc_name: string | null;
  doc_ref: string | null;
  source: string;
  source_ref: string | null;
  assignee_uuid: string | null;
  assignee_name: string | null;
  assigned_by_uuid: string | null;
  assigned_by_name: string | null;
  assigned_at: string | null;
  created_by_uuid: string | null;
  created_by_name: string | null;
  done_by_uuid: string | null;
  done_by_name: string | null;
  assignee_ai: 0 | 1;
  instruction_uuid: string | null;
  ai_state: string | null;
  /**
   * A running claim older than `AI_CLAIM_STALE_MS` counts as waiting again. The comparison is
   * between texts, so this must keep the form that `taskTime` gives.
   */
  ai_claimed_at: string | null;
  labels: string;
  lab_summary: string | null;
  scan_filed_pages: string | null;
  due_at: string | null;
  /**
   * While this lies in the future, the task counts as scheduled instead of open. Null means shown
   * at once.
   */
  show_at: string | null;
  repeat: string | null;
  done_at: string | null;
  consultation_id: number | null;
  linked_from_uuid: string | null;
  comments_count: number;
  attachments_count: number;
  /**
   * Windows ask for rows above the last number they saw, so a write that leaves this as it was
   * goes unnoticed by them. A task inserted as done or deleted has 0.
   */
  change_no: number;
  created_at: string;
  updated_at: string | null;
  /**
   * A set time hides the row but keeps it. `TaskChanges.remove` is what really deletes it, leaving
   * a tombstone.
   */
  deleted_at: string | null;
  consultation_text: string | null;
}

/** Where a task stands when its board or column is gone. The practice's settings fit. */
export type Boards = readonly { uuid: string; columns: readonly { uuid: string }[] }[];

/** What a listing adds of the patient, the document and the note. */
interface Joined extends TaskRow {
  surname: string | null;
  name: string | null;
  maiden_name: string | null;
  birth_date: RawText;
  matricule: string | null;
  /**
   * The `known_` ids come from the joined tables: null means that no row was found, even where the
   * task still holds an id.
   */
  known_patient: number | null;
  known_file: number | null;
  file_name: string | null;
  file_type: string | null;
  file_title: string | null;
  file_source: string | null;
  content_type: number | null;
  received_at: string | null;
  reference: string | null;
  examination_status: string | null;
  lab_titles: string | null;
  known_note: number | null;
}

/**
 * Left joins keep a task whose patient, file or note is missing. The note's `deleted_at` test
 * belongs in the join: in a WHERE it would drop the whole task along with a deleted note.
 */
const joined = sql`tasks
  LEFT JOIN patients AS patient ON patient.id = tasks.patient_id
  LEFT JOIN files AS file ON file.id = tasks.file_id
  LEFT JOIN consultation_data AS note ON note.id = tasks.consultation_id AND note.deleted_at IS NULL`;
/**
 * Needs `files` under the alias `file`. The new names keep the file's id, name and title from
 * overwriting those of the task and the patient in the same row object.
 */
const fileColumns = sql`file.id AS known_file, file.name AS file_name, file.type AS file_type,
  file.title AS file_title, file.source AS file_source, file.content_type, file.created_at AS received_at,
  file.regibox_reference AS reference, file.regibox_examination_status AS examination_status,
  file.regibox_titles AS lab_titles`;
const columns = sql`tasks.*, patient.id AS known_patient, patient.surname, patient.name, patient.maiden_name,
  patient.birth_date, patient.matricule, ${fileColumns}, note.id AS known_note`;

/** The task of a removed patient is out of sight, and comes back with its patient. */
export const isVisible = sql`tasks.deleted_at IS NULL AND (tasks.patient_id IS NULL OR EXISTS (
  SELECT 1 FROM patients AS owner WHERE owner.id = tasks.patient_id AND owner.deleted_at IS NULL))`;
/**
 * Names the table `tasks` outright, so a query that uses it must not give that table another
 * alias. It is true or false, never NULL, so `NOT` around it finds exactly the other tasks.
 */
export const isOpen = sql`tasks.done_at IS NULL AND ${isVisible}`;

/** A result or a scan that somebody must still read. */
export const isOpenDocument = ({ file_id, done_at }: Pick<TaskRow, 'file_id' | 'done_at'>): boolean =>
  file_id !== null && done_at === null;

export interface TaskReader {
  db: Database;
  doctor: DoctorCode;
  boards: Boards;
  /** Without the right to records, lab values, documents and notes stay out. */
  mayReadRecords: boolean;
}

/** Reads tasks as windows show them: ``readTasks(reader, sql`WHERE ${isOpen} ORDER BY tasks.id`)``. */
export const readTasks = (reader: TaskReader, condition: Sql): TaskRecord[] =>
  reader.db.all<Joined>`SELECT ${columns} FROM ${joined} ${condition}`.map((row) => recordOf(reader, row));

/**
 * Also finds done tasks and those of a removed patient, since it tests only `deleted_at` and not
 * `isVisible`.
 */
export const readTask = (reader: TaskReader, uuid: string): TaskRecord | undefined =>
  readTasks(reader, sql`WHERE tasks.uuid = ${uuid} AND tasks.deleted_at IS NULL`)[0];

export const liveTaskRow = (db: Database, uuid: string): TaskRow | undefined =>
  db.get`SELECT * FROM tasks WHERE uuid = ${uuid} AND deleted_at IS NULL`;

/**
 * The rows come in no promised order, and uuids without a live task are left out, so match them by
 * uuid and not by position.
 */
export const liveTaskRows = (db: Database, uuids: readonly string[]): TaskRow[] =>
  db.all`SELECT * FROM tasks WHERE uuid IN ${sql.list(uuids)} AND deleted_at IS NULL`;

/** The title that people see. */
const titleOf = (row: Pick<Joined, 'title' | 'file_id' | 'file_title' | 'file_name' | 'doc_name'>): string =>
  (row.file_id
    ? [row.file_title, row.title, row.file_name, row.doc_name].find((text) => text?.trim())
    : row.title) ?? '';

/**
 * Reads the row afresh with its file, as a bare `TaskRow` lacks the file's title. The task must
 * still be in the table, though it may be marked as deleted.
 */
export const taskTitle = (db: Database, { id }: Pick<TaskRow, 'id'>): string =>
  titleOf(db.get<Joined>`SELECT ${columns} FROM ${joined} WHERE tasks.id = ${id}`!);

/** A board or column that no longer exists is replaced by the first one. */
export function placeOf(boards: Boards, boardUuid: string | null, columnUuid: string | null = null) {
  const board = boards.find(({ uuid }) => uuid === boardUuid) ?? boards[0];
  // The column is sought in the board just chosen. If the task's board is gone, its column is
  // normally not in the first board either, so the task lands in that board's first column.
  // Without any boards, both uuids are empty texts.
  const column = board?.columns.find(({ uuid }) => uuid === columnUuid) ?? board?.columns[0];
  return { boardUuid: board?.uuid ?? '', columnUuid: column?.uuid ?? '' };
}

/**
 * Rights are applied here, after the query: the row holds the document, lab summary and note id in
 * any case, and they become null without `mayReadRecords`.
 */
function recordOf({ doctor, boards, mayReadRecords }: TaskReader, row: Joined): TaskRecord {
  return {
    uuid: row.uuid,
    doctorCode: doctor,
    changeNo: row.change_no,
    ...placeOf(boards, row.board_uuid, row.column_uuid),
    title: titleOf(row),
    source: oneOf(taskSources, row.source) ?? 'manual',
    patient:
      row.known_patient === null
        ? null
        : {
            id: row.known_patient,
            surname: row.surname,
            name: row.name,
            maidenName: row.maiden_name,
            birthDate: shownIdentity(row).birth_date,
            matricule: row.matricule,
          },
    document: mayReadRecords ? documentOf(row) : null,
    assigneeUuid: row.assignee_uuid,
    assigneeName: row.assignee_name,
    assigneeAi: row.assignee_ai === 1,
    instructionUuid: row.instruction_uuid,
    aiState: oneOf(aiStates, row.ai_state),
    aiClaimedAt: row.ai_claimed_at,
    assignedByUuid: row.assigned_by_uuid,
    assignedByName: row.assigned_by_name,
    assignedAt: row.assigned_at,
    createdByUuid: row.created_by_uuid,
    createdByName: row.created_by_name,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    doneAt: row.done_at,
    doneByUuid: row.done_by_uuid,
    doneByName: row.done_by_name,
    dueAt: row.due_at,
    showAt: row.show_at,
    repeat: parseRepeat(row.repeat),
    linkedFromUuid: row.linked_from_uuid,
    labels: listOf(row.labels).filter((label) => typeof label === 'string'),
    labSummary: mayReadRecords ? parseLabSummary(row.lab_summary) : null,
    scanFiledPages: filedPages(row),
    consultationId: mayReadRecords ? row.known_note : null,
    commentsCount: row.comments_count ?? 0,
    attachmentsCount: row.attachments_count ?? 0,
  };
}

/**
 * Selects the file's id as `file_id` too, because `documentOf` returns null without it. The newest
 * comes first, whatever the order of `fileIds`, and ids without a file are left out.
 */
export const readTaskDocuments = (db: Database, fileIds: readonly number[]): TaskDocument[] =>
  db.all<Joined>`SELECT file.id AS file_id, ${fileColumns} FROM files AS file
    WHERE file.id IN ${sql.list(fileIds)} ORDER BY file.created_at DESC, file.id DESC`.flatMap(
    (row) => documentOf(row) ?? [],
  );

function documentOf(row: Joined): TaskDocument | null {
  if (!row.file_id) return null;
  // With `file_id` 7 and no file 7, `known_file` is null: the name and reference come from the
  // task, and `missing` is true.
  const isThere = row.known_file !== null;
  return {
    fileId: row.file_id,
    name: (isThere ? row.file_name : row.doc_name) ?? '',
    type: row.file_type,
    title: row.file_title || null,
    source: row.file_source,
    contentType: row.content_type,
    receivedAt: row.received_at,
    reference: (isThere ? row.reference : row.doc_ref) || null,
    status: row.examination_status || null,
    partial: isPartial(row.examination_status),
    labTitles: labTitles(row.lab_titles),
    missing: !isThere,
  };
}

export const isPartial = (status: string | null): boolean => status === 'Partiel';

/**
 * Checks only that `n` is a number and `unit` a text; their values pass as stored. An `n` of "2"
 * in quotes gives null, so the task has no repeat rule.
 */
export function parseRepeat(text: string | null): RepeatRule | null {
  const rule = asObject(parseJson(text)) as Partial<RepeatRule>;
  return typeof rule.n === 'number' && typeof rule.unit === 'string' ? (rule as RepeatRule) : null;
}

/**
 * Only `count` is checked. The other fields are as stored, so readers such as `readTaskDetail`
 * must expect `who` to be absent.
 */
export function parseLabSummary(text: string | null): LabSummary | null {
  const summary = asObject(parseJson(text)) as Partial<LabSummary>;
  return typeof summary.count === 'number' ? (summary as LabSummary) : null;
}

/**
 * Drops what isn't a whole number: `[1, "2", 3.5, 4]` gives 1 and 4.
 */
export const filedPages = (row: Pick<TaskRow, 'scan_filed_pages'>): number[] =>
  listOf(row.scan_filed_pages).filter((page) => Number.isInteger(page)) as number[];

const listOf = (text: string | null): unknown[] => {
  const list = parseJson(text);
  return Array.isArray(list) ? list : [];
};

/**
 * Narrows a stored text to a known value by exact match. For an unknown one, `recordOf` shows the
 * source as `manual` and the AI state as null.
 */
const oneOf = <Value extends string>(values: readonly Value[], value: string | null): Value | null =>
  values.find((each) => each === value) ?? null;
