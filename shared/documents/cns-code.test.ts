/*
 * Checks the text of the 2D code form by form, then that the drawn image carries the same text.
 * The second check renders the SVG in a real browser and hands a screenshot to the command-line
 * decoder dmtxread, so it needs both programs.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import puppeteer from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { type CnsCode, cnsCodeImage, cnsCodeText } from './cns-code.ts';

/**
 * The base that each case below overrides in part; unchanged, it is the certificate.
 */
const code: CnsCode = {
  form: 'DMCMAT01',
  software: 'soft',
  doctor: { code_prestataire: '12345678' },
  patient: { matricule: '1985031512345' },
  id: 'id',
  day: '2026-03-05',
};

// Fields keep their letter when they have no value, as in "U" and "M", while fields that a form
// doesn't use are left out whole. An explicit undefined id replaces the one in the base. The flag
// for no matricule hides even a stored number, but a matricule given for the form itself still
// wins over it.
test.each<[string, Partial<CnsCode>, string]>([
  ['a certificate', {}, 'DMCMAT01#AGIsoft#Uid#M1985031512345#P12345678#D20260305#NP1#V001'],
  [
    'an unpaid fee note',
    { form: 'DMMHRB01', pages: 3 },
    'DMMHRB01#AGIsoft#Uid#M1985031512345#P12345678#D20260305#Q0#NP3#AN0#AP0#V001',
  ],
  [
    'a paid fee note',
    { form: 'DMMHPID01', isPaid: true },
    'DMMHPID01#AGIsoft#Uid#M1985031512345#P12345678#D20260305#Q1#NP1#AN0#AP0#V001',
  ],
  [
    'a prescription',
    { form: 'DMOORT01', id: undefined },
    'DMOORT01#AGIsoft#U#M1985031512345#P12345678#D20260305#NP1#AN0#AP0#V001',
  ],
  ['compression garments', { form: 'DMOVC01' }, 'DMOVC01#U#M1985031512345#P12345678#D20260305#NP1#AN0#V001'],
  [
    'an authorisation request',
    { form: 'DMCMSS01', pages: 2 },
    'DMCMSS01#Uid#M1985031512345#P12345678#D20260305#NP2#V001',
  ],
  [
    'a patient without matricule',
    { patient: { matricule: '19850315001', no_matricule: 1 } },
    'DMCMAT01#AGIsoft#Uid#M#P12345678#D20260305#NP1#V001',
  ],
  [
    'another insured person',
    { patient: { no_matricule: 1 }, matricule: '1960' },
    'DMCMAT01#AGIsoft#Uid#M1960#P12345678#D20260305#NP1#V001',
  ],
])('the 2D code of %s', (_what, change, text) => {
  expect(cnsCodeText({ ...code, ...change })).toBe(text);
});

/**
 * If the program isn't installed, the status is null and the test is skipped instead of failing.
 */
const canDecode = spawnSync('dmtxread', ['--version']).status === 0;

test.runIf(canDecode)('a scanner reads from the drawn code what it says', async () => {
  const svg = String(cnsCodeImage(code));
  expect(svg).toContain('width:20mm;height:20mm');
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  // Registered right after the launch, so that the browser is closed even when a later step fails.
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  // 20 mm are about 76 CSS pixels, which fit in 120 along with the 20 pixel margin. The scale of 4
  // turns them into some 300 image pixels for the decoder.
  await page.setViewport({ width: 120, height: 120, deviceScaleFactor: 4 });
  await page.setContent(`<body style="margin:20px">${svg}`);
  const png = await page.screenshot();
  expect(execFileSync('dmtxread', ['-N1'], { input: png, encoding: 'utf8' })).toBe(cnsCodeText(code));
});
