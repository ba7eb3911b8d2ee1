/*
 * Times the switch between three patients' tabs, first with invoices open and then with records,
 * against a click on the tab that is already active. The clock runs inside the page, so the round
 * trip to the browser isn't counted.
 */
import type { Page } from 'puppeteer-core';
import { compare, type Figure } from '../tools/compare.ts';
import { startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { beginInvoice, pressWithControl } from './tabs.ts';

const names = ['mul', 'thi', 'weyden'];

/** From the click on a patient's tab to the painted page (at most 50 ms), against a click that changes nothing. */
export async function bench(): Promise<Figure[]> {
  const application = await startApplication(addPractice);
  try {
    const page = await application.openPage('/invoices/invoice-step-1');
    for (const name of names) await beginInvoice(page, name, 'c1\nc2\nv1\n');
    const invoices = await measure(page, 'tab switch, invoice');
    // Opening each record through the search again ends with the last name active, as measure
    // expects.
    for (const name of names) {
      await pressWithControl(page, 'k');
      await page.waitForSelector('[role=dialog] input:focus');
      await page.keyboard.type(`${name}\n`);
      await page.waitForSelector('[role=dialog]', { hidden: true });
      await page.waitForSelector('::-p-text(Ses factures)');
    }
    return [invoices, await measure(page, 'tab switch, record')];
  } finally {
    await application.stop();
  }
}

async function measure(page: Page, name: string): Promise<Figure> {
  // The last patient opened is the active one, so same() has an open tab to click even before
  // next() moves on from 2 to 0.
  let tab = names.length - 1;
  const next = () => {
    tab = (tab + 1) % names.length;
    return timeClick(page, tab);
  };
  const same = () => timeClick(page, tab);
  await compare('warm-up', next, same, names.length);
  return compare(name, next, same, 21);
}

function timeClick(page: Page, tab: number): Promise<number> {
  return page.evaluate(async (index) => {
    // Lets work left over from the previous click settle before the clock starts.
    await new Promise((idle) => setTimeout(idle, 200));
    const before = performance.now();
    document.querySelectorAll<HTMLElement>('nav button[aria-pressed]')[index]!.click();
    // At least one frame is awaited even if the header is there already, so both kinds of click
    // pay for it.
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector(`[data-patient-header="${index + 1}"]`));
    // A task queued from an animation frame runs once that frame is painted.
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - before;
  }, tab);
}
