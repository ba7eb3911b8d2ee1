import { refuse } from '../../core/refusal.ts';
import { getFileData, moveFile } from '../../files/files.ts';
import { isLiveCard, patientLabelOf, regiboxPersonOfFile } from '../../patients/patients.ts';
import { returnedToQueue, type TaskChanges } from '../store/change-tasks.ts';
import { listTaskRootFiles } from '../store/documents.ts';
import { filedPages, type TaskRow } from '../store/rows.ts';
import { takeBackNote } from './notes.ts';

/** Files a task and its documents under another patient, or under none. */
export function moveTaskToPatient(changes: TaskChanges, task: TaskRow, patientId: number | null): TaskRow {
  const { db, data } = changes;
  if (patientId === task.patient_id) return task;
  if (patientId !== null && !isLiveCard(db, patientId)) refuse('patient_missing');
  if (patientId !== null && filedPages(task).length) refuse('task_scan_partly_filed');
  const documents = listTaskRootFiles(db, task);
  // The task goes first, so that it doesn't follow its own documents.
  const moved = setTaskPatient(changes, task, patientId);
  for (const id of documents)
    if (getFileData(db, id)?.patient_id !== patientId) moveFile(data, id, patientId);
  return moved;
}

/** The same for a task whose documents are there already. Its note is withdrawn from the former patient's record. */
export function setTaskPatient(changes: TaskChanges, task: TaskRow, patientId: number | null): TaskRow {
  const { db, data, author } = changes;
  const moved = changes.update(takeBackNote(changes, task), {
    patient_id: patientId,
    // What an AI has read so far is about somebody else: it loses the task, and may begin anew.
    ...(author.kind !== 'ai' && returnedToQueue(task)),
  });
  const isByResult = author.kind === 'result';
  // A result that finds the patient of a task without one is no news.
  if (isByResult && task.patient_id === null) return moved;
  const person = task.patient_id === null ? regiboxPersonOfFile(db, task.file_id) : null;
  changes.note(moved, {
    key: 'patientChanged',
    params: {
      from: patientLabelOf(db, task.patient_id),
      fromDoctor: data.doctor,
      to: patientLabelOf(db, patientId),
      toDoctor: data.doctor,
      ...(isByResult ? { by: 'result' } : { fromPatientId: String(task.patient_id ?? '') }),
      ...(!isByResult && person && { fromPerson: person }),
    },
  });
  return moved;
}
