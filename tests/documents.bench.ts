/*
 * Opens the certificate in a dialog with its preview and lets compare() time two functions on that
 * same page, first to warm up and then for the figure. Both take their times inside the browser,
 * so the way between Puppeteer and the page is not counted. The application is stopped even when a
 * step fails.
 */
import type { Page } from 'puppeteer-core';
import { compare, type Figure } from '../tools/compare.ts';
import { startApplication } from './application.ts';
import { addPractice } from './practice.ts';

/** From a key in a work-incapacity certificate to its updated preview, against a bare frame that loads the same page. */
export async function bench(): Promise<Figure[]> {
  const application = await startApplication(addPractice);
  try {
    const page = await application.openPage('/patients/patient-search');
    await page.keyboard.type('thill\n');
    await page.waitForSelector('textarea:focus');
    await page.locator('[aria-keyshortcuts=F3]').click();
    await page.locator('[role=menuitem] ::-p-text(travail)').click();
    // Only a dialog is wide enough for the preview beside the fields.
    await page.locator('::-p-aria(Afficher dans une fenêtre)').click();
    await page.waitForSelector('[role=dialog] iframe');
    await page.locator('[data-field=isAccident]').click();
    await page.waitForSelector('[data-field=accidentNumber]');

    let round = 0;
    // Each round types a new number, U202510000, then U202510001, so the preview of an earlier
    // round can't pass for the new one.
    const ours = () => timeKey(page, `U2025${10_000 + round++}`);
    const bare = () => timeBareFrame(page);
    // The figure is dropped: the first runs also pay for what happens only once.
    await compare('warm-up', ours, bare, 3);
    return [await compare('certificate-key-to-preview', ours, bare, 21)];
  } finally {
    await application.stop();
  }
}

/** Enters an accident number, and measures from its last key to the end of the first frame that shows it. */
async function timeKey(page: Page, number: string): Promise<number> {
  await page.$eval('input[data-field=accidentNumber]', (input) => {
    input.focus();
    input.select();
  });
  // The rest of the number is entered beforehand and awaited in the preview, so that only the last
  // key is timed.
  await page.keyboard.sendCharacter(number.slice(0, -1));
  await page.waitForFunction(
    (start) => document.querySelector('iframe')?.contentDocument?.body?.textContent.includes(start),
    {},
    number.slice(0, -1),
  );
  // A bare promise would be awaited here, before the key is pressed. Wrapped in an object it comes
  // back pending, with the listener already in place.
  const measurement = await page.evaluateHandle(
    (number) => ({
      time: new Promise<number>((resolve) => {
        const measure = ({ timeStamp }: Event) =>
          requestAnimationFrame(function onFrame() {
            const preview = document.querySelector('iframe')?.contentDocument;
            const isShown = preview?.readyState === 'complete' && preview.body.textContent.includes(number);
            // A timeout set within a frame callback runs once that frame is done. The event's time
            // stamp and performance.now() count from the same origin.
            if (isShown) setTimeout(() => resolve(performance.now() - timeStamp));
            else requestAnimationFrame(onFrame);
          });
        // Capturing on the window puts this before the handlers of the form, and it hears one key
        // only.
        addEventListener('keydown', measure, { capture: true, once: true });
      }),
    }),
    number,
  );
  await page.keyboard.type(number.slice(-1));
  return measurement.evaluate(({ time }) => time);
}

const timeBareFrame = (page: Page): Promise<number> =>
  page.$eval('iframe', async (preview) => {
    const frame = document.createElement('iframe');
    frame.style.cssText = 'position: fixed; top: 0; width: 794px; height: 1123px';
    frame.srcdoc = preview.srcdoc;
    const start = performance.now();
    document.body.append(frame);
    await new Promise((loaded) => frame.addEventListener('load', loaded));
    // Ends like the other measurement, after a frame, so that both figures include the drawing.
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
    const time = performance.now() - start;
    frame.remove();
    return time;
  });
