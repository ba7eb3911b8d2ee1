import type { Page } from 'puppeteer-core';
import { missingTools } from '#desktop/testing.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { startVideoPractice } from './video-practice.ts';

/**
 * From "start" to the patient's first picture, while he waits, against a window with a bare page that takes part as the
 * doctor. Both use the same servers, and a camera that has to start.
 */
export async function bench(): Promise<Figure[]> {
  if (missingTools.length) {
    console.error(`Calls are not measured here, for want of ${missingTools.join(', ')}.`);
    return [];
  }
  const here = await startVideoPractice();
  try {
    const main = await here.openAgenda();
    const open = async () => {
      await main.locator('::-p-aria(Autres actions)').click();
      await main.locator('[role=menuitem]::-p-text(Consultation vidéo)').click();
    };
    await open();
    await main.locator('[role=dialog] button::-p-text(Inviter)').click();
    await main.waitForSelector('::-p-text(Invitation envoyée)');
    await main.keyboard.press('Escape');
    await here.takePart(here.visit.video.token);

    async function ours(): Promise<number> {
      await open();
      const start = await main.waitForSelector('[role=dialog] button::-p-text(Commencer)');
      const before = Date.now();
      await start!.click();
      const call = await here.window('/video?call');
      const time = (await firstPicture(call, '[data-participant=patient] video')) - before;
      await call.locator('::-p-aria(Raccrocher)').click();
      await main.waitForSelector('nav ::-p-text(Appel vidéo)', { hidden: true });
      return time;
    }
    async function bare(): Promise<number> {
      const before = Date.now();
      const page = await here.openBareCall();
      const time = (await firstPicture(page, 'video')) - before;
      await page.evaluate('say({ t: "bye" })');
      await page.close();
      return time;
    }
    await compare('warm-up', ours, bare, 1);
    return [await compare('video-first-picture', ours, bare, 5)];
  } finally {
    await here.close();
  }
}

/** The time of the first picture that the page shows, in milliseconds since 1970. */
async function firstPicture(page: Page, selector: string): Promise<number> {
  const shown = await page.waitForFunction(
    (selector) => {
      const video = document.querySelector<HTMLVideoElement>(selector);
      return video && video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && Date.now();
    },
    { polling: 'raf' },
    selector,
  );
  return (await shown.jsonValue()) as number;
}
