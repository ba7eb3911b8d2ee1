import type { Database } from '../../core/database.ts';

/** "Müller Jean", or nothing for a task without a patient. */
export function patientLabelOf(db: Database, patientId: number | null): string {
  const card = db.get<{
    surname: string;
    name: string;
  }>`SELECT surname, name FROM patients WHERE id = ${patientId}`;
  return [card?.surname, card?.name].filter(Boolean).join(' ');
}

/** From whom to whom a task went when its patient was changed, as its history keeps it. */
interface PatientChange {
  from?: string;
  fromDoctor?: string;
  to?: string;
  toDoctor?: string;
  /** The former card's id as text; empty for a task that had no patient. */
  fromPatientId?: string;
  /** The person of a lab result that no card was known for. */
  fromPerson?: string;
  /** "result": an arriving lab result changed it, no person did. */
  by?: string;
}

/** The changes of patient that people made, the first one first. */
export function patientChangeNotesOfTask(db: Database, taskId: number): PatientChange[] {
  return db.all<{ params: string | null }>`SELECT note -> 'params' AS params
    FROM (SELECT id, iif(json_valid(text), text, '{}') AS note FROM task_comments
      WHERE task_id = ${taskId} AND kind = 'system' AND deleted_at IS NULL)
    WHERE note ->> 'key' = 'patientChanged' AND note ->> '$.params.by' IS NOT 'result'
    ORDER BY id`.map(({ params }) => JSON.parse(params ?? '{}'));
}

export const taskPatientChangedByPerson = (db: Database, taskId: number): boolean =>
  patientChangeNotesOfTask(db, taskId).length > 0;

/** For whom a task was at this doctor before somebody first changed its patient. */
export function patientOriginOfTask(
  db: Database,
  taskId: number,
  doctorCode: string,
): { patientId: number | null; person: string | null } | null {
  const first = patientChangeNotesOfTask(db, taskId).find(
    ({ fromDoctor, fromPatientId }) => fromDoctor === doctorCode && typeof fromPatientId === 'string',
  );
  if (!first) return null;
  if (first.fromPatientId === '')
    return first.fromPerson ? { patientId: null, person: first.fromPerson } : null;
  const patientId = Number(first.fromPatientId);
  return Number.isInteger(patientId) ? { patientId, person: null } : null;
}

/** The person whom a lab result names, kept with the document that brought it. */
export function regiboxPersonOfFile(db: Database, fileId: number | null): string | null {
  return (
    db.value<string | null>`SELECT root.regibox_person FROM files
      JOIN files AS root ON root.id = coalesce(files.parent_id, files.id) WHERE files.id = ${fileId}` ?? null
  );
}

/** Files a document and its pages under a patient. A lab result then stays there, whatever its sender says later. */
export function assignFileToPatient(db: Database, fileId: number, patientId: number | null): void {
  db.transaction(() => {
    db.run`UPDATE files SET patient_id = ${patientId}, regibox_patient_chosen = iif(source = 'regibox', 1, NULL)
      WHERE id = ${fileId}`;
    db.run`UPDATE files SET patient_id = ${patientId} WHERE parent_id = ${fileId}`;
  });
}
