import type { KeyInput, Page } from 'puppeteer-core';

export async function pressWithControl(page: Page, key: string): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(key as KeyInput);
  await page.keyboard.up('Control');
}

/** Types acts for a patient, which gives him a tab of his own. */
export async function beginInvoice(page: Page, name: string, acts: string): Promise<void> {
  await page.keyboard.press('F2');
  await page.waitForSelector('input[aria-label=Patient]:focus');
  await page.keyboard.type(`${name}\n`);
  await page.waitForSelector('[data-field=code]:focus');
  await page.keyboard.type(acts);
}
