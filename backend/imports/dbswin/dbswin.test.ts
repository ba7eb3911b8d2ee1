/*
 * Tests the import of DBSWIN's image folders from the first scan to the undoing. Each test writes
 * its own folder of small images, scans it, runs the import and compares the counts with the
 * stored files. The order of the steps matters, since every run depends on what earlier ones
 * stored, and later steps delete or undo it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { dbswinImage } from '../../imaging/testing.ts';
import { insertImportedPatient } from '../../patients/patients.ts';

test('images go to the person whom they name or the user has chosen, the others wait, and all of it is undone', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { ask, db, folder } = testPractice();
  const images = join(folder, 'pr1', 'XrayImg');
  mkdirSync(images, { recursive: true });
  // One image is a pair of files with the same stem, the picture and its notes.
  const put = (name: string, notes: Record<string, string>) => {
    for (const [ending, bytes] of Object.entries(dbswinImage(notes)))
      writeFileSync(join(images, `${name}${ending}`), bytes);
  };
  // Without an id from DBSWIN, X1 and X2 belong together by name and birth date.
  const jean = { PatNName: 'Muller', PatVName: 'Jean', PatBDateString: '14.07.1985' };
  put('X1', jean);
  put('X2', jean);
  // These notes have an id but no birth date, so the name alone can't settle who it is, and the
  // user has to choose.
  put('X3', { PatNName: 'Weber', PatVName: 'Léa', PatPNR: 'guid-1' });
  put('X4', { PatNName: 'Thill', PatVName: 'Jos', PatPNR: 'guid-2' });
  put('X5', { PatNName: 'Kox', PatVName: 'Pol', PatPNR: 'guid-3' });
  put('X7', { PatNName: 'Faber', PatVName: 'Eva', PatPNR: 'guid-4' });
  writeFileSync(join(images, 'X6.XTF'), 'no image');
  // The counter completes the matricule. Two patients born on the same day need different ones.
  const addPatient = (surname: string, name: string, birthDate: string, counter = '12345') =>
    insertImportedPatient(db, {
      surname,
      name,
      birthDate,
      matricule: `${birthDate.replaceAll('-', '')}${counter}`,
    });
  const known = addPatient('Muller', 'Jean', '1985-07-14');
  const lea = addPatient('Weber', 'Lea Marie', '1990-01-02')!;

  const path = join(folder, 'pr1');
  const scanned = await ask('scan-dbswin-folder', { folder: path });
  // The six readable images belong to five persons, as X1 and X2 share one. X6 is listed apart and
  // not part of the total.
  expect(scanned).toMatchObject({
    ...{ total: 6, pending: 6, first: '2026-12-24', unreadable: [{ file: 'X6.XTF' }] },
    owners: [
      { images: 2, patientId: known },
      { key: 'guid-1', patientId: null, candidates: [{ id: lea, name: 'Weber Lea Marie' }] },
      { key: 'guid-2', candidates: [] },
      { key: 'guid-3' },
      { key: 'guid-4' },
    ],
  });
  // A typed day finds the patient by birth date, without any name.
  expect(await ask('search-dbswin-patients', { q: '2.1.1990' })).toMatchObject([{ id: lea }]);

  // Before the import, somebody merges Léa's card with another one, and deletes Eva's.
  const double = addPatient('Weber', 'Lea', '1990-01-02', '12346')!;
  expect(await ask('merge-patients', { id: double, otherId: lea })).toEqual({ patientId: double });
  // The first decision still names the card that was merged away, and its image must reach the
  // remaining one. No patient has the id 4242. 'guid-2' gets no decision, so X4 is stored without
  // a patient.
  const decisions = { 'guid-1': lea, 'guid-3': 'skip' as const, 'guid-4': 4242 };
  const run = () => ask('import-dbswin-folder', { folder: path, decisions });
  const report = await run();
  // Matched are X1, X2 and X3, unmatched is X4, and X5 is skipped by decision.
  expect(report).toMatchObject({
    matched: 3,
    unmatched: 1,
    skipped: 1,
    failed: [{ file: 'X6.XTF' }, { file: 'X7.XTF' }],
  });
  expect((await ask('get-import-report', { id: report.id })).doctors[0]!.notes).toMatchObject([
    { because: 'unreadable', what: expect.stringContaining('X6.XTF — ') },
    { because: 'patient_missing', what: 'X7.XTF', name: 'Faber Eva' },
  ]);
  const owners = () =>
    db.all<{ patient: number | null }>`SELECT patient_id AS patient FROM files ORDER BY id`;
  // Four files are stored: two for the certain match, one for the merged patient, one without a
  // patient.
  expect(owners().map(({ patient }) => patient)).toEqual([known, known, double, null]);
  // An old image without a patient is nobody's work, and still to be found.
  await expect.poll(() => db.all`SELECT done_at IS NULL AS isOpen FROM tasks`).toEqual([{ isOpen: 0 }]);
  expect(await ask('find-notifications', { view: 'unfiled' })).toHaveLength(1);
  // The four stored images and the one skipped by decision make five. X7 isn't among them, because
  // its patient is still missing.
  expect(await run()).toMatchObject({ matched: 0, unmatched: 0, skipped: 5 });
  expect(await ask('list-import-runs')).toMatchObject([{ state: 'done' }, { state: 'done', canUndo: true }]);

  // Undoing removes the file without a patient as well, and makes all six images pending again.
  await ask('undo-import', { id: report.id });
  expect(owners()).toEqual([]);
  expect(await ask('scan-dbswin-folder', { folder: path })).toMatchObject({ pending: 6 });
  await expect(ask('scan-dbswin-folder', { folder: join(folder, 'gone') })).rejects.toMatchObject({
    code: 'import_unreadable',
  });
});

test('two images of one number both come, also after a run that was cut off, and a copy doesn’t', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { ask, db, folder } = testPractice();
  const path = join(folder, 'pr1');
  // Each place gets the same file name X1, so only the folder and the notes tell the images apart.
  const put = (place: string, PatNName: string) => {
    mkdirSync(join(path, place), { recursive: true });
    for (const [ending, bytes] of Object.entries(dbswinImage({ PatNName, PatVName: 'Léa' })))
      writeFileSync(join(path, place, `X1${ending}`), bytes);
  };
  // No decisions are given and no patient exists, so whatever is stored counts as unmatched.
  const run = (from = path, skipsKnown = true) =>
    ask('import-dbswin-folder', { folder: from, skipsKnown, decisions: {} });
  const stored = () => db.value<number>`SELECT count(*) FROM files`;
  put('XrayImg', 'Weber');
  put('VidImg', 'Thill');
  // Has the same file name and notes as the image in XrayImg.
  put('copie', 'Weber');

  // Each folder alone, as if the run had ended between them.
  expect(await run(join(path, 'XrayImg'))).toMatchObject({ unmatched: 1, skipped: 0 });
  expect(await ask('scan-dbswin-folder', { folder: join(path, 'VidImg') })).toMatchObject({ pending: 1 });
  // The copy isn't counted in the total, and the image from XrayImg is here already, which leaves
  // one pending.
  expect(await ask('scan-dbswin-folder', { folder: path })).toMatchObject({ total: 2, pending: 1 });
  // Only the image from VidImg is new. The one stored before and its copy are skipped, and the
  // copy is reported by its path.
  expect(await run()).toMatchObject({ unmatched: 1, skipped: 2, here: [join('copie', 'X1.XTF')] });
  expect(stored()).toBe(2);
  expect(await ask('scan-dbswin-folder', { folder: path })).toMatchObject({ total: 2, pending: 0 });
  // Who deletes one doesn't want it back, but may ask for all of them again.
  await ask('delete-file', { fileId: 1 });
  expect(await run()).toMatchObject({ unmatched: 0, skipped: 3 });
  // Known images now come again, the deleted one and the one still here, but the copy remains a
  // copy within the same run.
  expect(await run(path, false)).toMatchObject({ unmatched: 2, skipped: 1 });
  // One file was left after the deletion, and two have come anew.
  expect(stored()).toBe(3);
});
