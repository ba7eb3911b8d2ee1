import { expect, test, vi } from 'vitest';
import { Database } from '../../core/database.ts';
import { runMigrations } from '../migrations.ts';
import { databaseAt, testMigrationContext } from '../testing.ts';

const missingFiles = vi.hoisted(() => new Set<string>());
vi.mock('#backend/core/files/resources.ts', async (original) => {
  const resources = await original<typeof import('#backend/core/files/resources.ts')>();
  const readResource = (name: string) => resources.readResource(missingFiles.has(name) ? 'none' : name);
  return { ...resources, readResource };
});

/** Returns a database that was at the previous step with these rows, then migrated. */
function upgraded(step: number, rows: string, context = testMigrationContext): Database {
  const db = databaseAt(step - 1);
  db.script(rows);
  runMigrations(db, context);
  return db;
}

test('relations between cards stay, and may lead to a contact from then on', () => {
  const db = upgraded(
    106,
    `INSERT INTO patient_relations (id, patient_id, related_patient_id, relation_type) VALUES (7, 1, 2, 'parent')`,
  );
  db.script(
    `INSERT INTO patient_relations (patient_id, related_contact_id, relation_type) VALUES (1, 2, 'other')`,
  );
  expect(
    db.all`SELECT id, patient_id, related_patient_id, related_contact_id FROM patient_relations`,
  ).toEqual([
    { id: 7, patient_id: 1, related_patient_id: 2, related_contact_id: null },
    { id: 8, patient_id: 1, related_patient_id: null, related_contact_id: 2 },
  ]);
  expect(
    () => db.run`
      INSERT INTO patient_relations (patient_id, related_patient_id, related_contact_id, relation_type)
      VALUES (3, 4, 5, 'other')`,
  ).toThrow('CHECK');
});

test('a doctor’s own kind of notes keeps its number when the program brings one for it', () => {
  const db = upgraded(
    110,
    `INSERT INTO consultation_data_types (id, name, position) VALUES (10, 'Vaccins', 7)`,
  );
  expect(db.all`SELECT id, name, position FROM consultation_data_types WHERE id > 5`).toEqual([
    { id: 9, name: 'Notes', position: 8 },
    { id: 10, name: 'Vaccins', position: 7 },
    { id: 11, name: 'Divers', position: 9 },
    { id: 12, name: 'CIM-10', position: 10 },
  ]);
});

test('a disk that fills up at any point of the run leaves the database at its step', () => {
  const old = databaseAt(155);
  old.script('VACUUM');
  const bytes = old.connection.serialize();
  for (let room = 0; room < 30; room++) {
    const db = new Database(bytes);
    db.script(`PRAGMA max_page_count = ${db.value<number>`PRAGMA page_count`! + room}`);
    expect(() => runMigrations(db, testMigrationContext)).toThrow('full');
    expect(db.value`SELECT max(id) FROM migrations`).toBe(155);
  }
});

test('a chat message that was kept twice is kept once, in its last form', () => {
  const db = upgraded(
    115,
    `CREATE TABLE chat_messages_cache (id INTEGER PRIMARY KEY, backend_message_id INTEGER, body TEXT);
    INSERT INTO chat_messages_cache VALUES (1, 5, 'first'), (2, 5, 'last'), (3, NULL, 'a'), (4, NULL, 'b')`,
  );
  expect(db.all`SELECT id FROM chat_messages_cache ORDER BY id`).toEqual([{ id: 2 }, { id: 3 }, { id: 4 }]);
});

test('existing users lose the new permissions, whatever their list looked like', () => {
  const db = upgraded(
    116,
    `INSERT INTO users (id, password, is_admin, denied_permissions) VALUES
      (1, '', 1, '[]'), (2, '', 0, '["tasks.boards", 5]'), (3, '', 0, 'broken'), (4, '', 1, '["chat.access"]')`,
  );
  const all = ['chat.access', 'data.exchange', 'email.access'];
  const denied = db.all<{ list: string }>`SELECT denied_permissions AS list FROM users ORDER BY id`;
  expect(denied.map(({ list }) => JSON.parse(list))).toEqual([
    all,
    ['tasks.boards', ...all, 'tasks.ai_instructions', 'tasks.new_results'],
    [...all, 'tasks.boards', 'tasks.ai_instructions', 'tasks.new_results'],
    all,
  ]);
});

