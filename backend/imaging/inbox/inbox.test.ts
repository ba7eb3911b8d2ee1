/*
 * Sends DICOM studies through takeGroup with the real reader process and checks what is stored,
 * reported as failed or notified. The desktop's PDF printer is replaced by a stub, so the reports
 * can be made without a window. The first test kills the reader on purpose, which needs Linux's
 * /proc and mkfifo; the second sends one image again under changing names.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { testPractice } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { dicomFile } from '../dicom/write.ts';
import { greyImage } from '../testing.ts';
import { takeGroup } from './inbox.ts';

/** The process that has this file open. Others may still be there from earlier tests. */
function readerOf(path: string): number {
  // Linux lists children by the thread that started them, so the lists of all threads are joined.
  const threads = readdirSync(`/proc/${process.pid}/task`);
  const children = threads.flatMap((thread) =>
    readFileSync(`/proc/${process.pid}/task/${thread}/children`, 'utf8')
      .split(' ')
      .filter(Boolean)
      .map(Number),
  );
  const isReading = (child: number) =>
    readdirSync(`/proc/${child}/fd`).some((fd) => {
      // A child may close a file or end while this looks, hence the checks before each read.
      const link = `/proc/${child}/fd/${fd}`;
      return existsSync(link) && readlinkSync(link) === path;
    });
  return children.find((child) => existsSync(`/proc/${child}/fd`) && isReading(child))!;
}

// Five files are sent: 1.1 and 1.3 of Weber, 1.4 of Thill, 1.5 without a picture, and 1.2, which
// blocks its reader. Expected are two documents and one failed group with two problems.
test('an image that stops its reader holds back no other of its study, and each person gets his own', async () => {
  const { ask, db, doctor, folder } = testPractice();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const pdf = vi.fn(async (_html: string) => Buffer.from('%PDF-1.4'));
  setDesktop({ hidden: { pdf } } as unknown as Desktop);
  const study = join(folder, 'study');
  mkdirSync(study);
  // The device went on with the study when the next patient came.
  for (const [name, patient] of Object.entries({
    '1.1': 'Weber^Anna',
    '1.3': 'Weber^Anna',
    '1.4': 'Thill^Jos',
  })) {
    const elements = { '00080018 UI': name, '00080060 CS': 'US', '00100010 PN': patient };
    // A damaged file may also declare more frames than it holds.
    const loop = { ...elements, '00280008 IS': '2000000000' };
    writeFileSync(join(study, `${name}.dcm`), dicomFile(greyImage(8, Array(64).fill(9), loop)));
  }
  writeFileSync(join(study, '1.5.dcm'), dicomFile({ '00100010 PN': 'Muller^Elise' }));
  // Reading it waits for ever.
  const stuck = join(study, '1.2.dcm');
  execFileSync('mkfifo', [stuck]);
  takeGroup(doctor, { source: 'dicom', name: 'study' }, study);
  // takeGroup has moved the folder, so the pipe must be opened at its new place.
  const moved = join(folder, 'imaging-inbox', doctor, 'dicom', 'study', '1.2.dcm');
  // Twice, because readGroup leaves an image out only when two readers in a row end at it. The
  // first end costs one of the three tries and notes 1.2.dcm; the second finds the same name and
  // skips it.
  for (let time = 0; time < 2; time++) {
    // Opening a pipe for writing waits until somebody opens it for reading, so from here on the
    // reader is known to be at this image.
    const end = await open(moved, 'w');
    const reader = readerOf(moved);
    process.kill(reader, 'SIGKILL');
    // First, or the next reader might find this end still open, and then the end of the file.
    await end.close();
    await vi.waitUntil(() => !existsSync(`/proc/${reader}`));
  }

  const filed = () => db.all`SELECT group_concat(key) AS keys FROM imaging_keys GROUP BY file_id`;
  await expect.poll(filed).toEqual([{ keys: '1.1 Weber^Anna^,1.3 Weber^Anna^' }, { keys: '1.4 Thill^Jos^' }]);
  const [html] = pdf.mock.calls[0]!;
  // Weber's report holds 1.1 and 1.3, and counts 1.2 and 1.5 as unreadable.
  expect(html.match(/<img /g)).toHaveLength(2);
  expect(html).toContain('Images reçues mais illisibles, absentes de ce document : 2.');
  await expect
    .poll(() => ask('get-failed-images'))
    .toMatchObject([{ problems: [{ name: '1.2.dcm', reason: 'damaged' }, { patient: 'Muller Elise' }] }]);
});

// The same image goes to Anna, twice to Jos, then to Anna again. Only the first study for Jos
// makes a second document and marks Anna's; the last two have known keys and change nothing, so
// the added line stands there once.
test('a study that is sent again under the right name reaches its patient, and its first report comes back', async () => {
  const { ask, db, doctor, folder } = testPractice();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  setDesktop({ hidden: { pdf: async () => Buffer.from('%PDF-1.4') } } as unknown as Desktop);
  // Anna becomes patient 1 and Jos patient 2, as the expected rows assume.
  db.script(`INSERT INTO patients (title, surname, name, matricule, birth_date, address) VALUES
    ('', 'Weber', 'Anna', 1990020212345, '1990-02-02', ''), ('', 'Thill', 'Jos', 1962110754321, '1962-11-07', '')`);
  const [anna, jos] = [
    { '00100010 PN': 'Weber^Anna', '00100030 DA': '19900202' },
    { '00100010 PN': 'Thill^Jos', '00100030 DA': '19621107' },
  ];
  let studies = 0;
  async function send(patient: Record<string, string>) {
    const study = join(folder, `study${++studies}`);
    mkdirSync(study);
    const elements = { '00080018 UI': '1.1', '00080060 CS': 'US', ...patient };
    writeFileSync(join(study, '1.1.dcm'), dicomFile(greyImage(8, Array(64).fill(9), elements)));
    takeGroup(doctor, { source: 'dicom', name: `study${studies}` }, study);
    // The group's folder disappears only once it is filed without problems, so the studies are
    // handled strictly one after the other.
    await expect.poll(() => readdirSync(join(folder, 'imaging-inbox', doctor, 'dicom'))).toEqual([]);
  }
  const stored = () =>
    db.all`SELECT patient_id AS patient, content_type AS type, description FROM files ORDER BY id`;
  await send(anna);
  // A description of the user's own must survive when the line about the other name is added.
  await ask('update-file', { fileId: 1, description: 'Kyste' });
  for (const patient of [jos, jos, anna]) await send(patient);
  expect(stored()).toEqual([
    { patient: 1, type: 2, description: 'Kyste\nRenvoyé par l’appareil sous un autre nom' },
    { patient: 2, type: 2, description: null },
  ]);
  expect(await ask('get-notifications', {})).toMatchObject([{ file_id: 1, read_at: null }]);

  // Somebody has moved the first report already, or only the spelling has changed.
  await ask('delete-file', { fileId: 2 });
  await ask('move-file', { fileId: 1, patientId: 2 });
  // File 1 now lies in Jos's record. A spelling whose key isn't known yet is matched to him,
  // findInRecord finds file 1 there, and the key is remembered without a new document.
  for (const name of ['Thill^Jos', 'THILL^JOS']) await send({ ...jos, '00100010 PN': name });
  expect(stored()).toMatchObject([{ patient: 2 }]);
});
