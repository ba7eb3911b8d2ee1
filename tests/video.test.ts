import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { missingTools } from '#desktop/testing.ts';
import { startVideoPractice } from './video-practice.ts';

let here: Awaited<ReturnType<typeof startVideoPractice>>;
let main: Page;

beforeAll(async () => {
  if (missingTools.length) return;
  here = await startVideoPractice();
  main = await here.window('/');
  await main.locator('main button ::-p-text(Dr Anna Weber)').click();
  await main.locator('nav a[href="/calendar"]').click();
});
afterAll(() => here?.close());

const see = (text: string, on: Page) => on.waitForSelector(`::-p-text(${text})`, { visible: true });
const shows = (participant: string, on: Page) =>
  on.waitForFunction(
    (id) => document.querySelector<HTMLVideoElement>(`[data-participant=${id}] video`)?.videoWidth,
    {},
    participant,
  );

test.skipIf(missingTools.length)('a doctor invites a patient, sees him, and hangs up for both', async () => {
  await main.locator('::-p-aria(Autres actions)').click();
  await main.locator('[role=menuitem]::-p-text(Consultation vidéo)').click();
  await main.locator('[role=dialog] button::-p-text(Inviter)').click();
  await see('Invitation envoyée', main);
  const patient = await here.takePart(here.visit.video.token);
  await see('Un patient est en ligne', main);
  await main.locator('[role=dialog] button::-p-text(Commencer)').click();

  const call = await here.window('/video');
  await shows('patient', call);
  await patient.waitForFunction(() => document.querySelector('video')?.videoWidth);
  await call.locator('::-p-aria(Raccrocher)').click();
  await patient.waitForFunction(() => !document.querySelector('video'));
  await main.waitForSelector('nav ::-p-text(Appel vidéo)', { hidden: true });
  expect(call.isClosed()).toBe(true);
});