test('each number of a card can be found, also on removed cards that share an id', () => {
  const db = upgraded(
    122,
    `INSERT INTO patients (id, matricule, title, name, surname, address, phone, phone_clean)
      VALUES (1, 1, '', '', '', '', '+352 621 123 456 / 26 12 34', '352621123456261234');
    INSERT INTO deleted_patients (id, phone, phone_clean) VALUES (1, '26 11', NULL), (1, 'aucun', '0')`,
  );
  expect(db.value`SELECT phone_clean FROM patients`).toBe('352621123456,261234');
  expect(db.all`SELECT phone_clean AS phone FROM deleted_patients`).toEqual([
    { phone: '2611' },
    { phone: null },
  ]);
});

test('without the agreement file of August the run goes on; without that of September it stops whole', () => {
  const reported: string[] = [];
  const context = { ...testMigrationContext, report: (_: unknown, type: string) => reported.push(type) };
  missingFiles.add('agreements/agenda-dpa-202608.html');
  const db = upgraded(121, '', context);
  expect(db.all`SELECT type, version FROM user_agreement WHERE type LIKE 'agenda%'`).toEqual([
    { type: 'agenda', version: 202609 },
    { type: 'agenda-dpa', version: 202609 },
  ]);
  expect(reported).toEqual(['migration']);

  missingFiles.add('agreements/agenda-dpa-202609.html');
  const stopped = databaseAt(120);
  expect(() => runMigrations(stopped, context)).toThrow('migration 127');
  expect(stopped.value`SELECT max(id) FROM migrations`).toBe(120);
  missingFiles.clear();
});

test('only the signed XML goes from a stored CNS answer, and what is no JSON stays', () => {
  const answers = ['{"statut":true,"signedXml":"<a/>"}', '{"a":{"signedXml":"b"}}', 'cut off: {"signedXml"'];
  const db = upgraded(
    129,
    answers
      .map(
        (
          answer,
        ) => `INSERT INTO invoices (doctor_id, patient_id, created_at, data, patient_amount, cns_amount,
          total_amount, econnector_response) VALUES (1, 1, '', '[]', 0, 0, 0, '${answer}');`,
      )
      .join(''),
  );
  expect(db.all<{ answer: string }>`SELECT econnector_response AS answer FROM invoices`).toEqual([
    { answer: '{"statut":true}' },
    { answer: answers[1] },
    { answer: answers[2] },
  ]);
});

test('a family-leave certificate tells who is the child, with a birth date where there is no matricule', () => {
  const db = upgraded(
    132,
    `INSERT INTO patients (id, matricule, no_matricule, birth_date, title, name, surname, address)
      VALUES (1, 2015030100001, 1, '', '', '', '', ''), (2, 2016040100001, NULL, '', '', '', '', '');
    INSERT INTO certificates_familiales (patient_id, minor_patient_matricule, parent_patient_last_name)
      VALUES (1, 2015030100001, 'Weber'), (2, 2016040100001, 'Weber'), (2, NULL, '')`,
  );
  expect(db.all`
    SELECT patient_type AS patient, minor_patient_matricule AS minor, minor_birth_date AS born,
      minor_no_matricule AS minorWithout, parent_no_matricule AS parentWithout FROM certificates_familiales`).toEqual(
    [
      { patient: 'minor', minor: null, born: '2015-03-01', minorWithout: 1, parentWithout: 1 },
      { patient: 'minor', minor: 2016040100001, born: null, minorWithout: 0, parentWithout: 1 },
      { patient: 'parent', minor: null, born: null, minorWithout: 1, parentWithout: 0 },
    ],
  );
});

