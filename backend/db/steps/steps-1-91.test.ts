import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Database } from '../../core/database.ts';
import { runMigrations } from '../migrations.ts';
import { databaseAt, testDatabase, testMigrationContext } from '../testing.ts';

test('a new database offers the documents and lists that the practice starts with', () => {
  const db = testDatabase();
  expect(
    db.all`SELECT name, type FROM templates WHERE name IN ('facture-pid', 'devis-prothèse-dentaire', 'lettre') ORDER BY name DESC`,
  ).toEqual([
    { name: 'lettre', type: 'ordonnance' },
    { name: 'facture-pid', type: 'invoice' },
    { name: 'devis-prothèse-dentaire', type: 'estimation' },
  ]);
  expect(
    db.all`SELECT short_name FROM other_payers ORDER BY id`.map((payer) => Object.values(payer!)[0]),
  ).toEqual(['Social', 'AAA', 'Inconnue', 'Tribunal', 'R']);
  expect(db.all`
    SELECT type, version, requires_accepted_type AS after FROM user_agreement
    WHERE type IN ('zuv', 'addendum-novation') ORDER BY id`).toEqual([
    { type: 'zuv', version: 1, after: null },
    { type: 'zuv', version: 2, after: null },
    { type: 'addendum-novation', version: 1, after: 'full' },
    { type: 'addendum-novation', version: 1, after: 'zuv' },
  ]);
});

test('what an early practice had entered comes along', () => {
  const db = databaseAt(12);
  db.script(`
    INSERT INTO doctors (title, name, surname, health_id, code_prestataire) VALUES ('Dr', 'Anne', 'Weber', '', '900001');
    INSERT INTO patients (id, matricule, title, name, surname, address, phone) VALUES
      (1, 1980010112345, '', 'A', 'A', '', '+352 621 123 456'), (2, 1980010112346, '', 'B', 'B', '', 'aucun');
    INSERT INTO invoices (id, doctor_id, patient_id, created_at, data, patient_amount, cns_amount, total_amount,
      payment_method, bank_account_id) VALUES
      (1, 1, 1, '2020-01-01', '[]', 0, 0, 0, 'social', 2), (2, 1, 1, '2020-01-01', '[]', 0, 0, 0, 'aaa', 101),
      (3, 1, 1, '2020-01-01', '[]', 0, 0, 0, 'cash', NULL);
    INSERT INTO cns_invoices (id, kind) VALUES (1, 'aaa'), (2, 'social'), (3, 'autre');
    INSERT INTO settings VALUES ('isSendBackupsV2', 1), ('isLocalBackupsEnabled', 'true'),
      ('backupPassword', 'sealed:secret');
  `);
  runMigrations(db, testMigrationContext);

  expect(
    db.all`SELECT other_payer_id AS payer, bank_account_id AS bank, cns_bank_account_id AS cns FROM invoices`,
  ).toEqual([
    { payer: 1, bank: null, cns: 2 },
    { payer: 2, bank: 101, cns: null },
    { payer: null, bank: null, cns: null },
  ]);
  expect(db.all`SELECT other_payer_ids AS payers, type FROM cns_releves`).toEqual([
    { payers: '[2]', type: 'tp' },
    { payers: '[1]', type: 'tp' },
    { payers: '[0]', type: null },
  ]);
  expect(db.all`SELECT phone_clean FROM patients ORDER BY id`).toEqual([
    { phone_clean: '352621123456' },
    { phone_clean: null },
  ]);
  expect(settingsLike(db, 'is%FilesBackups%')).toEqual({ isSendFilesBackupsV2: '1' });
  expect(settingsLike(db, 'backupPasswordDecrypted')).toEqual({ backupPasswordDecrypted: 'sealed:secret' });
});

test('patients and their documents get their uuids', () => {
  const db = databaseAt(46);
  db.script(`
    INSERT INTO patients (id, matricule, title, name, surname, address) VALUES (1, 1, '', '', '', ''), (2, 2, '', '', '', '');
    INSERT INTO files (patient_id) VALUES (2), (99), (NULL);
  `);
  runMigrations(db, testMigrationContext);

  expect(
    db.value`SELECT count(DISTINCT uuid) FROM (SELECT uuid FROM patients UNION ALL SELECT uuid FROM files)`,
  ).toBe(5);
  expect(db.all`SELECT patient_uuid = (SELECT uuid FROM patients WHERE id = 2) AS own FROM files`).toEqual([
    { own: 1 },
    { own: null },
    { own: null },
  ]);
});

test('stored documents move when the run is committed, and not before', () => {
  const folder = mkdtempSync(join(tmpdir(), 'stored-documents-'));
  const context = {
    ...testMigrationContext,
    storedDocuments: {
      path: (uuid: string, extension: string) => join(folder, 'by-uuid', `${uuid}.${extension}`),
      earlierPath: (patient: number, file: number, type: string) =>
        join(folder, `corvantide-${patient}-${file}.${type}`),
    },
  };
  const db = databaseAt(59);
  db.script(`
    INSERT INTO files (id, patient_id, type, uuid) VALUES
      (1, 7, 'PDF', x'${'ab'.repeat(16)}'), (2, 7, 'pdf', x'${'cd'.repeat(16)}');
    CREATE TABLE custom_invoices (id);
  `);
  writeFileSync(join(folder, 'corvantide-7-1.PDF'), 'letter');

  expect(() => runMigrations(db, context)).toThrow('migration 92');
  expect(readdirSync(folder)).toEqual(['corvantide-7-1.PDF']);
  db.script('DROP TABLE custom_invoices');
  runMigrations(db, context);
  expect(readdirSync(join(folder, 'by-uuid'))).toEqual([`${'ab'.repeat(16)}.pdf`]);
  rmSync(folder, { recursive: true });
});

test('two cards with one matricule are kept, without the unique index', () => {
  const db = databaseAt(0);
  db.script(
    `INSERT INTO patients (matricule, title, name, surname, address) VALUES (1, '', '', '', ''), (1, '', '', '', '')`,
  );
  runMigrations(db, testMigrationContext);

  expect(db.value`SELECT count(*) FROM patients`).toBe(2);
  expect(db.value`SELECT count(*) FROM sqlite_schema WHERE name = 'index_matricule'`).toBe(0);
});

function settingsLike(db: Database, pattern: string): Record<string, string> {
  const rows = db.all<{ key: string; value: string }>`SELECT * FROM settings WHERE key LIKE ${pattern}`;
  return Object.fromEntries(rows.map(({ key, value }) => [key, value]));
}
