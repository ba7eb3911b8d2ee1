import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { startScreen } from '#desktop/testing.ts';
import { localDay } from '#shared/dates.ts';
import { addAppointment, addTempPatient } from '#stand-ins/online/agenda.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { freePorts } from '#stand-ins/ports.ts';
import { startTurnServer } from '#stand-ins/turn.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { addPractice } from './practice.ts';

/**
 * The application in real windows, with an online agenda in which a patient has a visit today at ten. Its browser and
 * that of the patients have a camera that shows a pattern.
 */
export async function startVideoPractice() {
  const data = mkdtempSync(join(tmpdir(), 'vuzo-video-'));
  const endScreen = await startScreen();
  const turn = await startTurnServer();
  const backend = new Backend();
  backend.calls.iceServers = turn.iceServers;
  const services = await startOnlineServices(backend);
  addPractice(data);
  const doctor = await goOnline(data, backend);
  const patient = addTempPatient(backend, doctor, {
    ...{ name: 'Élise', surname: 'Muller', email: 'elise@example.lu', external_patient_id: 1 },
  });
  const at = (time: string) => new Date(`${localDay()}T${time}`).toISOString();
  const visit = addAppointment(backend, doctor, {
    ...{ person_ids: [backend.agenda.persons[0]!.id], patient_temp_id: patient.id },
    ...{ start_at: at('10:00'), end_at: at('10:30') },
    appointment_reason_id: backend.agenda.reasons[0]!.id,
  });

  const [port] = await freePorts(1);
  const camera = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
  const program = join(data, 'browser');
  // The application drives its browser over a pipe; a port lets the test look in too.
  writeFileSync(
    program,
    `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=${port} ${camera[0]} "$@"\n`,
    { mode: 0o755 },
  );
  const main = join(import.meta.dirname, '..', 'dist', 'backend', 'main.mjs');
  const application = spawn(process.execPath, ['--enable-source-maps', main, '--data', data], {
    env: { ...process.env, IS_TEST: '1', VUZO_BROWSER: program },
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  const browserURL = `http://127.0.0.1:${port}`;
  let windows: Browser | undefined;
  while (!windows)
    windows = await puppeteer.connect({ browserURL, defaultViewport: null }).catch(() => undefined);
  const patients = await puppeteer.launch({
    executablePath: findBrowser(),
    args: [...sandboxArguments, ...camera],
  });
  let bare: Browser | undefined;
  return {
    backend,
    visit,
    /** The main window, on the day's queue. */
    async openAgenda(): Promise<Page> {
      const page = await this.window('/');
      await page.locator('main button ::-p-text(Dr Anna Weber)').click();
      await page.locator('nav a[href="/calendar"]').click();
      await page.waitForSelector('::-p-aria(Autres actions)');
      return page;
    },
    /** Takes part as the doctor on a bare page, in a window of a browser of its own. */
    async openBareCall(): Promise<Page> {
      bare ??= await puppeteer.launch({
        executablePath: findBrowser(),
        headless: false,
        defaultViewport: null,
        args: [...sandboxArguments, ...camera],
      });
      const token = `doctor ${backend.nextId()}`;
      backend.calls.admit(visit.id, { id: 'doctor', role: 'doctor', name: '' }, token);
      const page = await bare.newPage({ type: 'window' });
      await page.goto(`${services.agenda.address}/calls?token=${token}`);
      return page;
    },
    /** The window that shows this page, once it is open. */
    async window(path: string): Promise<Page> {
      const address = `http://vuzo.localhost${path}`;
      const target = await windows.waitForTarget((found) => found.url() === address, { timeout: 60_000 });
      const page = (await target.page())!;
      page.setDefaultTimeout(60_000);
      await page.evaluate(() => Object.assign(window, { __DOCS_NO_AUTO_HELP: true }));
      return page;
    },
    /** Opens the link from an invitation. That page reaches the others over the TURN server only. */
    async takePart(token: string): Promise<Page> {
      const page = await patients.newPage();
      await page.goto(`${services.agenda.address}/calls?token=${token}#relay`);
      return page;
    },
    async close(): Promise<void> {
      await bare?.close();
      await patients.close();
      await windows.disconnect();
      application.kill();
      await once(application, 'exit');
      await services.close();
      await turn.close();
      endScreen();
      rmSync(data, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
