import type { CDPSession, Page } from 'puppeteer-core';
import type { Figure } from '../tools/compare.ts';
import { inDatabase } from './agenda-practice.ts';
import { startApplication } from './application.ts';
import { addTasks } from './decade-practice.ts';
import { addPractice } from './practice.ts';

const ROUNDS = 9;
/** In idle time, a window loads its pages, and then what they show. */
const READ_AHEAD_MS = 5000;
/** A wait that nobody notices. */
const AIM_MS = 200;

/** From the click on the rail to the first card of 5,000 open tasks, at first and after an hour on other pages. */
export async function bench(): Promise<Figure[]> {
  const application = await startApplication((data) => {
    addPractice(data);
    inDatabase(data, '90000001', (db) => addTasks(db, 3));
  });
  try {
    const colleague = await application.openPage('/tasks');
    const page = await application.openPage('/misc');
    await page.evaluateOnNewDocument(letHoursPass);
    const session = (page as Page & { _client(): CDPSession })._client();
    const [first, later]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      await page.bringToFront();
      await page.goto(new URL('/misc', page.url()).href, { waitUntil: 'networkidle0' });
      // Otherwise the browser copies every answer to the test driver, on the thread that is being timed.
      await session.send('Network.disable');
      await new Promise((passed) => setTimeout(passed, READ_AHEAD_MS));
      first.push(await timeOpening(page));
      await page.click('nav a[href="/misc"]');
      await colleague.bringToFront();
      await colleague.keyboard.press('n');
      await colleague.waitForSelector('[role=dialog] input:focus');
      await colleague.keyboard.type(`Commander ${round}\n`);
      await colleague.waitForSelector('[role=dialog]', { hidden: true });
      await page.bringToFront();
      await new Promise((passed) => setTimeout(passed, 1000));
      later.push(await timeOpening(page));
      await session.send('Network.enable');
    }
    return [figure('task board, first opening', first), figure('task board, an hour later', later)];
  } finally {
    await application.stop();
  }
}

/** What waits for some minutes, up to an hour, happens at once. */
function letHoursPass(): void {
  const { setTimeout } = window;
  const shortened = (wait = 0) => (wait >= 60_000 && wait <= 3_600_000 ? 50 : wait);
  Object.assign(window, {
    setTimeout: (run: () => void, wait?: number, ...rest: unknown[]) =>
      setTimeout(run, shortened(wait), ...rest),
  });
}

function timeOpening(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const before = performance.now();
    document.querySelector<HTMLElement>('nav a[href="/tasks"]')!.click();
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('[data-task]'));
    // A task queued from an animation frame runs once that frame is painted.
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - before;
  });
}

function figure(name: string, times: number[]): Figure {
  const value = times.sort((one, other) => one - other)[ROUNDS >> 1]!;
  return { name, value, unit: 'ms', against: AIM_MS, ratio: value / AIM_MS };
}
