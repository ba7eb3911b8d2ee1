/*
 * Runs the import operations end to end: one practice exports a package, its databases are closed,
 * and another practice opens, previews and applies it. A stub in place of the desktop's dialogs
 * holds the chosen path, so that export and import meet on the same file. Client mode is switched
 * off before the operations run, as they refuse to work in it. The tests then look at the
 * databases, at the refusal codes and at the exchange-import folder, which has to end up empty.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { exchangeCategories } from '#shared/exchange.ts';
import { leaveWindow } from '../../app/app.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { applyStagedRestores } from '../../backup/restore/stage.ts';
import { setIsClient, userDataFile } from '../../core/data/installation.ts';
import { insert } from '../../core/database.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { cancelWork } from '../../core/processes/work.ts';
import { closeAllDatabases, databaseOf } from '../../db/doctor-databases.ts';
import { copyBeforeImport } from './way-back.ts';

const password = 'un long mot de passe';
const options = { neverOverwrite: false };

/**
 * Gives a path in a new folder that goes when the test ends. The file itself doesn't exist until
 * an export writes it.
 */
function chosenFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-exchange-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, 'a.vnx');
}
/**
 * The path stays chosen for later dialogs, for saving as well as opening, until the next call.
 * With null the open dialog returns an empty list, as when the user closes it.
 */
const choose = (path: string | null) =>
  setDesktop({
    dialogs: { open: async () => (path ? [path] : []), save: async () => path },
  } as unknown as Desktop);

/**
 * Each call inserts the same person, with the same uuid and matricule, so that separate databases
 * hold one patient whom an import can recognise.
 */
const addPatient = ({ db }: TestDoctor) =>
  insert(db, 'patients', {
    ...{ uuid: Buffer.alloc(16, 5), matricule: 1985061512345, title: '', name: 'Anna', surname: 'Weber' },
    ...{ address: '', birth_date: '1985-06-15' },
  });
const setAllergies = ({ db }: TestDoctor, patient_id: number, text: string) =>
  insert(db, 'fixed_data', { patient_id, fixed_data_type_id: 3, text });

/** A package of a practice where Anna Weber is allergic to penicillin. */
async function receivedPackage(): Promise<string> {
  const path = chosenFile();
  choose(path);
  const there = testPractice();
  setIsClient(false);
  setAllergies(there, addPatient(there), 'Pénicilline');
  await there.ask('export-package', {
    options: { period: { mode: 'all' }, categories: [...exchangeCategories], includeFiles: true },
    password,
  });
  // The sender's databases are closed before the caller sets up the receiving practice. The path
  // stays in the dialog stub, so the next open-import gets this package.
  closeAllDatabases();
  return path;
}

test('fixed data that a colleague keeps change there, as the user decides', async () => {
  await receivedPackage();
  const own = testPractice('20000002');
  setIsClient(false);
  const colleague = addDoctor('30000003');
  addPatient(own);
  const theirs = addPatient(colleague);
  setAllergies(colleague, theirs, 'Aucune');
  const textThere = () => colleague.db.value`SELECT text FROM fixed_data WHERE patient_id = ${theirs}`;

  const preview = await own.ask('open-import', { password, options });
  if ('cancelled' in preview) throw new Error('cancelled');
  // Both doctors here have the patient, but only the colleague has an allergy text, so the
  // package's text conflicts with the colleague's and not with the importing doctor's data.
  expect(preview.fixedDataConflicts).toMatchObject([
    { patientName: 'Weber Anna', colleagueText: 'Aucune', packageText: 'Pénicilline' },
  ]);
  const { rid } = preview.fixedDataConflicts[0]!;
  const { sessionId } = preview;
  // A choice is filed under the rid of its conflict, and repeats the colleague's text as the
  // preview showed it. With "both", that text comes first and the package's follows on a new line.
  const choices = { [rid]: { choice: 'both' as const, colleagueText: 'Aucune' } };
  const outcome = await own.ask('apply-import', {
    sessionId,
    options: { ...options, fixedDataChoices: choices },
  });
  expect(outcome).toMatchObject({
    colleaguesFailed: [],
    colleagueBackups: [{ doctorCode: colleague.doctor }],
  });
  expect(textThere()).toBe('Aucune\nPénicilline');
  // The text that was replaced goes to the colleague's history, and the importing doctor gets no
  // row of their own.
  expect(colleague.db.value`SELECT text FROM fixed_data_history`).toBe('Aucune');
  expect(own.db.value`SELECT count(*) FROM fixed_data`).toBe(0);
  expect(existsSync(outcome.backupPath)).toBe(true);
  expect(readdirSync(userDataFile('exchange-import'))).toEqual([]);
  // A successful import closes its session, so the same id can't be applied twice.
  await expect(own.ask('apply-import', { sessionId, options })).rejects.toMatchObject({
    code: 'sessionExpired',
  });

  // The decision counts for the next time.
  const again = await own.ask('open-import', { password, options });
  expect(again).toMatchObject({ fixedDataConflicts: [], totals: { inserted: 0, updated: 0 } });
});

