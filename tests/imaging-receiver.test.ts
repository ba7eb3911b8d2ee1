/*
 * Sends studies with the dcmsend program to a server's DICOM receiver and checks which PDF reports
 * come out of them, and for which patient. The server does the receiving, the workstation
 * connected to it is where the device gets accepted, and the database is read directly. The single
 * test runs as one story: the refused first call makes the device known, and the later counts of
 * files include the reports made before.
 */
import { execFile, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { dicomFile } from '#backend/imaging/dicom/write.ts';
import { greyImage } from '#backend/imaging/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';

const run = promisify(execFile);
const ULTRASOUND = '1.2.840.10008.5.1.4.1.1.6.1';

let dicomPort: number;
let server: Application;
let workstation: Application;
let db: Database;
beforeAll(async () => {
  dicomPort = await freePort();
  const port = await freePort();
  server = await startServer(port, async (data) => {
    const dicomReceiver = { enabled: true, port: dicomPort, debounceSeconds: 5 };
    writeJson(join(data, 'dicomReceiver.json'), { dicomReceiver });
  });
  workstation = await startWorkstation(port);
  db = new Database(join(server.data, 'multi-corvan-tide', '90000001', 'db.db'));
});
// The optional calls let the cleanup run through even if the setup failed halfway and some of
// these were not assigned.
afterAll(async () => {
  db?.close();
  await workstation?.stop();
  await server?.stop();
});

/** Sends images with a device's own program. */
async function send(study: string, patient: string, born: string, images: number): Promise<string> {
  const folder = join(server.data, 'device', study);
  mkdirSync(folder, { recursive: true });
  for (let at = 1; at <= images; at++) {
    const elements = {
      '00080016 UI': ULTRASOUND,
      '00080018 UI': `${study}.${at}`,
      '0020000D UI': study,
      '00080020 DA': '20261227',
      '00080060 CS': 'US',
      '00100010 PN': patient,
      '00100030 DA': born,
    };
    writeFileSync(join(folder, `${at}.dcm`), dicomFile(greyImage(64, Array(4096).fill(at * 100), elements)));
  }
  // The verbose output is what the tests look into, for the refusal as well as for the status
  // count.
  const options = ['-v', '-aet', 'ECHO', '+sd', '127.0.0.1', String(dicomPort), folder];
  // A failing exit rejects, but the error carries the output too, so a refused transfer can be
  // read like a successful one.
  return run('dcmsend', options).then(
    ({ stdout, stderr }) => stdout + stderr,
    ({ stdout, stderr }) => stdout + stderr,
  );
}

test('takes a study of an allowed device into the right record, and nothing of a stranger', async () => {
  const page = await workstation.openPage('/settings/external-scan');
  // The refused call is needed: it puts the device before the user, with the button that is
  // clicked next.
  expect(await send('1.2.3', 'Muller^Elise', '19850315', 1)).toContain('No acceptable Presentation Contexts');
  await page.locator('button ::-p-text(Accepter)').click();
  await page.waitForSelector('::-p-text(Acceptées)');
  expect(await send('1.2.3', 'Muller^Elise', '19850315', 3)).toContain('with status SUCCESS  : 3');
  // Three images make one document, and the name with the date of birth leads to patient 1.
  await expect
    .poll(() => db.all`SELECT name, type, source, patient_id FROM files`)
    .toEqual([{ name: 'Echographie 2026-12-27.pdf', type: 'pdf', source: 'dicom', patient_id: 1 }]);
  expect(await imagesIn(1)).toBe(3);

  // A transfer that is cut off leaves nothing behind.
  const incoming = join(server.data, 'imaging-received', '_incoming');
  const long = join(server.data, 'long.dcm');
  const about = { '00080016 UI': ULTRASOUND, '00080018 UI': '1.2.5.1', '0020000D UI': '1.2.5' };
  // 200 MiB keep the transfer going long enough for the poll, every 5 ms, to catch the file while
  // it is coming in.
  writeFileSync(long, dicomFile({ ...about, '7FE00010 OW': Buffer.alloc(200 * 1024 ** 2) }));
  const device = spawn('dcmsend', ['-aet', 'ECHO', '127.0.0.1', String(dicomPort), long]);
  await expect.poll(() => readdirSync(incoming), { interval: 5 }).toHaveLength(1);
  device.kill('SIGKILL');
  await expect.poll(() => readdirSync(incoming)).toEqual([]);

  // A stranger's study waits, and an image that comes late makes a further document.
  await send('1.2.4', 'Inconnu^Paul', '19700101', 1);
  await send('1.2.3', 'Muller^Elise', '19850315', 4);
  // The first report, the stranger's and the late image make three. The three repeated images add
  // nothing, otherwise the late document would hold four images instead of one.
  await expect.poll(() => db.value`SELECT count(*) FROM files`).toBe(3);
  expect(db.all`SELECT file.patient_id FROM notifications JOIN files AS file ON file.id = file_id`).toEqual([
    { patient_id: null },
  ]);
  const late = db.value<number>`SELECT id FROM files WHERE id > 1 AND patient_id = 1`!;
  expect(await imagesIn(late)).toBe(1);
});

async function imagesIn(fileId: number): Promise<number> {
  // SQLite's hex gives capitals while the paths are in small letters. The first two characters
  // also name the subfolder: a uuid beginning with 3F is looked for in 3f.
  const hex = db.value<string>`SELECT lower(hex(uuid)) FROM files WHERE id = ${fileId}`!;
  const path = join(server.data, 'files', '90000001', 'documents', hex.slice(0, 2), `${hex}.pdf`);
  if (process.env.SHOT) await run('cp', [path, '/tmp/im/report.pdf']);
  const { stdout } = await run('pdfimages', ['-list', path]);
  // pdfimages prints one line per image; its heading lines don't contain the word between spaces.
  return stdout.split('\n').filter((line) => line.includes(' image ')).length;
}
