import { type Database, sql } from '../../core/database.ts';
import { findSupersededResults } from '../../record/record.ts';
import { isPartial, type TaskRow } from '../store/rows.ts';

/** A document with a notice, as the task board sees it arrive. */
export interface Arrival {
  id: number;
  name: string | null;
  source: string | null;
  patientId: number | null;
  /** The laboratory's reference, with what tells its exams apart: the laboratory, and the person it names. */
  ref: string | null;
  lab: string | null;
  person: string | null;
  status: string | null;
  createdAt: string | null;
  noticeId: number;
  /** When its last version came, in UTC. */
  notifiedAt: string;
  isUnread: 0 | 1;
  readAt: string | null;
  isImportant: 0 | 1;
}

/** A lab exam with all its deliveries, or a single document. It has one task. */
export interface Exam {
  roots: Arrival[];
  /** The document that stands for the exam: the one that came last, which may correct a complete result. */
  document: Arrival;
  /** A part of it isn't complete yet. */
  isPartial: boolean;
  isUnread: boolean;
  isImportant: boolean;
  readAt: string | null;
}

const arrivals = sql`SELECT file.id, file.name, file.source, file.patient_id AS patientId,
    nullif(file.regibox_reference, '') AS ref, file.regibox_lab AS lab,
    nullif(nullif(file.regibox_person, ''), 'none') AS person, file.regibox_examination_status AS status,
    file.created_at AS createdAt, max(notice.id) AS noticeId, max(notice.created_at) AS notifiedAt,
    max(notice.read_at IS NULL) AS isUnread, max(notice.read_at) AS readAt,
    max(notice.status IS 'important') AS isImportant
  FROM files AS file JOIN notifications AS notice ON notice.file_id = file.id
  WHERE file.parent_id IS NULL`;

/** Reads the exam that a document belongs to. Nothing for a twin, or for a document without a notice. */
export function readExam(db: Database, fileId: number): Exam | null {
  const [own] = db.all<Arrival>`${arrivals} AND file.id = ${fileId} GROUP BY file.id`;
  if (!own) return null;
  // A reference alone may be another patient's, or another laboratory's.
  const isOfExam = own.ref !== null && (own.patientId !== null || own.person !== null);
  const roots = isOfExam
    ? db.all<Arrival>`${arrivals} AND file.regibox_reference = ${own.ref} AND file.regibox_lab IS ${own.lab}
        AND file.patient_id IS ${own.patientId}
        AND (file.patient_id IS NOT NULL OR file.regibox_person = ${own.person})
      GROUP BY file.id ORDER BY file.id`
    : [own];
  const superseded = findSupersededResults(
    db,
    roots.map(({ id }) => id),
  );
  return {
    roots,
    document: roots.reduce((last, each) => (each.noticeId > last.noticeId ? each : last)),
    isPartial: roots.some(({ id, status }) => isPartial(status) && !superseded.has(id)),
    isUnread: roots.some(({ isUnread }) => isUnread),
    isImportant: roots.some(({ isImportant }) => isImportant),
    readAt: roots.reduce<string | null>(
      (last, { readAt }) => (readAt && readAt > (last ?? '') ? readAt : last),
      null,
    ),
  };
}

/** One document of an exam, for a task of its own. */
export function partOf(exam: Exam, fileId: number): Exam {
  const document = exam.roots.find(({ id }) => id === fileId)!;
  const { status, isUnread, isImportant, readAt } = document;
  return {
    roots: [document],
    document,
    isPartial: exam.isPartial && isPartial(status),
    isUnread: isUnread === 1,
    isImportant: isImportant === 1,
    readAt,
  };
}

/** The tasks that an exam has already, deleted ones included: first the one about its document, then the oldest. */
export function findTasksOfExam(db: Database, { roots, document }: Exam): TaskRow[] {
  const ids = sql.list(roots.map(({ id }) => id));
  const names = roots.flatMap(({ name, lab }) => (name && !lab ? name : []));
  return db.all`SELECT * FROM tasks WHERE id IN (
      SELECT id FROM tasks WHERE file_id IN (SELECT id FROM files WHERE id IN ${ids} OR parent_id IN ${ids})
      UNION SELECT task_id FROM task_roots WHERE file_id IN ${ids}
      UNION SELECT tasks.id FROM tasks JOIN files AS file ON file.id = tasks.file_id
        LEFT JOIN files AS root ON root.id = file.parent_id
        WHERE tasks.doc_ref = ${document.ref} AND tasks.patient_id = ${document.patientId}
          AND coalesce(root.regibox_lab, file.regibox_lab) IS ${document.lab}
      UNION SELECT tasks.id FROM tasks LEFT JOIN files ON files.id = tasks.file_id
        WHERE tasks.source = 'regibox' AND files.id IS NULL AND doc_name IN ${sql.list(names)}
          AND (tasks.patient_id IS NULL OR tasks.patient_id IS ${document.patientId}))
    ORDER BY deleted_at IS NOT NULL, file_id IS NOT ${document.id}, id`;
}
