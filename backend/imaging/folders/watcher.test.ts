/*
 * Runs the watcher, its process and the inbox against real folders and a test database. The helper
 * watching sets up one folder and starts both features; a test then writes image files, lets them
 * settle, runs a round and polls the database, because documents may be stored only after the
 * round has ended. Calling watcherRounds.open() between rounds stands for a new start. The last
 * test needs no watcher and checks how older folder settings are taken over.
 */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runCall } from '../../app/dispatch.ts';
import { testPractice } from '../../app/testing.ts';
import { setIsClient } from '../../core/data/installation.ts';
import { writeJson } from '../../core/files/files.ts';
import { labs } from '../../labs/feature.ts';
import { jean } from '../../patients/testing.ts';
import { imaging } from '../feature.ts';
import { dbswinImage, tiff } from '../testing.ts';
import { moveImagingFoldersToThisComputer } from './older-settings.ts';
import { getImagingFolders, setImagingFolders } from './settings.ts';
import { watcherRounds } from './watcher.ts';

/**
 * Starts labs before imaging and stops them in the opposite order when the test ends. The patient
 * made from jean is the first one, so images that match him are expected with patient 1.
 */
async function watching(type: 'dbswin' | 'sidexis') {
  const practice = testPractice();
  const { db, folder, doctor } = practice;
  await practice.ask('create-patient', jean);
  const path = join(folder, 'images');
  mkdirSync(join(path, 'XrayImg'), { recursive: true });
  // The start day is what keeps out the files that the tests date back to 2025-01-01.
  setImagingFolders({ rows: [{ doctor, type, path, startFrom: '2026-01-01', active: true }] });
  await labs.start({ runCall });
  await imaging.start({ runCall });
  onTestFinished(async () => {
    await imaging.stop();
    await labs.stop();
  });
  const round = async () => {
    // A finished round is recognised by a new object in last, so the old one must be taken before
    // startSoon.
    const before = watcherRounds.last;
    watcherRounds.startSoon();
    await vi.waitUntil(() => watcherRounds.last !== before, { timeout: 60_000 });
    return watcherRounds.last!.problems;
  };
  const stored = () =>
    db.all`SELECT name, source, patient_id AS patient, created_at AS at FROM files ORDER BY id`;
  return { ...practice, path, round, stored };
}

