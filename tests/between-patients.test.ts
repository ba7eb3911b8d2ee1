/*
 * Types faster than the application can follow, and checks that each word, key and printout ends
 * up with the right patient. Keys are sent without waiting for the page, while answers, printouts
 * and questions are held back on purpose; `firstText` then tells whose record has the cursor and
 * exactly what it says. The tests share one application, one database and the `page` variable, and
 * run in order: texts typed in one are continued in the next, as when “Fièvre 🤒” becomes “Fièvre 🤒
 * le soir”. None of them can therefore be moved or run alone without giving it its own start.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { addAgenda, addAgendaPatient, addAppointment, inDatabase } from './agenda-practice.ts';
import { type Application, startApplication } from './application.ts';
import { delayAnswersTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';
import { pressWithControl } from './tabs.ts';

const doctor = '90000001';
const [muller, thill, weyden] = [1, 2, 3];
const printer = testPrinter();
let application: Application;
let page: Page;

// The `lp` program put here looks every 50 ms for a file named `paper` beside it and removes the
// file once found. One paper thus lets one print job through, and `print` decides when.
beforeAll(async () => {
  // It waits for its paper.
  printer.put(
    'lp',
    `standardInput();
    while (!fs.existsSync(__dirname + '/paper')) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
    fs.rmSync(__dirname + '/paper');`,
  );
  application = await startApplication((data) => {
    addPractice(data);
    addAgenda(data, doctor, { 1: 'Dr Anna Weber' });
    inDatabase(data, doctor, (db) => {
      // Agenda patient 11 is tied to Muller's card, so both visits below lead to her record. The
      // first is started in the first test, the second is kept for the test about tabs.
      addAgendaPatient(db, 11, 'Muller', 'Élise', muller);
      const visit = { person: 1, patient: 11, day: localDay(), length: 30 };
      addAppointment(db, { ...visit, id: 21, minute: 540 });
      addAppointment(db, { ...visit, id: 22, minute: 600 });
    });
  });
  page = await application.openPage('/calendar');
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

/** Doesn't wait for the record. */
async function choose(name: string): Promise<void> {
  // The search must have the focus before the name is typed, and a result must be there before
  // Enter. The option for a new patient also may contain the name, so it doesn't count as a
  // result. If the record left behind has an open visit, a question follows, which is left to the
  // caller.
  await pressWithControl(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(name);
  await page.waitForSelector(`[role=option]:not([value=new]) ::-p-text(${name})`);
  await page.keyboard.press('Enter');
}
/**
 * The comparison is exact, so a lost, doubled or misdirected character ends in a timeout. An empty
 * `text` checks that nothing strayed into the record.
 */
const firstText = async (patientId: number, text: string) => {
  await page.waitForSelector(`[data-patient-header="${patientId}"]`);
  await page.waitForFunction(
    (text) => document.querySelector<HTMLTextAreaElement>('textarea:focus')?.value === text,
    {},
    text,
  );
};
/** Takes the usual answer about the visit. */
async function answer(): Promise<void> {
  // Enter presses the button that has the focus. After a change of patient the text is still there
  // on return: “Toux” later grows into “Toux grasse”. After a bill the record starts empty.
  await page.waitForSelector('[role=dialog] button:focus');
  await page.keyboard.press('Enter');
}
async function startPaying(): Promise<void> {
  // A dialog that is still open could take the F2. The key then brings the question about the
  // visit, and after the answer the act goes into the first row. Enter on the empty second row
  // ends the list and leads to the choice of payment.
  await page.waitForSelector('[aria-modal=true]', { hidden: true });
  await page.keyboard.press('F2');
  await answer();
  await page.keyboard.type('c1\n');
  await page.waitForSelector('[data-row="1"] [data-field=code]:focus');
  await page.keyboard.press('Enter');
  await page.waitForSelector('button ::-p-text(Non payé)');
}
/**
 * Returns with the job still waiting for its paper, so the caller can go elsewhere before `print`
 * lets it finish.
 */
async function startPrinting(): Promise<void> {
  await startPaying();
  await page.locator('button ::-p-text(Non payé)').click();
  await page.waitForSelector('button:focus ::-p-text(Imprimer)');
  await page.keyboard.press('Enter');
}

/** Resolves once the application knows it. */
async function print(): Promise<void> {
  const sent = () =>
    inDatabase(
      application.data,
      doctor,
      (db) => db.all`SELECT 1 FROM invoices WHERE mail_at IS NOT NULL`.length,
    );
  // Counted before the paper is there, or a quick printout would already be included and the poll
  // would wait for one too many.
  const before = sent();
  printer.put('paper');
  await expect.poll(sent, { timeout: 60_000 }).toBe(before + 1);
}

test('what is typed right after a choice stands with the chosen patient, past a question', async () => {
  // A screen reader names the new focus only if it still finds the old one.
  await page.evaluate(() => {
    const old = () => document.body.shadowRoot!.querySelector('textarea');
    // Looks 100 ms after a record's text field gets the focus, and notes whether the earlier field
    // in the shadow root of the body still exists. The wait further down wants both: that it was
    // there then, and that it is gone in the end.
    const look = ({ target }: FocusEvent) =>
      (target as Element).matches('main textarea') &&
      setTimeout(() => Object.assign(window, { hadOldFocus: !!old() }), 100);
    document.addEventListener('focusin', look);
  });
  await page.locator('[data-queue-entry="21"] button ::-p-text(Commencer)').click();
  // Nothing waits for the record after the click, so these keys may come before its text field
  // exists.
  await page.keyboard.type('Toux');
  await firstText(muller, 'Toux');
  await page.waitForFunction(
    () => Reflect.get(window, 'hadOldFocus') && !document.body.shadowRoot!.querySelector('textarea'),
  );
  await choose('Thill');
  // As dictated or pasted text comes, without a key.
  await page.keyboard.sendCharacter('Fièvre 🤒');
  // The text was sent before this answer, and must neither be lost in the dialog nor stay with
  // Muller.
  await answer();
  await firstText(thill, 'Fièvre 🤒');
});

test('Enter comes before the result: what follows is for the patient whom it finds, or named if another search begins', async () => {
  // Holds back the results of the search until the returned function is called, so both Enters
  // below come before any patient is found.
  const letAnswersCome = await delayAnswersTo(page, 'search-practice-patients');
  await pressWithControl(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('muller\nRhume');
  await pressWithControl(page, 'k');
  await page.keyboard.type('thill\n le soir');
  await letAnswersCome();
  // “Rhume” was meant for the first search, which the second one overtook. It is shown in a
  // message instead of going into Thill's record.
  await page.waitForSelector('[role=alert] ::-p-text(Rhume)');
  await firstText(thill, 'Fièvre 🤒 le soir');
});

test('a bill that is printed takes nobody away who has gone on, and no key from the search', async () => {
  await startPrinting();
  // Thill's bill is still waiting for paper here. When it gets through, the window must stay with
  // Muller, and the cursor in her text.
  await choose('Muller');
  await page.keyboard.type(' grasse');
  await firstText(muller, 'Toux grasse');
  await print();
  await page.keyboard.type(' le soir');
  await firstText(muller, 'Toux grasse le soir');

  await startPrinting();
  await pressWithControl(page, 'k');
  await page.keyboard.type('thi');
  await print();
  // The finished printout does change the page behind the search this time. The “ll” typed
  // afterwards must still complete “thi”.
  await page.waitForFunction(() => location.pathname === '/patients/patient');
  await page.keyboard.type('ll');
  expect(await page.$eval('[role=dialog] input:focus', (search) => (search as HTMLInputElement).value)).toBe(
    'thill',
  );
  await page.keyboard.press('Escape');
  // Her visit ended with the bill, so the earlier “Toux grasse le soir” is gone from the field.
  await firstText(muller, '');
});

test('F2 is heard while the print of the invoice before is still being drawn', async () => {
  await page.keyboard.type('Fatigue');
  await startPaying();
  await page.evaluate(() => {
    const { pushState } = history;
    history.pushState = (...entry) => {
      // Puts the real function back before using it, so only the first change of address sends an
      // F2. The timer lets that change finish its own task first.
      history.pushState = pushState;
      history.pushState(...entry);
      const key = new KeyboardEvent('keydown', { key: 'F2', code: 'F2', bubbles: true });
      setTimeout(() => document.body.dispatchEvent(key));
    };
  });
  await page.locator('button ::-p-text(Non payé)').click();
  await page.waitForFunction(() => location.pathname === '/invoices/invoice-step-1');
  await page.keyboard.type('muller');
  // The whole name must be in the field: a letter typed before the field was ready may not be
  // missing.
  await page.waitForSelector('input[aria-label=Patient][value=muller]:focus');
  // Once more, where the next patient is asked for already.
  await page.keyboard.press('F2');
  await page.keyboard.type('thill');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  // The second F2 starts the field afresh, so it holds “thill” and not “mullerthill”.
  await page.waitForSelector('input[aria-label=Patient][value=thill]:focus');
  // And as soon as the page of the one who was chosen is drawn.
  await page.evaluate(() => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector('[data-patient-header]')) return;
      // Stops watching before the key is sent, since the key changes the page and would set this
      // off again. Key and text follow in the same task, which leaves the page no time in between.
      observer.disconnect();
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'F2', code: 'F2', bubbles: true }));
      document.execCommand('insertText', false, 'weyden');
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  await page.keyboard.press('Enter');
  await page.waitForSelector('input[aria-label=Patient][value=weyden]:focus');
  await choose('Muller');
  await firstText(muller, '');
});

