/*
 * Runs the later migrations on a database from `databaseAt(182)` and checks what becomes of its
 * pending moves.
 */
import { expect, test } from 'vitest';
import { runMigrations } from '../migrations.ts';
import { databaseAt, testMigrationContext } from '../testing.ts';

test('a copy that still had to leave a patient’s app does so after the update', () => {
  const db = databaseAt(182);
  // Only the first move can be carried over: card 2 has no `backend_patient_id`, and `broken`
  // isn't JSON. All three `app` rows still go.
  db.script(`
    INSERT INTO deleted_patients (id, backend_patient_id) VALUES (1, 501), (2, NULL);
    INSERT INTO task_moves (kind, payload, started_at) VALUES ('app', '{"patientId":1,"backendFileId":77}', ''),
      ('app', '{"patientId":2,"backendFileId":78}', ''), ('app', 'broken', ''), ('task', NULL, '');`);
  runMigrations(db, testMigrationContext);
  expect(db.all`SELECT account, copy_id FROM patient_app_copies`).toEqual([{ account: 501, copy_id: 77 }]);
  expect(db.value`SELECT count(*) FROM outbox WHERE kind = 'patient-app-copy'`).toBe(1);
  expect(db.all`SELECT kind FROM task_moves`).toEqual([{ kind: 'task' }]);
});