/** The watcher leaves a file alone for some seconds. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 5100));

// X1 is a good image, X0 is older than the start day, and X2 has both files but no readable image.
// Only X1 becomes a document, and only X2 becomes a failed group.
test('a new DBSWIN image is filed once, and a deleted one stays deleted', async () => {
  const { path, round, stored, ask, db, doctor } = await watching('dbswin');
  const put = (name: string, files: Record<string, Uint8Array | string>) => {
    for (const [ending, content] of Object.entries(files))
      writeFileSync(join(path, 'XrayImg', name + ending), content);
  };
  put('X1', dbswinImage({ PatNName: 'Müller', PatVName: 'Jean', PatBDateString: '14.07.1985' }));
  put('X0', dbswinImage({ PatNName: 'Muller' }));
  for (const ending of ['.XTF', '.im0'])
    utimesSync(join(path, 'XrayImg', `X0${ending}`), new Date('2025-01-01'), new Date('2025-01-01'));
  put('X2', { '.XTF': 'no image', '.im0': '[ImageUserData]' });
  // The files were written a moment ago, so this round leaves them alone and reports no problem.
  expect(await round()).toEqual([]);
  expect(stored()).toEqual([]);
  await settle();
  await round();
  // The round only hands the image over; its document is stored from the inbox's queue.
  await expect.poll(stored).toHaveLength(1);
  expect(stored()).toEqual([
    { name: 'Radiographie — 2026-12-24.dcm', source: 'dbswin', patient: 1, at: '2026-12-24 09:08:07' },
  ]);
  await expect.poll(() => ask('get-failed-images')).toHaveLength(1);
  const [failed] = await ask('get-failed-images');
  expect(failed!.problems).toEqual([{ name: 'X2.XTF', reason: 'format non reconnu' }]);

  await ask('delete-file', { fileId: 1 });
  // Deleting the failed group remembers its key, which is why X2 doesn't come back in the next
  // round although its files still lie there.
  await ask('delete-failed-images', { source: 'dbswin', name: failed!.name });
  // A new start asks the database again.
  watcherRounds.open();
  await round();
  expect(await ask('get-failed-images')).toEqual([]);
  expect(stored()).toEqual([]);

  // What an earlier version stored is known by its path.
  db.run`INSERT INTO files (name, source, source_path) VALUES ('alt.dcm', 'old word', ${'D:\\XrayImg\\X3.XTF'})`;
  put('X3', dbswinImage({}));
  await settle();
  watcherRounds.open();
  await round();
  // The one document left is alt.dcm: X1 was deleted above, and X3 counts as known although the
  // stored path begins with another drive and folder.
  expect(db.value`SELECT count(*) FROM files`).toBe(1);
  expect(doctor).toBeTruthy();
});

// The same number in XrayImg and VidImg means two images, while the same image in another folder
// means one. Weber comes first, then Thill and Faber, which makes three; the copy of Weber and the
// old picture of Kox add nothing.
test('an X-ray and a camera picture of one number are both filed, and a copied folder isn’t', async () => {
  const { path, round, stored, ask } = await watching('dbswin');
  const put = (place: string, PatNName: string, isOld = false) => {
    mkdirSync(dirname(join(path, place)), { recursive: true });
    for (const [ending, content] of Object.entries(dbswinImage({ PatNName, PatVName: 'Léa' }))) {
      writeFileSync(join(path, place + ending), content);
      if (isOld) utimesSync(join(path, place + ending), new Date('2025-01-01'), new Date('2025-01-01'));
    }
  };
  put('XrayImg/X1', 'Weber');
  // An image that is too old doesn't hold back the new one.
  put('VidImg/X2', 'Kox', true);
  await settle();
  await round();
  await expect.poll(stored).toHaveLength(1);
  // The database is asked again: it knows which of the two it has.
  watcherRounds.open();
  put('VidImg/X1', 'Thill');
  put('XrayImg/X2', 'Faber');
  put('copie/X1', 'Weber');
  await settle();
  await round();
  await expect.poll(stored).toHaveLength(3);
  // File 1 is Weber, the only document of the first round. Its two places, XrayImg and copie, must
  // both stay quiet afterwards, so two documents remain.
  await ask('delete-file', { fileId: 1 });
  watcherRounds.open();
  await round();
  await round();
  expect(stored()).toHaveLength(2);
  expect(await ask('get-failed-images')).toEqual([]);
});

test('a Sidexis panorama of an unknown person waits among the incoming documents', async () => {
  const { path, round, stored, ask } = await watching('sidexis');
  // The image lies two folders deep, so this also shows that subfolders are searched.
  mkdirSync(join(path, 'a', 'b'), { recursive: true });
  const about = { documentName: 'Nobody@Here@1962:11:07', dateTime: '2026:12:24 10:00:00' };
  writeFileSync(join(path, 'a', 'b', 'pan.tif'), tiff(40, 20, about));
  await settle();
  await round();
  await expect.poll(stored).toMatchObject([{ source: 'sidexis', patient: null }]);
  expect(await ask('get-notifications', {})).toMatchObject([{ file_type: 'jpg', read_at: null }]);
});

// Each export overwrites pan.tif, so the name can't tell the images apart. One image belongs to
// patient 1 and the other to nobody, because a repeated export is recognised differently in the
// two cases.
test('each patient’s Sidexis export is filed, though all have one name, and none twice', async () => {
  const { path, round, stored, ask, db } = await watching('sidexis');
  const exportImage = async (documentName: string, dateTime: string) => {
    writeFileSync(join(path, 'pan.tif'), tiff(40, 20, { documentName, dateTime }));
    // Overwriting the file makes it fresh again, so each export has to settle before its round.
    await settle();
    await round();
    await expect.poll(() => ask('get-failed-images')).toEqual([]);
  };
  const first = ['Müller@Jean@1985:07:14', '2026:12:24 10:00:00'] as const;
  await exportImage(...first);
  await expect.poll(stored).toHaveLength(1);
  const unknown = ['Nobody@Here@1962:11:07', '2026:12:25 10:00:00'] as const;
  await exportImage(...unknown);
  await expect.poll(stored).toMatchObject([{ patient: 1 }, { patient: null }]);
  // The database is asked again, and both images are exported once more.
  watcherRounds.open();
  await exportImage(...first);
  // The repeated export arrives under a new key, the third. Its document is found by patient,
  // source and time, so the key is remembered for that document and nothing is stored.
  await expect.poll(() => db.value`SELECT count(*) FROM imaging_keys`).toBe(3);
  await exportImage(...unknown);
  // Without a patient, the time and the equal bytes of the stored file decide. This gives the
  // fourth key, still with two documents.
  await expect.poll(() => db.value`SELECT count(*) FROM imaging_keys`).toBe(4);
  expect(stored()).toHaveLength(2);
});

test('a folder that is gone is told', async () => {
  const { path, round } = await watching('dbswin');
  rmSync(path, { recursive: true });
  // The missing folder comes back as a problem of the round; the round itself doesn't fail.
  expect(await round()).toMatchObject([{ path, code: 'ENOENT' }]);
});

test('takes over the folders of earlier versions, once', () => {
  const { db, doctor, folder } = testPractice();
  // The lab row must be left out. The dbswin row has no start_from, so its day comes from the
  // newest file below X:\A.
  db.run`INSERT INTO regibox (type, path, is_active, start_from) VALUES ('dbswin', 'X:\\A', 1, NULL), ('lab', 'Y', 1, NULL)`;
  db.run`INSERT INTO files (name, source_path, created_at) VALUES ('a', ${'X:\\A\\1.XTF'}, '2026-05-06 10:00:00')`;
  moveImagingFoldersToThisComputer([doctor]);
  // The second call finds the doctor in moved and must not add the row again.
  moveImagingFoldersToThisComputer([doctor]);
  expect(getImagingFolders().rows).toEqual([
    { doctor, type: 'dbswin', path: 'X:\\A', startFrom: '2026-05-06', active: true },
  ]);
  // Empties moved too, or the doctor would be skipped and the client's files never read.
  setImagingFolders({ rows: [], moved: [] });
  setIsClient(true);
  const directories = [{ type: 'sidexis', path: 'Z', is_active: 0 }];
  writeJson(join(folder, 'doctors', doctor, 'anything.json'), { directories });
  moveImagingFoldersToThisComputer([doctor]);
  // No day is compared, since without start_from and a database the row starts today.
  expect(getImagingFolders().rows).toMatchObject([{ type: 'sidexis', path: 'Z', active: false }]);
});
