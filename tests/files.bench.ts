import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, createWriteStream } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { pipeline } from 'node:stream/promises';
import type { CDPSession, Page } from 'puppeteer-core';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { compare, type Figure, timed } from '../tools/compare.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { downloadedMegabytes, uploadMegabytes, uploadOnceServed } from './file-transfer.ts';
import { startServer } from './practice.ts';

export const bench = async (): Promise<Figure[]> => [
  ...(await benchTransfer()),
  ...(await benchIncomingPage()),
];

const MEGABYTES = 200;
const ALLOWED_GROWTH_MB = 50;

/** A large file up to the practice server and down again, against a server that only pipes it to disk and back. */
async function benchTransfer(): Promise<Figure[]> {
  const port = await freePort();
  const server = await startServer(port);
  const barePort = await freePort();
  let stored = 0;
  const bare = createServer(async (request, response) => {
    const path = () => join(server.data, `bare-${stored}`);
    if (request.method === 'GET') return pipeline(createReadStream(path()), response);
    stored++;
    await pipeline(request, createWriteStream(path(), { flush: true }));
    response.end('{}');
  }).listen(barePort, '127.0.0.1');
  await once(bare, 'listening');
  const roundTrip = async (to: number) => {
    if ((await downloadedMegabytes(to, await uploadMegabytes(to, MEGABYTES))) !== MEGABYTES)
      throw new Error('bytes were lost');
  };
  let sampler: ChildProcess | undefined;
  try {
    await downloadedMegabytes(port, await uploadOnceServed(port, 1));
    // One child does the sampling: starting a process for each sample would hold up the transfer.
    sampler = spawn('sh', ['-c', `while ps -o rss= -p ${server.pid()}; do sleep 0.1; done`]);
    const samples: number[] = [];
    const lines = createInterface(sampler.stdout!).on('line', (line) => samples.push(Number(line) / 1024));
    await once(lines, 'line');
    const time = await compare(
      'file-200-mb-up-and-down',
      () => timed(() => roundTrip(port)),
      () => timed(() => roundTrip(barePort)),
      3,
    );
    const value = Math.round(Math.max(...samples) - samples[0]!);
    return [
      time,
      {
        name: 'file-200-mb-memory-growth',
        value,
        unit: 'MB',
        against: ALLOWED_GROWTH_MB,
        ratio: value / ALLOWED_GROWTH_MB,
      },
    ];
  } finally {
    sampler?.kill();
    bare.close();
    await server.stop();
  }
}

/** Opening the incoming documents with 50,000 unread notices, against the same page with 20. */
async function benchIncomingPage(): Promise<Figure[]> {
  const [large, small] = await Promise.all([startWith(50_000), startWith(20)]);
  try {
    const [ofLarge, ofSmall] = [await large.openPage('/misc'), await small.openPage('/misc')];
    return [
      await compare(
        'incoming-page-open',
        () => timeOpening(ofLarge),
        () => timeOpening(ofSmall),
        7,
      ),
    ];
  } finally {
    await Promise.all([large.stop(), small.stop()]);
  }
}

const startWith = (notices: number): Promise<Application> =>
  startApplication((data) => {
    const doctor = addDoctor(data);
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT INTO patients (title, surname, name, address, matricule) VALUES ('', 'Thill', 'Jos', '', 1)`;
    db.run`WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${notices})
      INSERT INTO files (name, type, source, title, content, patient_id, created_at)
      SELECT n || '.pdf', 'pdf', 'scan', 'Courrier ' || n, hex(randomblob(500)), iif(n % 20, 1, NULL),
        datetime('now', -n || ' hours') FROM numbers`;
    db.run`INSERT INTO notifications (file_id) SELECT id FROM files`;
    // A practice without the task board has the incoming documents on the rail.
    db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('tasksPreexisting', '1')`;
    closeAllDatabases();
  });

/** From the click on the rail to the end of the first frame with rows. The reload empties the page's cache. */
async function timeOpening(page: Page): Promise<number> {
  await page.goto(new URL('/misc', page.url()).href, { waitUntil: 'networkidle0' });
  await page.waitForSelector('nav a[href="/notifications"]');
  // Otherwise the browser copies every answer to the test driver, on the thread that is being timed.
  const session = (page as Page & { _client(): CDPSession })._client();
  await session.send('Network.disable');
  const time = await page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        document.querySelector<HTMLElement>('nav a[href="/notifications"]')!.click();
        requestAnimationFrame(function onFrame() {
          if (!document.querySelector('[role=grid] tr[aria-busy=false]')) requestAnimationFrame(onFrame);
          else setTimeout(() => resolve(performance.now() - start));
        });
      }),
  );
  await session.send('Network.enable');
  return time;
}
