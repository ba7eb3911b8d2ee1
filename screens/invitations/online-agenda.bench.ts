import { join } from 'node:path';
import type { CDPSession, Page } from 'puppeteer-core';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { addDoctor, startApplication } from '../../tests/application.ts';
import { goOnline } from '../../tests/online-agenda.ts';
import { timeUntilPainted } from '../../tests/record.bench.ts';
import { compare, type Figure } from '../../tools/compare.ts';

const PATIENTS = 20_000;

/** A key in the invitation's text with 20,000 patients beside it (at most a frame, 16 ms), against a bare text area. */
export async function bench(): Promise<Figure[]> {
  const backend = new Backend();
  const service = await startStandIn(onlineBackend(backend));
  process.env.VUZO_ONLINE_BACKEND = service.address;
  const application = await startApplication(async (data) => {
    const doctor = addDoctor(data);
    // The rows are made in SQL by counting up from 1. Every third patient, 6,666 of them, gets a
    // phone number that begins with +33, the others one that begins with 621.
    const db = ensureDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor), testMigrationContext);
    db.run`WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${PATIENTS})
      INSERT INTO patients (title, name, surname, address, matricule, phone, email)
      SELECT '', 'Anna', 'Muster' || n, '', 1000000000000 + n,
        CASE n % 3 WHEN 0 THEN '+33 6 12 ' ELSE '621 1' END || (10000 + n), 'patient' || n || '@exemple.lu'
      FROM numbers`;
    closeAllDatabases();
    await goOnline(data, backend, doctor);
  });
  try {
    const page = await application.openPage('/settings/invite-patients');
    // Otherwise the browser copies every answer to the test driver, on the thread that is being timed.
    await (page as Page & { _client(): CDPSession })._client().send('Network.disable');
    // Waits for the list of patients never invited, as a key pressed earlier would be timed
    // without the patients beside it.
    await page.waitForSelector('::-p-text(jamais invités)', { timeout: 60_000 });
    await page.evaluate(() => {
      const style = 'position: fixed; top: 0; z-index: 999';
      document.body.insertAdjacentHTML('beforeend', `<textarea id="bare" style="${style}"></textarea>`);
    });
    // Returns a function, so that focusing is repeated before each press and stays outside the
    // timed part.
    const key = (selector: string) => async () => {
      await page.focus(selector);
      return timeUntilPainted(page, 'keydown', '', () => page.keyboard.press('a'));
    };
    // The plain area hangs on the body, outside main, so this selector can't match it.
    const text = 'main textarea:not([rows="2"])';
    // The result is dropped; it only lets both areas run before the comparison that counts.
    await compare('warm-up', key(text), key('#bare'), 5);
    return [await compare('invitation-key-to-paint', key(text), key('#bare'), 41)];
  } finally {
    // Runs even when a measurement fails. The application stops first, while the service it talks
    // to is still there.
    await application.stop();
    await service.close();
  }
}
