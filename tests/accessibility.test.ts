/*
 * Starts the application once, opens a demo patient, and checks its pages for serious
 * accessibility faults and for the names and suggestions a screen reader gets. All tests share one
 * browser page and run in order, so each begins by going to the path it needs. goTo changes the
 * page within the running application, and expectAccessible checks what is then shown in both
 * colour schemes.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { features } from '#screens/features.ts';
import { pagesOf } from '#screens/shell/feature.ts';
import { seriousFaults } from './accessible.ts';
import { type Application, startApplication } from './application.ts';

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await startApplication();
  page = await application.open();
  await page.locator('button ::-p-text(Try the demo)').click();
  // With a patient open, the pages about a patient have something to show.
  await page.locator('main input').setTimeout(90_000).fill('hoffmann');
  // Enter takes a suggestion, so the patient has to be listed first.
  await page.waitForSelector('[role=option] ::-p-text(Hoffmann)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-patient-header] ::-p-text(Hoffmann)');
  // During a transition, a check could measure colours halfway between two states.
  await page.addStyleTag({ content: '* { transition: none !important }' });
});
afterAll(() => application.stop());

// A window of its own has something to show only for what it was opened.
const paths = pagesOf(features)
  .filter(({ isWindow }) => !isWindow)
  .map(({ path }) => path)
  .filter((path) => !path.includes(':'));

test.each(paths)('%s has a page layout and no serious accessibility fault, light or dark', async (path) => {
  await goTo(path);
  await expectAccessible();
});

test('so has the help beside a page', async () => {
  await goTo('/misc');
  await page.locator('[data-help-button]').click();
  await page.waitForSelector('aside img');
  await expectAccessible();
  // The next tests use the same page, and keys they press shouldn't meet the help.
  await page.keyboard.press('Escape');
});

test('so have the payment and print steps, which only an invoice leads to', async () => {
  await goTo('/patients/patient');
  await page.waitForSelector('main [aria-keyshortcuts=F2]');
  // The focus shows that the page is ready for keys; F2 pressed earlier could be lost.
  await page.waitForSelector('textarea:focus');
  await page.keyboard.press('F2');
  await page.waitForSelector('[data-field=code]:focus');
  // Each "\n" is typed as the Enter key, so the code is followed by Enter twice.
  await page.keyboard.type('c1\n\n');
  await page.waitForSelector('fieldset button:focus');
  await expectAccessible();
  await page.keyboard.press('Enter');
  await page.waitForSelector('iframe[srcdoc]');
  await expectAccessible();
});

test('a screen reader finds the patient’s name around the buttons of his record, bill and visit', async () => {
  // The name of the nearest named group around an element, from its label or else from the element
  // that labels it. Undefined without such a group.
  const groupOf = (selector: string) =>
    page.$eval(selector, (element) => {
      const group = element.closest('[role=group][aria-label], [role=group][aria-labelledby]');
      return group?.ariaLabel ?? group?.ariaLabelledByElements?.[0]?.textContent;
    });
  // The test before ends on the patient's page. Going elsewhere first makes the next step a real
  // change, with a new layout for goTo to find.
  await goTo('/misc');
  await goTo('/patients/patient');
  await page.waitForSelector('textarea:focus');
  expect(await groupOf('main [aria-keyshortcuts=F2]')).toBe('Madame Hoffmann Julie');
  await page.keyboard.press('F2');
  await page.waitForSelector('[data-field=code]:focus');
  expect(await groupOf(':focus')).toBe('Madame Hoffmann Julie');

  await goTo('/calendar');
  const visit = await page.waitForSelector('[data-queue-entry]');
  expect(await visit!.evaluate(({ textContent }) => textContent)).toContain(
    await groupOf('[data-queue-entry] button'),
  );

  await goTo('/invoices/history');
  // Waits until the list is no longer busy, so that the row header is one of loaded data.
  const patient = await page.waitForSelector('[aria-busy=false] > [role=rowheader]');
  // A capital followed by small letters, accented ones included, as in "Hoffmann". An empty cell
  // wouldn't match.
  expect(await patient!.evaluate(({ textContent }) => textContent)).toMatch(/\p{Lu}\p{Ll}+/u);
});

test('a list of suggestions says what Enter takes, while one types and after an arrow key', async () => {
  // The focus stays in the field while aria-activedescendant names the marked option by its id.
  // Null if it names none, or one that isn't shown as selected.
  const marked = () =>
    page.$eval(':focus', (field) => {
      const option = document.getElementById(field.getAttribute('aria-activedescendant') ?? '');
      return option?.matches('[role=option][data-combobox-selected]') ? option.textContent : null;
    });
  await goTo('/misc');
  await goTo('/patients/patient');
  await page.locator('::-p-aria([name="Edit the record"])').click();
  await (await page.waitForSelector('[role=dialog] ::-p-aria([name="Health fund"])'))!.focus();
  // Selects the present text, so that typing replaces it.
  await page.$eval(':focus', (field) => (field as HTMLInputElement).select());
  await page.keyboard.type('cn');
  // Polled, since the suggestions may come only after the typing.
  await expect.poll(marked).toMatch(/CNS/);
  // One for the suggestions and one for the dialog, which leads to the question with "Discard".
  for (const key of ['Escape', 'Escape'] as const) await page.keyboard.press(key);
  await page.locator('[role=dialog] button::-p-text(Discard)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.waitForSelector('textarea:focus');
  await page.keyboard.press('F2');
  await page.waitForSelector('[data-field=code]:focus');
  await page.keyboard.type('consult');
  await expect.poll(marked).toMatch(/consultation/i);
  // Kept to prove that the arrow key moves the mark to another option, which has to match the
  // typed text too.
  const first = await marked();
  await page.keyboard.press('ArrowDown');
  await expect.poll(marked).not.toBe(first);
  expect(await marked()).toMatch(/consultation/i);
  await page.keyboard.press('Escape');
  await expect.poll(marked).toBeNull();

  // This list has no field: the keys go to the button that opened it.
  await goTo('/tasks');
  await page.locator('main button::-p-text(Filter)').click();
  await page.waitForSelector('[role=option]');
  await page.keyboard.press('ArrowDown');
  await expect.poll(marked).toBeTruthy();
  await page.keyboard.press('Escape');
  await expect.poll(marked).toBeNull();
});

/** Goes there as a link does. To load the application anew for each page takes several times as long. */
async function goTo(path: string): Promise<void> {
  await page.evaluate((path) => {
    // Marks the layout of the page being left, so that the wait below can't take it for the new
    // one.
    document.querySelector('main [data-layout]')?.setAttribute('data-left', '');
    // pushState fires no popstate itself, so the event is sent by hand for the application to
    // notice the new path.
    history.pushState(null, '', path);
    dispatchEvent(new PopStateEvent('popstate'));
  }, path);
  await page.waitForSelector('main [data-layout]:not([data-left])');
  await page.waitForNetworkIdle();
}

async function expectAccessible(): Promise<void> {
  // Comparing the joined list with an empty one makes a failure print the faults themselves.
  expect([...(await seriousFaults(page, 'light')), ...(await seriousFaults(page, 'dark'))]).toEqual([]);
}