test('what was typed for somebody who doesn’t come is named until the account closes', async () => {
  await page.keyboard.type('Vue');
  // The question about the visit comes a moment after the click, and waits for a search that is open by then.
  await page.evaluate(() => {
    // Click and Ctrl+K happen in one task, so the search opens before the question can.
    document.querySelector<HTMLElement>('nav a[href^="/calendar"]')!.click();
    const key = { key: 'k', code: 'KeyK', ctrlKey: true, bubbles: true };
    document.body.dispatchEvent(new KeyboardEvent('keydown', key));
  });
  // A timeout is the wanted result: for half a second, no question may push in front of the
  // search. It appears once Escape has closed the search.
  await expect(page.waitForSelector('[role=dialog] button:focus', { timeout: 500 })).rejects.toThrow();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog] button:focus');
  // Escape on the question means staying, so Muller's record comes back with its text.
  await page.keyboard.press('Escape');
  await firstText(muller, 'Vue');

  await choose('Thill');
  await page.waitForSelector('[role=dialog] button:focus');
  // The question keeps the focus if somebody searches again over it.
  await choose('Thill');
  await page.keyboard.type('Vertige');
  await page.waitForSelector('[role=dialog] button:focus');
  await page.keyboard.press('Escape');
  // Thill doesn't come after all, so the word meant for him is named in a message, and the keys
  // after it go to Muller again.
  await page.waitForSelector('[role=alert] ::-p-text(Vertige)');
  await page.keyboard.type(' hier');
  await firstText(muller, 'Vue hier');

  // The key of her own tab takes the question back, too.
  await choose('Thill');
  await page.keyboard.type('Migraine');
  await page.waitForSelector('[role=dialog] button:focus');
  // Muller has the first tab, so Ctrl+1 means staying with her, as Escape did.
  await pressWithControl(page, 'Digit1');
  await page.waitForSelector('[role=alert] ::-p-text(Migraine)');
  await page.keyboard.type(' soir');
  await firstText(muller, 'Vue hier soir');
  // Nobody is asked about a visit that is on its way.
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // With the answer to the save held back, the visit is neither open nor known to be saved while
  // the user leaves.
  const release = await delayAnswersTo(page, 'insert-consultation-data');
  await pressWithControl(page, 's');
  await page.locator('a[href="/leave"]').click();
  await expect(page.waitForSelector('[role=dialog]', { timeout: 500 })).rejects.toThrow();
  await release();
  await page.waitForSelector('main button ::-p-text(Dr Anna Weber)');
  // The messages about undelivered text must not outlast the account, where the next user could
  // read them.
  expect(await page.$('::-p-text(Vertige)')).toBeNull();
});

