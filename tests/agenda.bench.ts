import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { seedLargeAgenda } from '#backend/agenda/testing-years.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { inDatabase } from './agenda-practice.ts';
import { addDoctor, startApplication } from './application.ts';

/**
 * Five persons side by side, with 750 appointments a week. From the click to the painted week (at most 150 ms), against
 * a click that changes nothing: the neighbouring week is prefetched, the one after it isn't. Then the mean frame of a
 * drag (16.7 ms), against an idle page's.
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
    const back = (weeks: number) => () => timeWeek(page, weeks);
    await compare('warm-up', back(1), back(0), 3);
    return [
      await compare('agenda-week-paint', back(1), back(0), 11),
      await compare('agenda-week-paint-uncached', back(2), back(0), 11),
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

function timeWeek(page: Page, weeks: number): Promise<number> {
  return page.evaluate(async (weeks) => {
    await new Promise((idle) => setTimeout(idle, 500));
    const firstId = () => document.querySelector<HTMLElement>('[data-event-id]')?.dataset.eventId;
    const former = weeks > 0 && firstId();
    const before = performance.now();
    const button = document.querySelector<HTMLElement>(
      weeks ? '[aria-keyshortcuts=PageUp]' : '[data-period]',
    )!;
    for (let click = 0; click < Math.max(1, weeks); click++) button.click();
    do await new Promise(requestAnimationFrame);
    while (firstId() === former || document.querySelectorAll('[data-event-id]').length < 750);
    // A task queued from an animation frame runs once that frame is painted.
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - before;
  }, weeks);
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
