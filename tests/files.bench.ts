import { join } from 'node:path';
import type { CDPSession, Page } from 'puppeteer-core';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { type Application, addDoctor, startApplication } from './application.ts';

/** Opening the incoming documents with 50,000 unread notices, against the same page with 20. */
export async function bench(): Promise<Figure[]> {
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
    closeAllDatabases();
  });

/** From the click on the rail to the end of the first frame with rows. The reload empties the page's cache. */
async function timeOpening(page: Page): Promise<number> {
  await page.goto(new URL('/misc', page.url()).href, { waitUntil: 'networkidle0' });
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