test('the key of a tab means whom the user has seen there, though another one takes it over', async () => {
  page = await application.openPage('/calendar');
  await choose('Thill');
  await page.keyboard.type('Soif');
  await firstText(thill, 'Soif');
  await choose('Weyden');
  await answer();
  await firstText(weyden, '');
  await page.locator('nav a[href^="/calendar"]').click();
  await page.waitForSelector('[data-queue-entry="22"]');
  // The key comes as soon as the tab has changed, quicker than anybody reads it.
  const pressed = page.evaluate(async () => {
    const strip = document.querySelector('nav:has([aria-pressed])')!;
    await new Promise<void>((resolve) => {
      // Resolves at the first change after which no title in the strip names Weyden, that is, once
      // the other visit has taken over the second tab. Ctrl+2 follows at once and must still lead
      // to Weyden.
      new MutationObserver(() => strip.querySelector('[title*=Weyden]') ?? resolve()).observe(strip, {
        childList: true,
        subtree: true,
        attributes: true,
      });
    });
    const key = { code: 'Digit2', key: '2', ctrlKey: true, bubbles: true };
    document.body.dispatchEvent(new KeyboardEvent('keydown', key));
  });
  await page.locator('[data-queue-entry="22"] button').click();
  await pressed;
  await page.keyboard.type('Vertige');
  await firstText(weyden, 'Vertige');

  // A second key replaces the question, and the record has its cursor all the same.
  for (let turn = 0; turn < 2; turn++) {
    // Each turn has to end with a focused question. The Enter after the loop then answers the one
    // that is left.
    await pressWithControl(page, 'Digit1');
    await page.waitForSelector('[role=dialog] button:focus');
  }
  await page.keyboard.press('Enter');
  await page.keyboard.type(' vive');
  await firstText(thill, 'Soif vive');

  // The wrong tab, and back before its page is drawn.
  await pressWithControl(page, 'Digit2');
  // No wait between the two keys, so Weyden's page has no time to appear, and the text belongs to
  // Thill.
  await pressWithControl(page, 'Digit1');
  await page.keyboard.type(' depuis hier');
  await firstText(thill, 'Soif vive depuis hier');
});