test('a kind of notes that took the number of the ICD-10 codes keeps it', () => {
  const db = upgraded(
    140,
    `INSERT INTO consultation_data_types (id, name, position) VALUES (11, 'Autre', 20)`,
  );
  expect(db.all`SELECT id, name, position, is_icd10 FROM consultation_data_types WHERE id > 10`).toEqual([
    { id: 11, name: 'Autre', position: 20, is_icd10: null },
    { id: 12, name: 'CIM-10', position: 21, is_icd10: 1 },
  ]);
});

test('a CNS index that the doctor changed enters the history on the day of his change', () => {
  const db = upgraded(
    146,
    `UPDATE cns_indexes SET cns_index = '5,3', changed_at = '2026-02-10 08:00:00' WHERE nomenclature = 90;
    UPDATE cns_indexes SET cns_index = '6,74830' WHERE nomenclature = 92;
    UPDATE cns_indexes SET cns_index = '2', changed_at = 'hier' WHERE nomenclature = 0`,
  );
  expect(db.all`
    SELECT nomenclature AS number, valid_from AS day, cns_index AS value FROM cns_index_history
    WHERE nomenclature IN (90, 92, 0) ORDER BY nomenclature, valid_from`).toEqual([
    { number: 0, day: '1970-01-01', value: '1' },
    { number: 0, day: db.value`SELECT date('now', 'localtime')`, value: '2' },
    { number: 90, day: '1970-01-01', value: '5,1954' },
    { number: 90, day: '2026-02-10', value: '5,3' },
    { number: 90, day: '2026-06-01', value: '5,2346' },
    { number: 92, day: '1970-01-01', value: '6,6979' },
    { number: 92, day: '2026-06-01', value: '6,7483' },
  ]);
});

test('repeated fixed data and drafts end in one text each, with every other text in its history', () => {
  const db = upgraded(
    151,
    `INSERT INTO patients (id, matricule, title, name, surname, address) VALUES (1, 1, '', '', '', ''), (2, 2, '', '', '', '');
    INSERT INTO fixed_data (id, patient_id, fixed_data_type_id, text) VALUES
      (1, 1, 3, 'Pollen'), (2, 1, 3, 'Iode'), (3, 1, 3, 'Iode'), (4, 2, 3, 'Latex'), (5, 2, 4, NULL);
    INSERT INTO fixed_data_history (fixed_data_id, text, changed_at) VALUES (1, 'Aucune', '2020');
    INSERT INTO auto_savings (patient_id, fixed_data_type_id, text) VALUES
      (2, 3, ' ' || char(10)), (2, 4, 'Asthme'), (2, 1, 'Toux'), (1, 1, ' '), (99, 1, 'Personne');
    INSERT INTO auto_savings (patient_id, consultation_data_type_id, text) VALUES (1, 1, 'Visite')`,
  );
  expect(db.all`SELECT id, text FROM fixed_data ORDER BY id`).toEqual([
    { id: 3, text: 'Iode' },
    { id: 4, text: null },
    { id: 5, text: 'Asthme' },
    { id: 6, text: 'Toux' },
  ]);
  expect(
    db.all`SELECT fixed_data_id AS id, text FROM fixed_data_history ORDER BY fixed_data_history.id`,
  ).toEqual([
    { id: 3, text: 'Aucune' },
    { id: 3, text: 'Pollen' },
    { id: 4, text: 'Latex' },
    { id: 5, text: null },
  ]);
  expect(db.all`SELECT text FROM auto_savings`).toEqual([{ text: 'Visite' }]);
});