test('the doctor goes back to the data from before an import', async () => {
  await receivedPackage();
  const own = testPractice('20000002');
  setIsClient(false);
  const opened = await own.ask('open-import', { password, options });
  if ('cancelled' in opened) throw new Error('cancelled');
  await own.ask('apply-import', { sessionId: opened.sessionId, options });
  // As many attempts that fail as copies are kept.
  for (let attempt = 0; attempt < 3; attempt++) await copyBeforeImport(own.doctor, 'exchange');
  // The copies made by the loop belong to no import, so the first one listed must still be that of
  // a.vnx, with its copy kept.
  const [earlier] = await own.ask('list-earlier-imports', {});
  expect(earlier).toMatchObject({ fileName: 'a.vnx' });
  await own.ask('go-back-before-import', { id: earlier!.id });
  // Going back only stages the restore. It takes effect once the databases are closed and staged
  // restores are applied, as at a restart. This practice had no patients before the import, hence
  // 0.
  closeAllDatabases();
  applyStagedRestores();
  expect(databaseOf(own.doctor).value`SELECT count(*) FROM patients`).toBe(0);
});

test('what was unpacked goes with the window that opened it', async () => {
  await receivedPackage();
  const own = testPractice('20000002');
  setIsClient(false);
  const preview = await own.ask('open-import', { password, options });
  if ('cancelled' in preview) throw new Error('cancelled');
  // Not awaited, so that the window leaves while the preview is still under way.
  const again = own.ask('preview-import', { sessionId: preview.sessionId, options });
  leaveWindow('test');
  // Which refusal comes depends on how far the preview got, so any code will do. The folder may be
  // emptied a little later, which is why it is polled.
  await expect(again).rejects.toMatchObject({ code: expect.any(String) });
  await expect.poll(() => readdirSync(userDataFile('exchange-import'))).toEqual([]);
});

test('an import that is cancelled during its preview leaves no copy of the database behind', async () => {
  await receivedPackage();
  const own = testPractice('20000002');
  setIsClient(false);
  // The catch is attached at once, so that the rejection becomes a plain code and is never left
  // unhandled while the loop below waits.
  const opened = own.ask('open-import', { password, options }).catch(({ code }) => code);
  const folder = userDataFile('exchange-import');
  const isPreviewing = () =>
    existsSync(folder) && readdirSync(folder).some((name) => name.endsWith('-preview'));
  // Waits for the preview's folder to appear. Cancelling earlier would hit the extraction, and the
  // copy of the database would go untested.
  while (!isPreviewing()) await wait(1);
  cancelWork('data-exchange', own.doctor);
  expect(await opened).toBe('cancelled');
  // No polling here: the preview's folder and the session's are both removed before the operation
  // answers.
  expect(readdirSync(folder)).toEqual([]);
});

test('a file that can’t be opened says why, and leaves nothing behind', async () => {
  const path = await receivedPackage();
  const own = testPractice('20000002');
  setIsClient(false);
  // Resolves to the code of a refusal, or to the answer itself, so a package that opens by mistake
  // fails the comparison instead of passing unnoticed.
  const refusalOf = (secret = password) =>
    own.ask('open-import', { password: secret, options }).then(
      (answer) => answer,
      ({ code }) => code,
    );
  expect(await refusalOf('court')).toBe('passwordTooShort');
  expect(await refusalOf('un autre mot de passe')).toBe('wrongPackagePassword');
  const whole = readFileSync(path);
  // Flips a single bit near the start, in the middle and in the last byte, each time in a fresh
  // copy of the whole file. Damage can't be told from a wrong password, so both give the same
  // code.
  for (const place of [40, whole.length >> 1, whole.length - 1]) {
    const damaged = Buffer.from(whole);
    damaged[place]! ^= 1;
    writeFileSync(path, damaged);
    expect(await refusalOf()).toBe('wrongPackagePassword');
  }
  writeFileSync(path, whole.subarray(0, whole.length - 100));
  expect(await refusalOf()).toBe('wrongPackagePassword');
  writeFileSync(path, 'Bonjour, voici mes dossiers, à bientôt. Bonjour, voici mes dossiers.');
  expect(await refusalOf()).toBe('notAPackage');
  rmSync(path);
  expect(await refusalOf()).toBe('exchange_drive_gone');
  choose(null);
  // Closing the dialog is an ordinary answer and not a refusal, so the whole object is compared.
  expect(await refusalOf()).toEqual({ cancelled: true });
  expect(readdirSync(userDataFile('exchange-import'))).toEqual([]);
  expect(own.db.value`SELECT count(*) FROM patients`).toBe(0);
});

test('a prescription that was corrected elsewhere is corrected in the patient’s app too', async () => {
  // One file serves both directions: the second export goes to the path of the first.
  choose(chosenFile());
  const home = testPractice();
  setIsClient(false);
  const second = addDoctor('20000002');
  const send = ({ ask }: TestDoctor) =>
    ask('export-package', {
      options: { period: { mode: 'all' }, categories: [...exchangeCategories], includeFiles: false },
      password,
    });
  const take = async ({ ask }: TestDoctor) => {
    const opened = await ask('open-import', { password, options });
    if (!('cancelled' in opened)) await ask('apply-import', { sessionId: opened.sessionId, options });
  };
  const id = insert(home.db, 'texts', { patient_id: addPatient(home), text: 'Un comprimé' });
  // Records that the patient's app holds a copy of this text. Only with such a row does the
  // corrected text have something to update there.
  insert(home.db, 'patient_app_copies', {
    ...{ kind: 'texts', local_id: id, account: 501, version: 'old', request_key: 'a', copy_id: 7 },
  });
  await send(home);
  await take(second);
  second.db.run`UPDATE texts SET text = 'Un demi-comprimé'`;
  await send(second);
  await take(home);
  expect(home.db.value`SELECT text FROM texts`).toBe('Un demi-comprimé');
  // Exactly one entry: the import that brought the correction queued a new copy for the app.
  expect(home.db.all`SELECT kind FROM outbox`).toEqual([{ kind: 'patient-app-copy' }]);
});
