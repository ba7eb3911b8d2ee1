/*
 * Checks what a restored database regains from the one it replaced and from colleagues: allergies,
 * chronic lists and the link to a patient's app account. A shared setup makes a backup, changes
 * the records of two doctors afterwards, and returns functions that stage the restore and imitate
 * a restart. Staging has to come first, because the staged database takes its place only during
 * the restart, which then returns the notice that the doctor would see. Further restarts show
 * whether a comparison is repeated or left alone.
 */
import { renameSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { getDbPath, setDoctorName, setIsClient } from '../../core/data/installation.ts';
import { insert, sql } from '../../core/database.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { closeAllDatabases, databaseOf } from '../../db/doctor-databases.ts';
import { releaseBackendPatientId, setPatientBackendId } from '../../patients/patients.ts';
import { makeCheckedCopy, stageCheckedCopy } from '../checked-copy.ts';
import { compareReplacedDatabases } from './later-texts.ts';
import { applyStagedRestores, compareAgain } from './stage.ts';

const [jean, lea, paul] = ['1893120105732', '1985071412341', '1990010112345'];

const addCard = ({ doctor }: TestDoctor, matricule: string, name: string) =>
  insert(databaseOf(doctor), 'patients', {
    ...{ uuid: sql`make_uuid()`, matricule, title: '', name, surname: 'Muller', address: '' },
  });

/**
 * Saves by matricule and not by card id, so either doctor can write about the same patient.
 */
const write = ({ ask }: TestDoctor, matricule: string, text: string) =>
  ask('save-fixed-data-by-matricule', { matricule, data: [{ fixed_data_type_id: 3, text }] });

/** The allergies as a doctor reads them, with what they replaced. */
async function read({ ask, doctor }: TestDoctor, matricule: string) {
  // Each database has its own ids, so the card is looked up by matricule. The database is fetched
  // anew because a restart closes the one that was open before.
  const patientId = databaseOf(doctor).value<number>`SELECT id FROM patients WHERE matricule = ${matricule}`!;
  return [
    ...(await ask('get-fixed-data-by-patient-id', { patientId })),
    ...(await ask('get-fixed-data-history', { patientId })),
  ].map(({ text }) => text);
}

/** A doctor with yesterday's backup, into whose records a colleague has written today. */
async function practice() {
  const { folder, ...first } = testPractice();
  const second = addDoctor();
  const keyring = () => Promise.reject(new Error('none'));
  setDesktop({ secure: await openSecureStorage({ keyFile: join(folder, 'key'), keyring }) } as Desktop);
  vi.stubEnv('IS_TEST', '1').stubEnv('E2E_REMOVABLE_DRIVES', '[]');
  setIsClient(false);
  setDoctorName('Dr Weber', first.doctor);
  for (const doctor of [first, second]) {
    addCard(doctor, jean!, 'Jean');
    addCard(doctor, paul!, 'Paul');
  }
  // The backup will hold account 501 for Jean. The database that it later replaces holds 502, so
  // the two disagree on purpose.
  const jeansCard = first.db.value<number>`SELECT id FROM patients WHERE name = 'Jean'`!;
  // A stranger's account.
  setPatientBackendId(first, jeansCard, 501);
  await write(first, jean!, 'Latex');
  await write(first, paul!, 'Pollen');
  await first.ask('set-backup-switch', { name: 'isLocalBackupsEnabled', value: true });
  await first.ask('back-up-now');
  // A second way back, beside the backup made just before: this copy is staged directly, as when
  // an import is undone.
  const copy = await makeCheckedCopy(first.doctor, 'import');

  releaseBackendPatientId(first, 501);
  setPatientBackendId(first, jeansCard, 502);
  await write(second, jean!, 'Latex, iode');
  // Lea gets her cards after the backup, so the restored database doesn't know her from it.
  for (const doctor of [first, second]) addCard(doctor, lea!, 'Lea');
  await write(first, lea!, 'Arachides');
  const id = first.db.value<number>`SELECT id FROM patients WHERE name = 'Paul'`!;
  // Paul's card goes before the colleague writes about him, so the backup brings back a card whose
  // newer text was written while it was deleted.
  await first.ask('delete-patient', { id });
  await write(second, paul!, 'Pollen, chats');

  // Backups are listed newest first, so the first item is the last one made. That matters where a
  // test backs up again after the setup.
  const restore = async () => {
    const seed = await first.ask('show-recovery-phrase');
    const { items } = await first.ask('list-backups-by-seed', { seed });
    const { id, root } = items[0]!;
    const order = { seed, id, root, doctorCode: first.doctor as string, doctorName: 'Dr Weber' };
    await first.ask('restore-backup-by-seed', order);
  };
  // The databases must be closed before their files are exchanged. The optional step runs between
  // the exchange and the comparison, where a test can take a file away or damage it.
  const restart = async (meanwhile = () => {}) => {
    closeAllDatabases();
    applyStagedRestores();
    meanwhile();
    await compareReplacedDatabases();
    return (await first.ask('get-backup-overview')).laterTexts;
  };
  return { first, second, copy, restore, restart };
}

test('after a restore, everybody reads the allergies that were added since, with their history', async () => {
  const { first, second, copy, restore, restart } = await practice();
  await restore();
  // Paul isn't named, although both doctors read his newer text below.
  expect(await restart()).toEqual({ patients: ['Muller Jean', 'Muller Lea'], isIncomplete: false });
  for (const doctor of [first, second]) {
    expect(await read(doctor, jean!)).toEqual(['Latex, iode', 'Latex']);
    expect(await read(doctor, paul!)).toEqual(['Pollen, chats', 'Pollen']);
  }
  // Lea is read at the colleague's, where her card was not touched by the restore.
  expect(await read(second, lea!)).toEqual(['Arachides']);
  // The stranger, whose link was removed since, gets no prescription.
  const jeansAccount = () =>
    databaseOf(first.doctor).value`SELECT backend_patient_id FROM patients WHERE name = 'Jean'`;
  // The backup said 501; the link was released and replaced by the later one.
  expect(jeansAccount()).toBe(502);
  await write(second, jean!, 'Rien');
  await first.ask('close-later-texts');
  // The comparison is done and its notice closed, so this start neither tells anything nor puts an
  // older text above the new one.
  expect(await restart()).toBeNull();
  expect(await read(first, jean!)).toEqual(['Rien', 'Latex, iode', 'Latex']);

  // Whoever undoes an import wants its texts gone.
  await stageCheckedCopy(copy);
  expect(await restart()).toBeNull();
  expect(await read(first, jean!)).toEqual(['Latex']);
  // Texts are given up here but links are not: the copy holds 501, and the card still ends up with
  // 502.
  expect(jeansAccount()).toBe(502);
});

test('what a colleague can’t be asked about at the first start is compared at the next one', async () => {
  const { first, second, restore, restart } = await practice();
  await restore();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const file = join(getDbPath(second.doctor), 'db.db');
  const unplug = () => renameSync(file, `${file}.away`);
  // The colleague's file disappears after the exchange, so fewer colleagues can be opened than are
  // held here. That alone makes the outcome incomplete, and the comparison stays due.
  expect(await restart(unplug)).toEqual({ patients: [], isIncomplete: true });
  // The repeated comparison finds the notice still open and therefore keeps telling that texts may
  // be missing.
  expect(await restart()).toEqual({ patients: [], isIncomplete: true });
  await first.ask('close-later-texts');
  // Once the notice is closed, a colleague who is still away is no longer reported, though the
  // comparison remains due.
  expect(await restart()).toBeNull();
  renameSync(`${file}.away`, file);
  // With the file back, the comparison that was still due finds the same patients as an
  // undisturbed first start.
  expect(await restart()).toEqual({ patients: ['Muller Jean', 'Muller Lea'], isIncomplete: false });
  expect(await read(first, jean!)).toEqual(['Latex, iode', 'Latex']);
});

test('a replaced database that can’t be read is told', async () => {
  const { first, restore, restart } = await practice();
  await restore();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The replaced database lies in restore.kept only after the exchange, so the damage has to
  // happen in the step between.
  const damage = () => truncateSync(join(getDbPath(first.doctor), 'restore.kept', 'db.db'), 5000);
  // The failure is caught and turned into a notice, so the doctor keeps working with what the
  // backup held.
  expect(await restart(damage)).toEqual({ patients: [], isIncomplete: true });
  expect(await read(first, jean!)).toEqual(['Latex']);
});

test('a medicine that a colleague has added to a chronic list since the backup is kept', async () => {
  const { first, second, restore, restart } = await practice();
  const idOf = (name: string) =>
    databaseOf(first.doctor).value<number>`SELECT id FROM patients WHERE name = ${name}`!;
  const patientId = idOf('Jean');
  const lists = async () =>
    (await first.ask('get-chronic-treatment-lists', { patientId })).map(({ name, lines }) => [
      name,
      ...chronicLineTexts(lines),
    ]);
  const create = (name: string, line1: string) =>
    first.ask('create-chronic-treatment-list', { patientId, name, blocks: [{ line1 }] });
  // The backup gets two lists and the history of a third: Coeur will be changed afterwards,
  // Douleur deleted, and Toux begun again after its deletion.
  const id = await create('Coeur', 'Ramipril');
  const stopped = await create('Douleur', 'Tramadol');
  const begunAgain = await create('Toux', 'Codéine');
  await first.ask('delete-chronic-treatment-list', { id: begunAgain });
  await first.ask('back-up-now');

  const there = { doctorCode: first.doctor, matricule: jean! };
  const blocks = [{ line1: 'Ramipril' }, { line1: 'Amlodipine', line2: 'le soir' }];
  await second.ask('update-chronic-treatment-list-for-doctor', { ...there, id, blocks });
  await second.ask('delete-chronic-treatment-list-for-doctor', { ...there, id: stopped });
  // This time marks the history rows of the replaced database, including the row for Toux that the
  // backup holds with its real time. The last check tells by it where each row came from.
  const changedAt = '2099-01-01 10:00:00';
  databaseOf(first.doctor).run`UPDATE chronic_treatment_list_history SET changed_at = ${changedAt}`;
  await create('Thyroïde', 'Lévothyroxine');
  await create('Toux', 'Codéine');
  for (const doctor of [first, second]) addCard(doctor, '1979030312345', 'Tom');
  await first.ask('create-chronic-treatment-list', { patientId: idOf('Tom'), texts: ['Insuline'] });
  const since = await lists();
  await restore();
  // Lea isn't named this time, because the newest backup was made after her text. Tom is, although
  // his card is younger than the backup.
  expect(await restart()).toEqual({ patients: ['Muller Jean', 'Muller Tom'], isIncomplete: false });
  expect(since).toEqual([
    ['Coeur', 'Ramipril', 'Amlodipine le soir'],
    ['Thyroïde', 'Lévothyroxine'],
    ['Toux', 'Codéine'],
  ]);
  expect(await lists()).toEqual(since);
  // A colleague's database that is away has the comparison repeated.
  compareAgain(first.doctor);
  await first.ask('close-later-texts');
  await restart();
  // A repeated comparison must not add a list twice or bring back Douleur.
  expect(await lists()).toEqual(since);
  const history = await first.ask('get-chronic-treatment-list-history', { patientId });
  expect(history.map(({ before }) => chronicLineTexts(before.lines))).toEqual([
    ['Tramadol'],
    ['Ramipril'],
    ['Codéine'],
  ]);
  // The rows for Douleur and Coeur came from the replaced database with their time. The one for
  // Toux was in the backup already and keeps its own.
  expect(history.map(({ changed_at }) => changed_at === changedAt)).toEqual([true, true, false]);
});
