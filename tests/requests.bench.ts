import type { Page } from 'puppeteer-core';
import { compare, type Figure } from '../tools/compare.ts';
import { startApplication } from './application.ts';
import { addRequestsPractice } from './requests-practice.ts';

/** From a key in the genetics request, the largest form, to its paint, against a key in a bare input of the same page. */
export async function bench(): Promise<Figure[]> {
  const application = await startApplication(addRequestsPractice);
  try {
    const page = await application.openPage('/patients/patient-search');
    await page.keyboard.type('thill\n');
    await page.waitForSelector('textarea:focus');
    await page.locator('[aria-keyshortcuts=F3]').click();
    await page.locator('[role=menuitem] ::-p-text(Génétique)').click();
    await page.waitForSelector('[data-field]:focus');
    await page.evaluate(() =>
      document.body.insertAdjacentHTML('beforeend', '<input id="bare" style="position: fixed; top: 0">'),
    );

    const ours = () => timeKey(page, '[data-field=copieA]');
    const bare = () => timeKey(page, '#bare');
    await compare('warm-up', ours, bare, 5);
    return [await compare('genetics-key-to-paint', ours, bare, 31)];
  } finally {
    await application.stop();
  }
}

/** Measures in the page, from the key to the end of the next frame. */
async function timeKey(page: Page, selector: string): Promise<number> {
  await page.focus(selector);
  const measurement = await page.evaluateHandle(() => ({
    time: new Promise<number>((resolve) => {
      const measure = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
      addEventListener('keydown', measure, { capture: true, once: true });
    }),
  }));
  await page.keyboard.press('a');
  return measurement.evaluate(({ time }) => time);
}
