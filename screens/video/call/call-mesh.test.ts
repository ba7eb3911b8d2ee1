/*
 * Bundles the fixture in memory, loads it into a real browser and checks from outside how the
 * meshes connect, recover and part. The tests only call window.call in the page and poll its
 * reports, since connections take their time. The browser is shared, while each test gets a new
 * page and so an empty call.
 */
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { build, type Rolldown } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';

let browser: Browser;
let page: Page;
let script = '';

beforeAll(async () => {
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      rolldownOptions: { input: join(import.meta.dirname, 'call-mesh.fixture.ts') },
    },
  })) as Rolldown.RolldownOutput;
  // The first output is the entry chunk, which is all that gets loaded.
  script = built.output[0].code;
  browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
});
afterAll(() => browser.close());
beforeEach(async () => {
  page = await browser.newPage();
  await page.addScriptTag({ content: script, type: 'module' });
});

const enter = (id: string) => page.evaluate((id) => window.call.enter(id), id);
/**
 * The order counts: others are expected in the order in which this participant's mesh got to know
 * them.
 */
const sees = (id: string, ...others: string[]) =>
  expect
    .poll(() => page.evaluate((id) => window.call.states(id), id))
    .toEqual(others.map((other) => `${other} connected seen`));
/**
 * One number for each open connection, in kilobits; 0 means no cap.
 */
const sendsAt = (id: string, ...caps: number[]) =>
  expect.poll(() => page.evaluate((id) => window.call.caps(id), id)).toEqual(caps);

test('everybody sees everybody, and sends less the more there are', async () => {
  await enter('doctor');
  await enter('patient');
  await sees('doctor', 'patient');
  await sendsAt('doctor', 0);
  await enter('g5');
  await enter('g12');
  await sees('doctor', 'patient', 'g5', 'g12');
  await sees('g12', 'doctor', 'patient', 'g5');
  // Three remote participants fall into the row with 1200000 bits. After the two goodbyes below
  // one is left, and the cap goes.
  await sendsAt('doctor', 1200, 1200, 1200);

  const say = (to: string, from: string) =>
    page.evaluate(({ to, from }) => window.call.meshes.get(to)!.handleSignal({ t: 'bye', from }), {
      to,
      from,
    });
  await say('doctor', 'g5');
  await say('doctor', 'g12');
  await sendsAt('doctor', 0);
  await say('patient', 'doctor');
  expect(await page.evaluate(() => window.call.ended)).toEqual(['patient']);
});

test('a first offer that was lost is made again when the server is back', async () => {
  await page.evaluate(() => Object.assign(window.call, { isCut: true }));
  await enter('doctor');
  await enter('patient');
  // Time enough for the first offers to be made and dropped during the cut.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await page.evaluate(() => {
    window.call.isCut = false;
    // The doctor alone is told, since 'doctor' sorts before 'patient' and so is the one to
    // restart.
    window.call.sendRoster('doctor');
  });
  await sees('doctor', 'patient');
  await sees('patient', 'doctor');
});

test('a patient who loads the page anew is seen again', async () => {
  await enter('doctor');
  await enter('patient');
  await sees('doctor', 'patient');
  // Closing the mesh sends no 'bye', so the doctor still holds the old slot when the patient
  // enters again.
  await page.evaluate(() => window.call.meshes.get('patient')!.close());
  await enter('patient');
  await sees('patient', 'doctor');
  await sees('doctor', 'patient');
});

test('a call goes on while the first to return finds an empty roster', async () => {
  await enter('doctor');
  await enter('patient');
  await sees('doctor', 'patient');
  // A connected peer missing from the roster only gets a leave timer, which the full roster then
  // stops.
  await page.evaluate(() => window.call.sendRoster('doctor', []));
  await page.evaluate(() => window.call.sendRoster('doctor'));
  await sees('doctor', 'patient');
});
