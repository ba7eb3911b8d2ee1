import { statSync } from 'node:fs';
import type {
  LinkedTask,
  TaskAttachment,
  TaskComment,
  TaskDetail,
  TaskDocument,
  TaskDocumentDetail,
} from '#shared/tasks/task.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { askDisk } from '../../core/files/disk-answers.ts';
import { filesRootOfDoctor, storedFilePath } from '../../files/files.ts';
import { findNamesakesOfResult } from '../../patients/patients.ts';
import { listShownDocuments } from './documents.ts';
import { isMoving } from './moving.ts';
import { liveTaskRow, readTaskDocuments, readTasks, type TaskReader } from './rows.ts';

/** Attachments have no size in the panel while their disk sleeps or hangs. */
const SIZES_MS = 1000;

/** A task with everything that its panel shows, or null if it is gone. */
export async function readTaskDetail(reader: TaskReader, uuid: string): Promise<TaskDetail | null> {
  const { db, mayReadRecords } = reader;
  const withSizes = (await askDisk(filesRootOfDoctor(reader.doctor), SIZES_MS)) !== 'silent';
  const row = liveTaskRow(db, uuid);
  const [task] = row ? readTasks(reader, sql`WHERE tasks.id = ${row.id}`) : [];
  if (!row || !task) return null;
  const attachments = listAttachments(reader, row.id, withSizes);
  const comments = listComments(reader, row.id, attachments);
  const linked = (condition: typeof sql.none): LinkedTask[] =>
    readTasks(reader, sql`WHERE tasks.deleted_at IS NULL AND ${condition} ORDER BY tasks.id`).map(
      ({ uuid, title, doneAt }) => ({ uuid, title, doneAt }),
    );
  const document = task.document && withDetails(reader, task.document);
  const who = task.labSummary?.who;
  const [, ...further] = document ? listShownDocuments(db, row) : [];
  const furtherIds = further.map(({ id }) => id);
  return {
    ...task,
    patient: task.patient && { ...task.patient, ...readReach(reader, task.patient.id) },
    likelyPatients: task.patient || !who ? [] : findNamesakesOfResult(db, who),
    document,
    furtherDocuments: readTaskDocuments(db, furtherIds).map((each) => withDetails(reader, each)),
    description: (row.file_id ? (mayReadRecords ? document?.description : null) : row.description) ?? '',
    moving: isMoving(reader, row),
    comments: comments.filter(({ kind }) => kind !== 'system'),
    history: comments.filter(({ kind }) => kind === 'system'),
    attachments: attachments.filter(({ commentId }) => commentId === null),
    linkedFrom: linked(sql`tasks.uuid = ${row.linked_from_uuid}`)[0] ?? null,
    linked: linked(sql`tasks.linked_from_uuid = ${uuid}`),
  };
}

const readReach = ({ db }: TaskReader, patientId: number) => {
  const card = db.get<{ phone: string | null; email: string | null; account: number | null }>`
    SELECT nullif(trim(phone), '') AS phone, nullif(trim(email), '') AS email, backend_patient_id AS account
    FROM patients WHERE id = ${patientId}`!;
  return { phone: card.phone, email: card.email, appAccount: card.account !== null };
};

function withDetails({ db }: TaskReader, document: TaskDocument): TaskDocumentDetail {
  const { fileId } = document;
  const file = db.get<{ description: string | null; hasLabData: number | null; hasText: 0 | 1 }>`
    SELECT description, regibox_has_lab_data AS hasLabData, trim(coalesce(content, '')) <> '' AS hasText
    FROM files WHERE id = ${fileId}`;
  const child = db.get<{ id: number; type: string | null; hasText: 0 | 1 }>`
    SELECT id, type, trim(coalesce(content, '')) <> '' AS hasText
    FROM files WHERE parent_id = ${fileId} ORDER BY id LIMIT 1`;
  return {
    ...document,
    description: file?.description ?? null,
    childFileId: child?.id ?? null,
    childType: child?.type ?? null,
    hasLabData: typeof file?.hasLabData === 'number' ? file.hasLabData === 1 : null,
    hasOcrText: file?.hasText === 1 || child?.hasText === 1,
  };
}

/** `withSizes` looks at the documents' disk, which must have answered just before. */
export function listAttachments(
  { db, doctor }: DoctorData,
  taskId: number,
  withSizes: boolean,
): TaskAttachment[] {
  const rows = db.all<Omit<TaskAttachment, 'size'> & { fileUuid: Uint8Array | null }>`
    SELECT attachment.id, comment_id AS commentId, coalesce(name, '') AS name, type, added_by_uuid AS addedByUuid,
      added_by_name AS addedByName, attachment.created_at AS createdAt, files.uuid AS fileUuid
    FROM task_attachments AS attachment LEFT JOIN files ON files.id = file_id
    WHERE task_id = ${taskId} ORDER BY attachment.id`;
  return rows.map(({ fileUuid, ...attachment }) => ({
    ...attachment,
    size: withSizes
      ? sizeOf(fileUuid && storedFilePath(doctor, { uuid: fileUuid, type: attachment.type }))
      : 0,
  }));
}

const sizeOf = (path: string | null) => (path && statSync(path, { throwIfNoEntry: false })?.size) || 0;

export function listComments(
  { db, mayReadRecords }: TaskReader,
  taskId: number,
  attachments: readonly TaskAttachment[],
): TaskComment[] {
  const rows = db.all<Omit<TaskComment, 'attachments'>>`
    SELECT id, iif(kind IN ('ai', 'system'), kind, 'person') AS kind, author_uuid AS authorUuid,
      author_name AS authorName, coalesce(text, '') AS text, created_at AS createdAt
    FROM task_comments WHERE task_id = ${taskId} AND deleted_at IS NULL ORDER BY id`;
  return rows.map((row) => ({
    ...row,
    ...(row.kind === 'ai' && !mayReadRecords && { text: '', isHidden: true }),
    attachments: attachments.filter(({ commentId }) => commentId === row.id),
  }));
}
