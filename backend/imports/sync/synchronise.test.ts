import { execFile } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { DBFFile } from 'dbffile';
import { expect, onTestFinished, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { type SqlRow, SqlServer } from '../../../stand-ins/sql-server.ts';
import { testPractice } from '../../app/testing.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import { readProvisuPersons } from './provisu.ts';

/**
 * The day fills eight digits and 101 follows before the check digits: '19900202' gives
 * '19900202101' plus those. Whatever stands in `more` is spread last and so replaces a default, as
 * the third person's '000' does.
 */
const person = (id: number, day: string, more: SqlRow = {}): SqlRow => ({
  ...{ id: String(id), first_name: 'Anna', last_name: 'M\u00fcller', niss: null },
  ...{ social_security_number: withCheckDigits(`${day}101`), address: '12 rue Haute', phone: '621 111 111' },
  ...{ country: 'LU', city: 'Wiltz', postal_code: '9500', sex: 'F', email: null, ...more },
});
const persons = [
  person(3, '19900202'),
  person(2, '19800101'),
  person(1, '0', { social_security_number: '000' }),
];
const access = { database: 'ProvisuSync1', user: 'vuzo', password: 'très secret' };

async function sqlServer(hasEncryption = true) {
  const server = new SqlServer({
    ...access,
    hasEncryption,
    select: (query) => (/VIEW_PROV_PHYSIQUE|^SELECT name/i.test(query) ? persons : null),
  });
  // The port is known only once the server listens, so the settings are built afterwards. SQL
  // Server's notation puts a comma between host and port.
  const port = await server.listen();
  onTestFinished(() => server.close());
  return { server, settings: { ...access, host: `127.0.0.1,${port}` }, port };
}

test('reads the newest persons of the SQL Server, over an encrypted connection', async () => {
  const { server, settings } = await sqlServer();
  await expect(readProvisuPersons(settings)).rejects.toThrow('sync_no_connection');
  // The attempt must end before the login, or the password would already have gone to a server
  // whose certificate nobody has accepted.
  expect(server.logins).toEqual([]);

  const read = await readProvisuPersons({ ...settings, anyCertificate: 'yes' });
  expect(read).toHaveLength(4);
  expect(read[0]).toMatchObject({
    ...{ surname: 'Müller', title: 'Madame', insurance: 'CNS', houseNumber: '12', address: 'rue Haute' },
  });
  expect(server.logins).toEqual([{ user: access.user, password: access.password, isEncrypted: true }]);
  expect(server.queries).toHaveLength(2);
});

test('the password goes out in clear only if somebody has said so', async () => {
  const { server, settings } = await sqlServer(false);
  await expect(readProvisuPersons({ ...settings, anyCertificate: 'yes' })).rejects.toThrow(
    'sync_no_connection',
  );
  // Accepting any certificate doesn't include going without encryption: no login may have arrived,
  // although this server would take one.
  expect(server.logins).toEqual([]);
  expect(await readProvisuPersons({ ...settings, unencrypted: 'yes' })).toHaveLength(4);
  await expect(readProvisuPersons({ ...settings, unencrypted: 'yes', password: 'x' })).rejects.toThrow(
    'sync_no_connection',
  );
});

test('a connection that is cut after half the rows gives none', async () => {
  const { server, settings } = await sqlServer();
  // The whole read must fail, because half a list could be taken for a complete one.
  server.failure = 'cut';
  await expect(readProvisuPersons({ ...settings, anyCertificate: 'yes' })).rejects.toThrow();
});

test('another client can query the stand-in', async () => {
  const { port } = await sqlServer(false);
  const client = promisify(execFile)(
    'tsql',
    [
      '-H',
      '127.0.0.1',
      '-p',
      String(port),
      '-U',
      access.user,
      '-P',
      access.password,
      '-D',
      access.database,
      '-o',
      'fhq',
    ],
    { env: { ...process.env, TDSVER: '7.4', LC_ALL: 'C.UTF-8' } },
  );
  client.child.stdin!.end('SELECT name FROM persons\ngo\nexit\n');
  expect((await client).stdout).toContain('Wiltz');
});

test('completes who is known, adds who is new, leaves who is in question, and stops once it is undone', async () => {
  const { db, ask } = testPractice();
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-sync-'));
  const [known, removed, fresh] = ['19800101', '19850505', '19900202'].map((day) =>
    withCheckDigits(`${day}101`),
  );
  const record = { RUE: '', TEL: '', EMAIL: '', CODE_POST: 'L-9500' };
  const records = [
    { ...record, MATRICULE: known!, NOM: 'Muller', PRENOM: 'Anna', TEL: '621111111' },
    { ...record, MATRICULE: removed!, NOM: 'Thill', PRENOM: 'Jos' },
    { ...record, MATRICULE: fresh!, NOM: 'Weber', PRENOM: 'Tom' },
    // Zeros are nobody's number: two strangers must not become one person.
    { ...record, MATRICULE: '0000000000000', NOM: 'Ries', PRENOM: 'Pol' },
    { ...record, MATRICULE: '0000000000000', NOM: 'Klein', PRENOM: 'Eva' },
  ];
  const fields = Object.keys(records[0]!).map((name) => ({ name, type: 'C' as const, size: 40 }));
  await (await DBFFile.create(join(folder, 'Clients.dbf'), fields)).appendRecords(records);
  const email = 'anna@pt.lu';
  insertImportedPatient(db, { matricule: known!, surname: 'Muller', name: 'Anna', email });
  const gone = insertImportedPatient(db, { matricule: removed!, surname: 'Thill', name: 'Jos' })!;
  await ask('delete-patient', { id: gone });

  await ask('save-external-system', { name: 'gestomed', settings: { folder } });
  // Weber is created and Muller gets the phone number; Ries and Klein stay open because of their
  // zeros. Thill counts nowhere, since his card was deleted here.
  expect(await ask('synchronise-patients')).toMatchObject({ created: 1, updated: 1, open: 2 });
  const patients = () => db.all`SELECT surname, phone, email FROM patients ORDER BY id`;
  expect(patients()).toMatchObject([{ surname: 'Muller', phone: '621111111', email }, { surname: 'Weber' }]);
  expect(await ask('synchronise-patients')).toMatchObject({ created: 0, updated: 0 });
  const runs = await ask('list-import-runs');
  expect(runs).toHaveLength(1);

  await ask('review-waiting-persons');
  expect((await ask('review-person-list'))!.rows!.map(({ status }) => status)).toEqual([
    'unmatched',
    'unmatched',
  ]);

  // Undoing removes Weber and the phone number, but not the email, which the card had before the
  // run. It also pauses the synchronisation, or the next hourly one would bring both back.
  await ask('undo-import', { id: runs[0]!.id });
  expect(patients()).toEqual([{ surname: 'Muller', phone: null, email }]);
  expect(await ask('get-patient-sync')).toMatchObject({ isPaused: true });
});