test.each([
  [
    '{"enabled":true,"words":[" angor ","",5,"angor"],"language":"fr"}',
    '{"enabled":true,"language":"fr"}',
    ['angor'],
  ],
  ['{"enabled":true}', '{"enabled":true}', []],
  ['["words"]', '["words"]', []],
  ['words', 'words', []],
])('the spell-check setting %s gives its words away', (before, after, words) => {
  const db = upgraded(153, `INSERT INTO settings VALUES ('spellcheck', '${before}')`);
  expect(db.value`SELECT value FROM settings WHERE key = 'spellcheck'`).toBe(after);
  expect(db.all`SELECT word FROM spellcheck_words`).toEqual(words.map((word) => ({ word })));
});

test('each dental estimate has a uuid of its own', () => {
  const estimate = `INSERT INTO dent_estimations (patient_id, created_at, data, total_amount) VALUES (1, '', '[]', 0);`;
  const uuids = upgraded(161, estimate.repeat(2)).all<{ uuid: string }>`SELECT uuid FROM dent_estimations`;
  for (const { uuid } of uuids)
    expect(uuid).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(new Set(uuids.map(({ uuid }) => uuid)).size).toBe(2);
});

test('whoever accepted an agreement keeps its text and is not asked for the next one that it covers', () => {
  const accept = `UPDATE user_agreement SET accepted_at = '2026-01-01', text = 'accepted'`;
  const versions = (db: Database) =>
    db.all`SELECT type, version FROM user_agreement WHERE version = 3 OR type = 'ocr'`;
  const signed = upgraded(
    170,
    `${accept} WHERE type = 'full' AND version = 2; ${accept} WHERE type = 'addendum-novation' AND id % 2 = 0;
    UPDATE user_agreement SET text = 'old' WHERE accepted_at IS NULL`,
  );
  expect(versions(signed)).toEqual([{ type: 'ocr', version: 2 }]);
  const addenda = signed.all<{
    text: string;
  }>`SELECT text FROM user_agreement WHERE type = 'addendum-novation'`;
  expect(addenda.map(({ text }) => text.slice(0, 8)).sort()).toEqual(['<h1>Aven', 'accepted']);

  expect(versions(upgraded(170, `${accept} WHERE type = 'full' AND version = 1`))).toEqual([
    { type: 'full', version: 3 },
    { type: 'ocr', version: 2 },
  ]);
});

test('a user added by any road has an identifier across the doctors', () => {
  const db = upgraded(171, `INSERT INTO users (password) VALUES ('')`);
  db.script(
    `INSERT INTO users (password) VALUES (''); INSERT INTO users (password, practice_user_uuid) VALUES ('', 'kept')`,
  );
  const users = db.all<{ uuid: string }>`SELECT practice_user_uuid AS uuid FROM users ORDER BY id`;
  expect(users.map(({ uuid }) => /^[0-9a-f]{32}$/.test(uuid) || uuid)).toEqual([true, true, 'kept']);
  expect(new Set(users.map(({ uuid }) => uuid)).size).toBe(3);
});

test('tasks whose comments were miscounted reach every board again, under one change number', () => {
  const db = upgraded(
    173,
    `INSERT INTO doctors (title, name, surname, health_id, code_prestataire) VALUES ('', '', '', '', '1');
    UPDATE tasks_state SET change_no = 41;
    INSERT INTO tasks (id, uuid, comments_count, change_no, created_at) VALUES
      (1, 'a', 2, 5, ''), (2, 'b', 9, 6, ''), (3, 'c', 1, 7, ''), (4, 'd', 3, 8, '');
    INSERT INTO task_comments (task_id, kind, created_at, deleted_at) VALUES
      (1, 'person', '', NULL), (1, 'system', '', NULL), (2, 'system', '', NULL), (3, 'ai', '', NULL), (3, 'ai', '', '2026')`,
  );
  expect(db.all`SELECT comments_count AS comments, change_no AS change FROM tasks`).toEqual([
    { comments: 1, change: 42 },
    { comments: 0, change: 42 },
    { comments: 1, change: 7 },
    { comments: 3, change: 8 },
  ]);
  expect(db.value`SELECT change_no FROM tasks_state`).toBe(42);
});
