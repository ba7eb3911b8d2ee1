import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { seedLargeAgenda } from '#backend/agenda/testing-years.ts';
import { writeJson } from '#backend/core/files.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { inDatabase } from './agenda-practice.ts';
import { addDoctor, startApplication } from './application.ts';

/**
 * Five persons side by side, with 750 appointments a week. From the click to the painted week that wasn't cached (at
 * most 150 ms), against a click that changes nothing; and the mean frame of a drag (16.7 ms), against an idle page's.
 */
export async function bench(): Promise<Figure[]> {
  let persons: number[] = [];
  const application = await startApplication((data) => {
    const doctor = addDoctor(data);
    writeJson(join(data, 'isServer.json'), { isServer: true });
    persons = inDatabase(data, doctor, (db) => seedLargeAgenda({ db, doctor }));
  });
  try {
    const page = await application.openPage('/calendar');
    await page.setViewport({ width: 1920, height: 1080 });
    await page.locator('label::-p-text(Semaine)').click();
    for (const id of persons) {
      await page
        .locator(`[data-calendar-sidebar-person-id="${id}"] [data-testid=calendar-person-pin]`)
        .click();
    }
    const [step, stay] = [() => timeWeek(page, true), () => timeWeek(page, false)];
    await compare('warm-up', step, stay, 3);
    return [
      await compare('agenda-week-paint', step, stay, 15),
      await compare(
        'agenda-drag-frame',
        () => timeFrames(page, true),
        () => timeFrames(page, false),
        5,
      ),
    ];
  } finally {
    await application.stop();
  }
}

function timeWeek(page: Page, steps: boolean): Promise<number> {
  return page.evaluate(async (steps) => {
    await new Promise((idle) => setTimeout(idle, 400));
    const former = steps ? document.querySelector('[data-event-id]') : null;
    const before = performance.now();
    document.querySelector<HTMLElement>(steps ? '[aria-keyshortcuts=PageUp]' : '[data-period]')!.click();
    do await new Promise(requestAnimationFrame);
    while (former?.isConnected || document.querySelectorAll('[data-event-id]').length < 750);
    // A task queued from an animation frame runs once that frame is painted.
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - before;
  }, steps);
}

/** In every frame, the pointer reaches another slot. */
function timeFrames(page: Page, drags: boolean): Promise<number> {
  return page.evaluate(async (drags) => {
    const frames = 120;
    const entry = document.querySelector('[data-event-id]')!;
    const { x, y } = entry.getBoundingClientRect();
    const point = (type: string, right: number, down: number) =>
      drags &&
      entry.dispatchEvent(
        new PointerEvent(type, { bubbles: true, clientX: x + 10 + right, clientY: y + 10 + down }),
      );
    point('pointerdown', 0, 0);
    await new Promise(requestAnimationFrame);
    const before = performance.now();
    for (let frame = 1; frame <= frames; frame++) {
      point('pointermove', frame * 11, 60 + (frame % 20) * 25);
      await new Promise(requestAnimationFrame);
    }
    const mean = (performance.now() - before) / frames;
    if (drags && !document.querySelector('[data-drop-preview-for]')) throw new Error('nothing was dragged');
    point('pointercancel', 0, 0);
    return mean;
  }, drags);
}