test('a key right after a dialog is heard, though the dialog still fades out', async () => {
  await pressWithControl(page, 'Digit2');
  await page.waitForSelector('[role=dialog] button:focus');
  await page.keyboard.press('Escape');
  // Comes right after Escape, without waiting for the dialog to disappear. The text is typed
  // before the new question is answered, and still has to arrive at Weyden.
  await pressWithControl(page, 'Digit2');
  await page.keyboard.type(' le soir');
  await answer();
  await firstText(weyden, 'Vertige le soir');
});

test('until the next patient comes, nothing is saved, billed or printed for the one before', async () => {
  // The window doesn't know Muller's card any more.
  await page.reload();
  await firstText(weyden, 'Vertige le soir');
  await page.keyboard.type(' et la nuit');
  await page.keyboard.press('F8');
  await page.keyboard.type('Tisane');
  await page.waitForSelector('main button ::-p-text(C1)');
  // After the reload Muller's card must be fetched again, and this keeps it from arriving. The
  // window is thus between two patients for as long as the test needs.
  const letCardCome = await delayAnswersTo(page, 'get-patient');
  await choose('Muller');
  await page.keyboard.type('Rhume');
  await page.waitForSelector('[aria-modal=true]', { hidden: true });
  // Save, print, F2 and both buttons are tried while Weyden's page may still be visible. None may
  // act on Weyden, now or once the card has come.
  await pressWithControl(page, 's');
  await pressWithControl(page, 'p');
  await page.keyboard.press('F2');
  for (const name of ['C1', 'Nouvelle facture']) await page.locator(`main button ::-p-text(${name})`).click();
  // The server is silent for longer than a page may take.
  await expect(page.waitForSelector('[role=dialog] button', { timeout: 12_000 })).rejects.toThrow();
  await letCardCome();
  // A saved visit would bring no question.
  await answer();
  await firstText(muller, 'Rhume');
});

test('an act that is typed on a bill that was left open doesn’t pay it, but an Enter after a look does', async () => {
  // Earlier bills were left unpaid, so the count starts at 0 and the last line can expect exactly
  // 1.
  const payments = () =>
    inDatabase(
      application.data,
      doctor,
      (db) => db.all`SELECT payment_method FROM invoices WHERE payment_method = 'cash'`.length,
    );
  const typeAct = async () => {
    // The cash button has the focus, so the Enter that ends “c1” would pay the bill if it were
    // taken as a press of that button.
    await page.waitForSelector('button:focus ::-p-text(Espèces)');
    // All at once, since a busy machine may take a second for each key.
    await Promise.all((['c', '1', 'Enter'] as const).map((key) => page.keyboard.press(key)));
    // Gives a mistaken payment a second to reach the database, since an immediate count could miss
    // it.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect(payments()).toBe(0);
  };
  page = await application.openPage('/calendar');
  await choose('Thill');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Soif');
  await startPaying();
  await typeAct();
  await choose('Weyden');
  await page.waitForSelector('textarea:focus');
  // Thill has the first tab of this new window, and his open bill comes back with the cash button
  // focused. The same typing has to be harmless on this way in, too.
  await pressWithControl(page, 'Digit1');
  await typeAct();
  // A lone Enter, more than a second after the bill appeared, does count as paying.
  await page.keyboard.press('Enter');
  await page.waitForSelector('button:focus ::-p-text(Imprimer)');
  expect(payments()).toBe(1);
});
