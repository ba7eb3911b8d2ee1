/*
 * Times two things in the browser: opening a large record against a small one, and typing a key in
 * a record against a bare text area. The databases are seeded first, then each round uses up a
 * patient who hasn't been opened yet. Both measurements go through timeUntilPainted, which runs
 * its clock inside the page so that the way to the test driver isn't counted.
 */
import { join } from 'node:path';
import type { CDPSession, Page } from 'puppeteer-core';
import { insert } from '#backend/core/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { seedLargeRecord } from '#backend/record/record.bench.ts';
import { localDay } from '#shared/dates.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { addDoctor, startApplication } from './application.ts';

const ROUNDS = 9;
/** Every round opens a patient for the first time, so nothing comes from the cache. */
const namesOf = (prefix: string) =>
  [...'abcdefghijklmnop'].slice(0, ROUNDS + 2).map((letter) => prefix + letter.repeat(3));

/** Opening a large record, against one of a single visit; and a key in it, against a key in a bare text area. */
export async function bench(): Promise<Figure[]> {
  // Eleven names of each kind: one for the warm-up, nine for the rounds, and one large record for
  // the keys. The alphabet above has 16 letters, so ROUNDS can't exceed 14.
  const [large, small] = [namesOf('Long'), namesOf('Bref')];
  const application = await startApplication((data) => {
    const code = addDoctor(data);
    const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
    for (const [index, surname] of [...large, ...small].entries()) {
      const id = index + 1;
      // The id has to match the one the new card receives, so the cards are written in order. It
      // also keeps the matricules apart: patient 1 gets 1951 and patient 22 gets 1972.
      writeCard(db, null, { title: 'Monsieur', surname, name: 'Jean', matricule: `19${50 + id}010100000` });
      if (large.includes(surname)) seedLargeRecord(db, id);
      // This text names the patient, so finding it on the page proves that the right history is
      // shown.
      const latest = {
        data: JSON.stringify({ 1: `Visite de ${surname}` }),
        created_at: `${localDay()} 00:00:01`,
      };
      insert(db, 'consultation_data', { patient_id: id, ...latest });
    }
    closeAllDatabases();
  });
  try {
    const page = await application.openPage('/misc');
    // Otherwise the browser copies every answer to the test driver, on the thread that is being timed.
    await (page as Page & { _client(): CDPSession })._client().send('Network.disable');
    const open = (names: string[]) => () => timeOpening(page, names.pop()!);
    await compare('warm-up', open(large), open(small), 1);
    const opening = await compare('record-click-to-history', open(large), open(small), ROUNDS);
    await open(large)();
    await page.evaluate(() => {
      const style = 'position: fixed; top: 0; z-index: 999';
      document.body.insertAdjacentHTML('beforeend', `<textarea id="bare" style="${style}"></textarea>`);
    });
    const key = (selector: string) => () => timeKey(page, selector);
    return [
      opening,
      await compare('record-key-to-paint', key('main [data-first-field] textarea'), key('#bare'), 41),
    ];
  } finally {
    await application.stop();
  }
}

async function timeOpening(page: Page, surname: string): Promise<number> {
  await page.keyboard.down('Control');
  await page.keyboard.press('k');
  await page.keyboard.up('Control');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(surname);
  // Waiting until the list is no longer busy keeps the search itself out of the time.
  const option = await page.waitForSelector(
    `[role=listbox][aria-busy=false] [role=option] ::-p-text(${surname})`,
  );
  const time = await timeUntilPainted(page, 'click', `Visite de ${surname}`, () => option!.click());
  await page.waitForSelector('[role=dialog]', { hidden: true });
  return time;
}

async function timeKey(page: Page, selector: string): Promise<number> {
  await page.focus(selector);
  // An empty text is contained in whatever main shows, so the first frame after the key ends the
  // measurement.
  return timeUntilPainted(page, 'keydown', '', () => page.keyboard.press('a'));
}

/** Measures in the page, from an event to the end of the first frame in which a text is shown. */
export async function timeUntilPainted(
  page: Page,
  type: string,
  text: string,
  act: () => Promise<void>,
): Promise<number> {
  // The promise is wrapped in an object because evaluateHandle would otherwise wait for it, and
  // act, which triggers the event, would never run.
  const measurement = await page.evaluateHandle(
    (type, text) => ({
      time: new Promise<number>((resolve) => {
        const measure = ({ timeStamp }: Event) =>
          requestAnimationFrame(function onFrame() {
            // A frame callback runs before painting, so the timeout moves the reading behind it.
            // The event's timeStamp and performance.now() share one clock.
            if (!document.querySelector('main')?.textContent.includes(text)) requestAnimationFrame(onFrame);
            else setTimeout(() => resolve(performance.now() - timeStamp));
          });
        // Listening on the window in the capture phase, and once, catches the first such event
        // before the page's elements handle it.
        addEventListener(type, measure, { capture: true, once: true });
      }),
    }),
    type,
    text,
  );
  await act();
  return measurement.evaluate(({ time }) => time);
}
