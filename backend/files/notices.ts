import { runHooks } from '../core/data/hooks.ts';
import { type Database, type DoctorData, type Sql, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';

/** A newly arrived document that somebody has to look at, with its file, patient and twin. */
export interface Notice {
  notification_id: number;
  created_at: string | null;
  read_at: string | null;
  status: 'important' | null;
  file_id: number;
  file_name: string | null;
  file_title: string | null;
  file_type: string | null;
  file_source: string | null;
  content_type: number | null;
  regibox_reference: string | null;
  regibox_lab: string | null;
  regibox_person: string | null;
  regibox_examination_status: string | null;
  regibox_titles: string | null;
  regibox_has_lab_data: number | null;
  has_ocr_text: 0 | 1;
  child_has_ocr_text: 0 | 1;
  patient_id: number | null;
  patient_name: string | null;
  patient_maiden_name: string | null;
  patient_surname: string | null;
  patient_matricule: string | null;
  patient_phone: string | null;
  patient_email: string | null;
  patient_full_name: string | null;
  child_file_id: number | null;
  child_file_name: string | null;
  child_file_title: string | null;
  child_file_type: string | null;
}

export const listNotifications = (db: Database, ids?: readonly number[]): Notice[] =>
  db.all`SELECT notice.id AS notification_id, file.created_at, notice.read_at, notice.status,
      file.id AS file_id, file.name AS file_name, file.title AS file_title, file.type AS file_type,
      file.source AS file_source, file.content_type, file.regibox_reference, file.regibox_lab,
      file.regibox_person, file.regibox_examination_status, file.regibox_titles, file.regibox_has_lab_data,
      trim(coalesce(file.content, '')) <> '' AS has_ocr_text,
      trim(coalesce(child.content, '')) <> '' AS child_has_ocr_text,
      patient.id AS patient_id, patient.name AS patient_name, patient.maiden_name AS patient_maiden_name,
      patient.surname AS patient_surname, patient.matricule AS patient_matricule,
      nullif(trim(patient.phone), '') AS patient_phone, nullif(trim(patient.email), '') AS patient_email,
      patient.surname || coalesce(' ' || nullif(patient.maiden_name, ''), '') || ' ' || patient.name
        || ' (' || patient.matricule || ')' AS patient_full_name,
      child.id AS child_file_id, child.name AS child_file_name, child.title AS child_file_title,
      child.type AS child_file_type
    FROM notifications AS notice
    JOIN files AS file ON file.id = notice.file_id AND file.parent_id IS NULL
    LEFT JOIN patients AS patient ON patient.id = file.patient_id
    LEFT JOIN files AS child ON child.parent_id = file.id
    WHERE ${ids ? sql`notice.id IN ${sql.list(ids)}` : sql`TRUE`}`;

/** Clears each reference that names several results, so that a reader who groups by it can't mix up patients. */
export function dropAmbiguousReferences(notices: readonly Notice[]): Notice[] {
  const seen = new Map<string, { identities: Set<string>; finals: Set<number> }>();
  for (const notice of notices) {
    const { regibox_reference: reference, regibox_person: person, file_id: fileId } = notice;
    if (!reference) continue;
    const owner = notice.patient_id ?? (person === 'none' ? null : person);
    const group = seen.get(reference) ?? { identities: new Set(), finals: new Set() };
    group.identities.add(JSON.stringify([notice.regibox_lab, owner, person, owner === null ? fileId : null]));
    if (notice.regibox_examination_status === 'Complet') group.finals.add(fileId);
    seen.set(reference, group);
  }
  return notices.map((notice) => {
    const group = seen.get(notice.regibox_reference ?? '');
    const isAmbiguous = group && (group.identities.size > 1 || group.finals.size > 1);
    return isAmbiguous ? { ...notice, regibox_reference: null } : notice;
  });
}

export const countNewNotifications = (db: Database): number =>
  db.value<number>`SELECT count(*) FROM notifications AS notice
    JOIN files AS file ON file.id = notice.file_id
    WHERE notice.read_at IS NULL AND file.parent_id IS NULL`!;

export function createFileNotification({ db, doctor }: DoctorData, fileId: number, isRead: boolean): void {
  db.run`INSERT INTO notifications (file_id, read_at) VALUES (${fileId}, iif(${isRead}, datetime('now'), NULL))`;
  runHooks('notice-created', db, { doctor });
  announce('notices', doctor);
}

export function markNotification(data: DoctorData, id: number, isRead: boolean) {
  if (!data.db.value`SELECT 1 FROM notifications WHERE id = ${id}`) refuse('File not found');
  markNotices(data, sql`id = ${id}`, isRead);
  return { success: true };
}

export const markNoticesOfFiles = (data: DoctorData, fileIds: readonly number[], isRead: boolean): void =>
  markNotices(data, sql`file_id IN ${sql.list(fileIds)}`, isRead);

/** Marks the notices that aren't marked so yet. Whoever follows them learns of their documents. */
export function markNotices({ db, doctor }: DoctorData, which: Sql, isRead: boolean): void {
  db.transaction(() => {
    const marked = db.all<{
      fileId: number;
    }>`UPDATE notifications SET read_at = iif(${isRead}, datetime('now'), NULL)
      WHERE ${which} AND (read_at IS NULL) = ${isRead} RETURNING file_id AS fileId`;
    if (!marked.length) return;
    runHooks('notices-marked', db, { doctor, fileIds: marked.map(({ fileId }) => fileId), isRead });
    announce('notices', doctor);
  });
}

export function setNotificationStatus({ db, doctor }: DoctorData, id: number, status: Notice['status']) {
  if (!db.run`UPDATE notifications SET status = ${status} WHERE id = ${id}`.changes) refuse('File not found');
  announce('notices', doctor);
  return { success: true };
}
