/*
 * Takes one video call from the invitation to hanging up, with a doctor's agenda window, a
 * patient's page and the pages of two guests. The three tests share the practice, the agenda
 * window and the patient's page, and they need their order. The first starts the call, the second
 * removes one guest from it, and the third expects the two pictures that are left before it hangs
 * up. Without the needed tools nothing is started and each test is skipped.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { missingTools } from '#desktop/testing.ts';
import { seriousFaults } from './accessible.ts';
import { startVideoPractice } from './video-practice.ts';

let here: Awaited<ReturnType<typeof startVideoPractice>>;
let main: Page;
let patient: Page;

beforeAll(async () => {
  if (missingTools.length) return;
  here = await startVideoPractice();
  main = await here.openAgenda();
});
// The hook also runs when the tools are missing, and here is then still undefined.
afterAll(() => here?.close());

/**
 * The default page is read at each call, so main may get its value after this line.
 */
const see = (text: string, on = main) => on.waitForSelector(`::-p-text(${text})`, { visible: true });
const press = async (page: Page, ...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/** Waits for somebody's moving picture in the call window. */
const shows = (call: Page, participant: string) =>
  call.waitForFunction(
    (id) => {
      // A width alone tells only that the size of the picture is known. The time must have passed
      // half a second too, so a picture that stands still at its start does not count.
      const video = document.querySelector<HTMLVideoElement>(`[data-participant="${id}"] video`);
      return video && video.videoWidth > 0 && video.currentTime > 0.5;
    },
    {},
    participant,
  );
/**
 * Read anew at each call, because the guests are invited only in the course of the first test.
 */
const guests = () => here.visit.video.guests as { id: number; token: string }[];

test.skipIf(missingTools.length)(
  'by keyboard, a doctor invites a patient and two relatives, and starts the call',
  async () => {
    await main.focus('::-p-aria(Autres actions)');
    await press(main, 'Enter');
    await main.waitForSelector('[role=menuitem]');
    // The entry is reached by counting, so one more entry above it in the menu would make these
    // keys open something else.
    await press(main, 'ArrowDown', 'ArrowDown', 'Enter');
    // The focus is on the patient's invitation.
    await main.waitForSelector('[role=dialog] button:focus::-p-text(Inviter)');
    await press(main, 'Enter');
    await see('Invitation envoyée');
    await main.waitForSelector('[role=dialog] button:focus::-p-text(Commencer)');
    for (const [name, email] of [
      ['Marc Muller', 'marc@example.lu'],
      ['Lea Muller', 'lea@example.lu'],
    ] as const) {
      await main.focus('[role=dialog] input[type=email]');
      await main.keyboard.type(email);
      await press(main, 'Tab');
      await main.keyboard.type(name);
      await press(main, 'Enter');
      await see(email);
      // The next address may be typed only once the field is empty, or it would be added to the
      // old one.
      await main.waitForFunction(() => !document.querySelector<HTMLInputElement>('input[type=email]')?.value);
    }
    // The patient is not counted: three people are invited by now, and the two relatives make 2 of
    // 8.
    await see('2 sur 8 invités');
    patient = await here.takePart(here.visit.video.token);
    await see('Un patient est en ligne');
    for (const { token } of guests()) await here.takePart(token);
    await main.focus('::-p-aria(Commencer la consultation vidéo)');
    await press(main, 'Enter');

    const call = await here.window('/video?call');
    await shows(call, 'patient');
    for (const { id } of guests()) await shows(call, `g${id}`);

    // Whoever would cancel it now is told.
    await main.bringToFront();
    await main.focus('::-p-aria(Autres actions)');
    await press(main, 'Enter');
    await main.waitForSelector('[role=menuitem]');
    await press(main, 'ArrowDown', 'ArrowDown', 'Enter');
    await main.locator('[role=dialog] button ::-p-text(Annuler la consultation vidéo)').click();
    await see('Muller Élise, Marc Muller, Lea Muller');
    // He leaves without confirming, because the next tests still need this call.
    await press(main, 'Escape', 'Escape');
    await main.waitForFunction(() => !document.querySelector('[role=dialog]'));
    await call.bringToFront();
  },
);

test.skipIf(missingTools.length)(
  'in the call he mutes, changes the camera and sends a guest away, while the record is open beside it',
  async () => {
    const call = await here.window('/video?call');
    await press(call, 'Enter');
    await call.waitForSelector('::-p-aria(Micro)[aria-pressed=false]');
    // The first Enter turns the microphone on again. The Tabs then go from that button to the
    // control that gives access to the camera's field.
    await press(call, 'Enter', 'Tab', 'Tab', 'Tab', 'Enter');
    await call.locator('input::-p-aria(Caméra)').click();
    await call.locator('[role=option]').click();
    await call.waitForFunction(() => document.querySelector<HTMLInputElement>('input:enabled')?.value);
    await shows(call, 'patient');

    await call.locator('button::-p-aria(Inviter quelqu’un)').click();
    await call.locator('::-p-aria(Retirer cet invité)').click();
    await see('1 sur 8 invités', call);
    // It stays dark, also if the other windows are made light now.
    expect(await seriousFaults(call, 'light')).toEqual([]);
    // The patient and two guests were shown, so without the one sent away two remain.
    await call.waitForFunction(() => document.querySelectorAll('[data-participant]').length === 2);

    await main.bringToFront();
    await main.locator('::-p-text(Ouvrir le dossier)').click();
    await main.waitForFunction(() => location.pathname !== '/calendar');
    await main.locator('nav button::-p-text(Appel vidéo)').click();
    // The agenda was brought to the front above, so the call window has the focus again only
    // through the button in the menu.
    await call.waitForFunction(() => document.hasFocus());
  },
);

test.skipIf(missingTools.length)(
  'nobody notices that the signalling server is away, and both hang up',
  async () => {
    const call = await here.window('/video?call');
    here.backend.calls.isAway = true;
    await new Promise((resolve) => setTimeout(resolve, 5_000));
    here.backend.calls.isAway = false;
    const isWhole = () =>
      call.evaluate(
        () =>
          document.querySelectorAll('[data-participant] video').length === 2 &&
          !document.querySelector('main [role=status]'),
      );
    // Twelve looks, a second apart, also catch a picture that is lost only after the server is
    // back.
    for (let second = 0; second < 12; second++) {
      expect(await isWhole()).toBe(true);
      await new Promise((resolve) => setTimeout(resolve, 1_000));
    }
    await call.locator('::-p-aria(Raccrocher)').click();
    await patient.waitForFunction(() => !document.querySelector('#doctor'));
    await main.waitForSelector('nav ::-p-text(Appel vidéo)', { hidden: true });
    expect(call.isClosed()).toBe(true);
  },
);
