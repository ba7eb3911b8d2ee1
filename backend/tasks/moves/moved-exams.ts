import { isDoctorArchived } from '../../core/data/installation.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { taskTime } from '../store/change-tasks.ts';
import type { TaskRow } from '../store/rows.ts';

/** A lab exam whose task went to a colleague, as later deliveries of it name their patient here. */
export interface MovedExam {
  ref: string;
  lab: string | null;
  patients: number[];
  persons: string[];
}

export function rememberMovedExam(
  db: Database,
  { ref, lab, patients, persons }: MovedExam,
  { toDoctor, taskUuid, into }: { toDoctor: string; taskUuid: string; into: string },
): void {
  const owners = [
    ...patients.map((patient) => ({ patient, person: null })),
    ...persons.map((person) => ({ patient: null, person })),
  ];
  for (const { patient, person } of owners) {
    db.run`DELETE FROM task_moved_exams
      WHERE ref = ${ref} AND patient_id IS ${patient} AND person IS ${person} AND lab IS ${lab}`;
    db.run`INSERT INTO task_moved_exams (ref, patient_id, person, to_doctor, task_uuid, into_uuid, moved_at, lab)
      VALUES (${ref}, ${patient}, ${person}, ${toDoctor}, ${taskUuid}, ${into}, ${taskTime()}, ${lab})`;
  }
}

/** An exam that came back is here again. */
export const forgetMovedExam = (db: Database, { ref, lab }: Pick<MovedExam, 'ref' | 'lab'>): void =>
  void db.run`DELETE FROM task_moved_exams WHERE ref = ${ref} AND lab IS ${lab}`;

/** The task that already holds the same exam of a patient, or of the person whom the laboratory names. */
export const findTaskOfExam = (
  db: Database,
  { ref, lab }: Pick<MovedExam, 'ref' | 'lab'>,
  { patientId, person }: { patientId: number | null; person: string | null },
): TaskRow | undefined =>
  db.get`SELECT tasks.* FROM tasks JOIN files AS file ON file.id = tasks.file_id
      LEFT JOIN files AS root ON root.id = file.parent_id
    WHERE doc_ref = ${ref} AND coalesce(root.regibox_lab, file.regibox_lab) IS ${lab}
      AND tasks.patient_id IS ${patientId} AND tasks.deleted_at IS NULL
      AND (tasks.patient_id IS NOT NULL OR coalesce(root.regibox_person, file.regibox_person) = ${person})
    ORDER BY tasks.id LIMIT 1`;

/** Where a moved task's exam joined the one that was there. */
export const findJoinedTask = (db: Database, uuid: string, toDoctor: string): string | undefined =>
  db.value`SELECT into_uuid FROM task_moved_exams
    WHERE task_uuid = ${uuid} AND to_doctor = ${toDoctor} ORDER BY id DESC LIMIT 1`;

export interface Whereabouts {
  doctor: DoctorData;
  into: string;
}

/**
 * Follows an exam to the task that holds it now, however often it went on. Null if it never left, has come back, or is
 * with a doctor who has left the practice, where nobody would look.
 */
export function findMovedExam(
  from: DoctorData,
  exam: { ref: string | null; lab: string | null; patientId: number | null; person: string | null },
): Whereabouts | null {
  const { ref, lab, patientId, person } = exam;
  if (!ref || (patientId === null && !person)) return null;
  const isOfPerson =
    patientId === null ? sql`patient_id IS NULL AND person = ${person}` : sql`patient_id = ${patientId}`;
  let hop = latest(from.db, sql`ref = ${ref} AND lab IS ${lab} AND ${isOfPerson}`);
  const colleagues = otherDoctors(from.doctor);
  const seen = new Set<string>();
  while (hop && !seen.has(hop.into)) {
    seen.add(hop.into);
    const { toDoctor, into } = hop;
    const doctor = colleagues.find((each) => each.doctor === toDoctor);
    if (!doctor) return null;
    if (doctor.db.value`SELECT 1 FROM tasks WHERE uuid = ${into} AND deleted_at IS NULL`)
      return isDoctorArchived(doctor.doctor) ? null : { doctor, into };
    hop = latest(doctor.db, sql`ref = ${ref} AND task_uuid = ${into}`);
  }
  return null;
}

const latest = (db: Database, which: typeof sql.none) =>
  db.get<{ toDoctor: string; into: string }>`SELECT to_doctor AS toDoctor, into_uuid AS "into"
    FROM task_moved_exams WHERE ${which} ORDER BY id DESC LIMIT 1`;
