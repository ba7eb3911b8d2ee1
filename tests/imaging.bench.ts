/*
 * Measures two imaging paths of a running server, each against a plain program that does the bare
 * minimum of the same work. The first is the reception of a study over DICOM, the second the time
 * from a click to the picture in the browser. Both share one server and run one after the other,
 * so neither slows the other down. The test images are generated into the server's data folder
 * beforehand, outside the measured time.
 */
import { execFile, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { writeJson } from '#backend/core/files/files.ts';
import { dicomFile } from '#backend/imaging/dicom/write.ts';
import { greyImage } from '#backend/imaging/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { compare, type Figure, timed } from '../tools/compare.ts';
import { served, startServer } from './practice.ts';

const run = promisify(execFile);
const ULTRASOUND = '1.2.840.10008.5.1.4.1.1.6.1';
const IMAGES = 100;
const [WIDTH, HEIGHT] = [3000, 1500];

export async function bench(): Promise<Figure[]> {
  const [port, dicomPort, barePort] = [await freePort(), await freePort(), await freePort()];
  // The device is entered as allowed from the start, so the first transfer is accepted without
  // anybody confirming it.
  const server = await startServer(port, async (data) => {
    writeJson(join(data, 'dicomReceiver.json'), { dicomReceiver: { enabled: true, port: dicomPort } });
    const device = { title: 'ECHO', address: '127.0.0.1', isAllowed: true, lastCallAt: Date.now() };
    writeJson(join(data, 'dicomDevices.json'), { dicomDevices: [device] });
  });
  const [folder, bareFolder] = [join(server.data, 'device'), join(server.data, 'bare')];
  mkdirSync(folder);
  mkdirSync(bareFolder);
  const bare = spawn('storescp', ['-od', bareFolder, String(barePort)], { stdio: 'ignore' });
  // Both programs are stopped even if a measurement fails, otherwise they would go on running and
  // hold their ports.
  try {
    return [await benchReceiver(folder, dicomPort, barePort), await benchViewer(server, port)];
  } finally {
    bare.kill();
    await server.stop();
  }
}

/** A study until the last image is flushed, against a receiver that only writes files. */
async function benchReceiver(folder: string, port: number, barePort: number): Promise<Figure> {
  for (let at = 1; at <= IMAGES; at++) {
    const about = { '00080016 UI': ULTRASOUND, '00080018 UI': `1.2.3.${at}`, '0020000D UI': '1.2.3' };
    // 640 by 480 pixels of a single grey, whose level is the image's number.
    writeFileSync(join(folder, `${at}.dcm`), dicomFile(greyImage(640, Array(640 * 480).fill(at), about)));
  }
  // Both receivers get the same files from the same program; the port is all that differs.
  const send = (to: number) =>
    timed(() => run('dcmsend', ['-aet', 'ECHO', '+sd', '127.0.0.1', String(to), folder]));
  // echoscu asks for a DICOM echo and fails as long as nobody answers. The loop below repeats it,
  // so that the start of the receiver isn't measured.
  const isListening = () =>
    run('echoscu', ['127.0.0.1', String(port)]).then(
      () => true,
      () => false,
    );
  while (!(await isListening())) await wait(200);
  return compare(
    'dicom-100-images-received',
    () => send(port),
    () => send(barePort),
    3,
  );
}

/** A panoramic X-ray from the click to the picture, against its bare decoding by another program. */
async function benchViewer(server: Awaited<ReturnType<typeof startServer>>, port: number): Promise<Figure> {
  const path = join(server.data, 'panorama.dcm');
  // Runs through the 12-bit range in steps of 7: sample 585 is 4095, and 586 starts over at 6.
  // Neighbouring pixels differ, so the decoder gets more than an even area to work on.
  const samples = Array.from({ length: WIDTH * HEIGHT }, (_, at) => (at * 7) % 4096);
  const about = { '00080016 UI': ULTRASOUND, '00080018 UI': '1.2.4', '0020000D UI': '1.2.4' };
  writeFileSync(path, dicomFile(greyImage(WIDTH, samples, about)));
  await run('gdcmconv', ['--j2k', path, `${path}.j2k`]);
  const url = `http://127.0.0.1:${port}/api/files/patient/1?fileName=Panoramique.dcm`;
  const headers = { authorization: served.token, 'content-type': 'application/octet-stream' };
  const page = await server.openPage('/patients/patient-search');
  // Uploaded before the record is opened, so that the image is in its history by then.
  await fetch(url, { method: 'POST', headers, body: new Uint8Array(readFileSync(`${path}.j2k`)) });
  await page.keyboard.type('muller');
  await page.keyboard.press('Enter');
  const show = async () => {
    await page.locator('ol[aria-label=Historique] button[aria-label$=Panoramique]').click();
    const open = await page.waitForSelector('[role=menuitem] ::-p-text(Ouvrir)');
    // The clock starts with the menu already open and stops once the canvas is there; closing the
    // preview is not counted.
    const started = performance.now();
    await open!.click();
    await page.waitForSelector('[data-document-preview] canvas');
    const time = performance.now() - started;
    await page.keyboard.press('Escape');
    await page.waitForSelector('[role=dialog]', { hidden: true });
    // The next decoder warms up.
    await wait(1500);
    return time;
  };
  // A first showing outside the comparison, so that one-time loading doesn't count.
  await show();
  // The other side decodes the same compressed file to raw pixels, the start of the program
  // included.
  return compare(
    'dicom-panorama-shown',
    show,
    () => timed(() => run('gdcmconv', ['--raw', `${path}.j2k`, `${path}.raw`])),
    3,
  );
}
