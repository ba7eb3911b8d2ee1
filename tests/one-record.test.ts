import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { randomFrom } from '#shared/testing-random.ts';
import type { Application } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { served, startServer, startWorkstation } from './practice.ts';
import { pressWithControl } from './tabs.ts';

/**
 * Types into the real fields what screens/record/store/one-patient.test.ts does with their stores, which is much faster.
 * So this one only runs on request: VUZO_RECORD_STEPS=50
 */
const STEPS = Number(process.env.VUZO_RECORD_STEPS ?? 0);
const SEED = Number(process.env.VUZO_RECORD_SEED ?? 1);

let server: Application;
let workstation: Application;
beforeAll(async () => {
  if (!STEPS) return;
  const port = await freePort();
  server = await startServer(port);
  workstation = await startWorkstation(port);
});
afterAll(async () => {
  await workstation?.stop();
  await server?.stop();
});

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const visitField = '::-p-aria([name="Motif de la consultation"][role="textbox"])';

async function openRecord(computer: Application): Promise<Page> {
  const page = await computer.openPage('/patients/patient-search');
  await page.emulateFocusedPage(true);
  await page.keyboard.type('muller');
  await page.keyboard.press('Enter');
  await page.waitForSelector(visitField, { visible: true });
  await page.focus(visitField);
  return page;
}

test.runIf(STEPS)('two browsers and a workstation type one visit, and each word is stored once', async () => {
  const pages = [await openRecord(server), await openRecord(server), await openRecord(workstation)];
  const random = randomFrom(SEED);
  const words: string[] = [];
  const steps: Record<string, (page: Page) => Promise<unknown>> = {
    async type(page) {
      const word = `mot${words.length}fin`;
      words.push(word);
      await pressWithControl(page, 'End');
      await page.keyboard.type(`${random(2) ? '\n' : ' '}${word}`, { delay: random(40) });
    },
    save: (page) => pressWithControl(page, 's'),
    lose: (page) => loseAnswerTo(page, ['update-auto-saving', 'insert-consultation-data'][random(2)]!),
    async reload(page) {
      // Otherwise the browser asks before it leaves.
      await wait(500);
      await page.waitForFunction(() => !document.body.textContent.includes('Brouillon non enregistré'));
      await page.reload();
      await page.waitForSelector(visitField, { visible: true });
      await page.focus(visitField);
    },
  };
  const names = [...Object.keys(steps), 'type', 'type', 'type', 'save'];
  const taken: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const [at, name] = [random(3), names[random(names.length)]!];
    taken.push(`${at} ${name}`);
    // Two people type at the same moment.
    const other = name === 'type' && random(2) ? [steps.type!(pages[(at + 1) % 3]!)] : [];
    await Promise.all([steps[name]!(pages[at]!), ...other]);
    await wait(random(500));
  }
  const stored = () => {
    const db = new Database(join(server.data, 'multi-corvan-tide', served.code, 'db.db'));
    const visits = db.all<{ data: string }>`SELECT data FROM consultation_data WHERE deleted_at IS NULL`;
    const drafts = db.all<{ text: string }>`SELECT text FROM auto_savings`;
    db.close();
    return [
      ...visits.map(({ data }) => Object.values(parseConsultationData(data)).join('\n')),
      ...drafts.map(({ text }) => text),
    ];
  };
  const missing = () => words.filter((word) => !stored().join('\n').includes(word));
  for (let turn = 0; turn < 20 && missing().length; turn++) await wait(1000);
  const story = () => [taken.join(', '), ...stored()].join('\n\n');
  expect(missing(), story()).toEqual([]);
  const lines = stored().flatMap((text) => [...new Set(text.split('\n').filter((line) => line.trim()))]);
  expect(
    lines.filter((line, index) => lines.indexOf(line) < index),
    story(),
  ).toEqual([]);
});
