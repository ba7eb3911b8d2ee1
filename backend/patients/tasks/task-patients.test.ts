/*
 * Checks, on a database of its own for each test, how a task's first patient is read back from its
 * history notes, and how a document's patient reaches its pages.
 */
import { expect, test } from 'vitest';
import { testDatabase } from '../../db/testing.ts';
import {
  assignFileToPatient,
  patientChangeNotesOfTask,
  patientOriginOfTask,
  regiboxPersonOfFile,
} from './task-patients.ts';

test('a task remembers for whom it was before a person changed its patient', () => {
  const db = testDatabase();
  db.run`INSERT INTO tasks (id, uuid, created_at) VALUES (1, 'a', ''), (2, 'b', '')`;
  const note = (task: number, text: string) =>
    db.run`INSERT INTO task_comments (task_id, kind, text, created_at) VALUES (${task}, 'system', ${text}, '')`;
  const changed = (params: object) => JSON.stringify({ key: 'patientChanged', params });
  // This text isn't JSON; the query must pass over it instead of failing.
  note(1, 'damaged');
  note(1, changed({ by: 'result', fromDoctor: '7', fromPatientId: '1' }));
  note(1, changed({ fromDoctor: '8', fromPatientId: '2' }));
  note(1, changed({ fromDoctor: '7', fromPatientId: '3' }));
  note(2, changed({ fromDoctor: '7', fromPatientId: '', fromPerson: 'MULLER^JEAN' }));
  // Of the four notes, the damaged one and the one made by a result don't count.
  expect(patientChangeNotesOfTask(db, 1)).toHaveLength(2);
  // Doctor 7's earlier note, with patient 1, came from a result, so patient 3 is his first.
  expect(patientOriginOfTask(db, 1, '7')).toEqual({ patientId: 3, person: null });
  expect(patientOriginOfTask(db, 2, '7')).toEqual({ patientId: null, person: 'MULLER^JEAN' });
  expect(patientOriginOfTask(db, 2, '8')).toBeNull();
});

test('a lab result and its pages follow the patient whom a person chose', () => {
  const db = testDatabase();
  db.run`INSERT INTO files (id, parent_id, source, regibox_person) VALUES (1, NULL, 'regibox', 'MULLER^JEAN'), (2, 1, NULL, NULL)`;
  assignFileToPatient(db, 1, 5);
  // Only the document itself is marked as chosen; its page just takes the patient.
  expect(db.all`SELECT patient_id, regibox_patient_chosen AS chosen FROM files`).toEqual([
    { patient_id: 5, chosen: 1 },
    { patient_id: 5, chosen: null },
  ]);
  // Asked for page 2, the name comes from its parent, file 1.
  expect(regiboxPersonOfFile(db, 2)).toBe('MULLER^JEAN');
});
