import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { testAccount } from '#backend/online/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addAppointment } from '#stand-ins/online/agenda.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { compare, type Figure, timed } from '../tools/compare.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { startServer, startWorkstation } from './practice.ts';

/**
 * From a booking at the online agenda to its place on screen (at most 200 ms), on the practice server and on another
 * workstation, against an element that is put on the same page directly.
 */
export async function bench(): Promise<Figure[]> {
  const backend = new Backend({ accounts: [testAccount()] });
  const services = await startOnlineServices(backend);
  const port = await freePort();
  const server = await startServer(port, (data) => goOnline(data, backend));
  const workstation = await startWorkstation(port);
  try {
    const book = async (page: Page) => {
      // The appointment starts a minute from now and lasts a minute.
      const start = Date.now() + 60_000;
      const row = addAppointment(backend, backend.doctors[0]!, {
        person_ids: [backend.agenda.persons[0]!.id],
        patient_id: backend.accounts[0]!.id,
        start_at: new Date(start).toISOString(),
        end_at: new Date(start + 60_000).toISOString(),
      });
      // Waiting for this booking's own identifier keeps entries of earlier rounds from ending the
      // measurement.
      await page.waitForSelector(`[data-queue-entry="${row.id}"]`);
    };
    const put = async (page: Page) => {
      await page.evaluate(() => document.body.append(document.createElement('hr')));
      await page.waitForSelector('hr');
      // A rule left behind would satisfy the next round's wait at once.
      await page.evaluate(() => document.querySelector('hr')!.remove());
    };
    const figures: Figure[] = [];
    for (const [name, application] of Object.entries({ server, workstation })) {
      const page = await application.openPage('/calendar');
      const ours = async () => {
        // Changes in quick succession share a request.
        await wait(300);
        return timed(() => book(page));
      };
      const bare = () => timed(() => put(page));
      await page.waitForSelector('[data-waiting-count]');
      // The result is dropped: these rounds only take the slow first runs out of the figures.
      await compare('warm-up', ours, bare, 3);
      figures.push(await compare(`online-agenda-push-${name}`, ours, bare, 15));
    }
    return figures;
  } finally {
    await workstation.stop();
    await server.stop();
    await services.close();
  }
}
