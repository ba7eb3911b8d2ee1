import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { testPkcs12 } from '#backend/doctors/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addDays, localDay, printedDay, printedShortDay } from '#shared/dates.ts';
import { directPayments, paymentModels } from '#stand-ins/cns/direct-payments.ts';
import { startSoapStandIns } from '#stand-ins/cns/soap.ts';
import type { Application } from './application.ts';
import { delayAnswersTo } from './lose-answer.ts';
import { startServer, startWorkstation } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
const cns = directPayments();
const soap = await startSoapStandIns(paymentModels(cns));
Object.assign(process.env, soap.settings);

let server: Application;
let workstation: Application;
let db: Database;
let page: Page;
beforeAll(async () => {
  const port = await freePort();
  [server, workstation] = await Promise.all([startServer(port), startWorkstation(port)]);
  db = new Database(join(server.data, 'multi-corvan-tide', '90000001', 'db.db'));
  // Without this number in the database, the first payment has to ask for it, which the first test
  // expects.
  db.run`UPDATE doctors SET health_id = ''`;
  page = await workstation.openPage('/settings/add-doctor-key');
  // A page with unsaved input may ask before it is left. An unanswered dialog would hold up the
  // navigation in open, so it is accepted.
  page.on('dialog', (leave) => leave.accept());
  const file = join(server.data, 'doctor.p12');
  writeFileSync(file, testPkcs12().file);
  await (await page.waitForSelector('input[type=file]'))!.uploadFile(file);
  await page.locator('input[type=password]').fill('secret');
  await press('Enter');
  await see('Le certificat est en place');
  printer.works();
});
afterAll(async () => {
  db.close();
  await Promise.all([workstation.stop(), server.stop(), soap.close()]);
  printer.remove();
});

const open = (path: string) => page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });
const press = (key: Parameters<Page['keyboard']['press']>[0]) => page.keyboard.press(key);
const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/**
 * Waits until the button is enabled, so a click isn't lost on one that is still blocked.
 */
const click = (text: string) => page.locator(`button:enabled ::-p-text(${text})`).click();
/** Presses Enter once somebody could have seen the button. */
async function confirm(button: string) {
  await isSeen(button, 300);
  await press('Enter');
}
async function isSeen(button: string, ms: number) {
  await page.waitForSelector(`button:focus ::-p-text(${button})`);
  // A frame callback runs before the painting, so the first timeout leads past it and the second
  // one counts the time from there. Counting at once would include time in which nobody could see
  // the button yet.
  await page.evaluate(
    (ms) => new Promise((seen) => requestAnimationFrame(() => setTimeout(() => setTimeout(seen, ms)))),
    ms,
  );
}
/**
 * The typed line break acts as Enter and submits the field, so this waits until the required field
 * has the focus.
 */
async function fill(text: string) {
  await page.waitForSelector('input:focus:required');
  await page.keyboard.type(`${text}\n`);
}
/**
 * Seeing the street proves that the right patient was chosen before the acts are typed. With empty
 * acts nothing is added, so the page shows what the draft still holds.
 */
async function enterActs(patient: string, street: string, acts: string) {
  await open('/misc');
  await open('/invoices/invoice-step-1');
  await page.keyboard.type(`${patient}\n`);
  await see(street);
  await page.waitForSelector('[data-field=code]:focus');
  if (acts) await page.keyboard.type(`${acts}\n`);
}
/**
 * Plain Enter goes on to classic billing, as the test of the unpaid invoice does; with Control it
 * starts the direct payment.
 */
async function payDirectly() {
  await page.keyboard.down('Control');
  await press('Enter');
  await page.keyboard.up('Control');
}
/**
 * Amounts are in cents, so 92,14 € is 9214, and marked is 1 as soon as a date of payment is
 * stored.
 */
const invoices = () =>
  db.all`SELECT is_pid AS direct, cns_amount AS cns, paid_by_cns_at IS NOT NULL AS marked FROM invoices`;

test('a workstation simulates, contests a line, validates and prints by keyboard', async () => {
  // The same act is entered twice on purpose: the second line is turned down as already billed,
  // which gives the test something to contest.
  await enterActs('mul', 'rue Haute', 'c1+c1');
  await payDirectly();
  await see('demande l’identifiant eSanté');
  await fill('9900000001');
  await see('Acte déjà mis en compte');
  await fill('Revenue le soir');
  await see('a reçu la contestation');
  await confirm('Simuler à nouveau');
  // The patient pays the rest in cash: 104,70 − 92,14 = 12,56, the amount expected on the printed
  // sheet.
  await see('La CNS paie 92,14 € sur 104,70 €');
  await confirm('Espèces');
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  expect((await printer.sheets())[0]).toMatch(/Muller Élise.*Part caisse de maladie : 92,14.*payée : 12,56/);
  expect(invoices()).toEqual([{ direct: 1, cns: 9214, marked: 1 }]);
});

test('a lost answer is settled, and typing the invoice again doesn’t pay it again', async () => {
  await enterActs('thi', 'rue Basse', 'c1');
  soap.next({ fault: 'SERVICE_UNAVAILABLE' });
  await payDirectly();
  await see('Le service de la CNS ne répond pas');
  await confirm('Réessayer');
  await see('La CNS paie');
  soap.next('cut');
  await confirm('Espèces');
  await see('La CNS a peut-être payé');
  await page.reload();
  await see('La CNS a peut-être payé');

  // What is typed until then stays to be billed.
  await enterActs('thi', 'rue Basse', 'c2');
  await payDirectly();
  await click('La CNS a payé');
  await click('l’imprimer');
  await click('Marquer payée sans imprimer');
  await see('Enregistrer la consultation');
  await enterActs('thi', 'rue Basse', '');
  const codes = await page.$$eval('input[data-field=code]', (fields) => fields.map(({ value }) => value));
  // The filter drops the empty line for the next act. C1 has left the draft with its settled
  // payment, and C2, typed meanwhile, has stayed.
  expect(codes.filter(Boolean)).toEqual(['C2']);
  // One payment from the first test and one from this: neither the second attempt nor the settling
  // may add another.
  expect([cns.payments.length, invoices().length]).toEqual([2, 2]);
});

test('acts whose payment is open aren’t billed classically, and leave the draft once it is settled', async () => {
  const before = invoices().length;
  await enterActs('thi', 'rue Basse', 'c1');
  await payDirectly();
  await see('La CNS paie');
  soap.next('cut');
  await confirm('Espèces');
  await see('La CNS a peut-être payé');

  // The acts are still in the draft while their payment is open, so the classic way is tried with
  // exactly these.
  await enterActs('thi', 'rue Basse', '');
  await click('Passer au paiement');
  await see('Ces actes sont d’une autre visite');
  await click('La CNS a payé');
  await see('La CNS a déjà payé une facture de ce patient');
  await enterActs('thi', 'rue Basse', '');
  await see('ils sont déjà facturés');
  expect(invoices().length).toBe(before + 1);
});

test('the CNS pays the day that was just typed, and a visit paid in another window only once that is said', async () => {
  const yesterday = addDays(localDay(), -1);
  const before = cns.payments.length;
  // This window gets its draft before the first one pays, so it still shows the state from before
  // that payment.
  const other = await workstation.openPage('/invoices/invoice-step-1');
  await other.keyboard.type('mul\n');
  await other.waitForSelector('[data-field=code]:focus');
  await other.keyboard.type('c1\n');

  await page.bringToFront();
  await enterActs('mul', 'rue Haute', 'c1');
  await press('ArrowUp');
  await press('ArrowLeft');
  // Neither value may be billed: 99/99 is no day, and the other one is tomorrow.
  for (const wrong of ['99/99', printedDay(addDays(localDay(), 1))]) {
    await page.keyboard.type(wrong);
    await payDirectly();
    await see(`${wrong}\u00a0» est à corriger`);
  }
  // The first five characters are day and month, without the year. The day that reaches the CNS
  // must nevertheless be the complete date of yesterday.
  await page.keyboard.type(printedDay(yesterday).slice(0, 5));
  await payDirectly();
  await page.waitForSelector(`[data-demo=simulated-act] ::-p-text(${printedShortDay(yesterday)})`);
  await confirm('Espèces');
  await see('La CNS a validé le paiement');
  expect(cns.paidDays.at(-1)).toBe(yesterday);

  // The helpers read this variable, so from here on they act on the other window, in the following
  // tests too. It must come to the front, as a browser may hold back the frames of a hidden page
  // that isSeen waits for.
  page = other;
  await page.bringToFront();
  await payDirectly();
  await confirm('Espèces');
  await see('a été facturé entre-temps');
  // The warning has to come before the request: so far only the first window's payment has
  // arrived.
  expect(cns.payments).toHaveLength(before + 1);
  await click('C’est une autre facture');
  await confirm('Espèces');
  await see('La CNS a validé le paiement');
  expect(cns.payments).toHaveLength(before + 2);
});

test('an unpaid classic invoice is converted from the history', async () => {
  await enterActs('thi', 'rue Basse', 'c2');
  await press('Enter');
  await click('Non payé');
  await click('Terminer sans imprimer');
  await open('/invoices/history');
  await page.locator('tbody ::-p-text(À envoyer)').click();
  await click('Convertir en paiement direct');
  await confirm('Espèces');
  await see('La CNS a validé le paiement');
  // The tests before this one leave 1 + 1 + 1 + 2 = 5 invoices, so the slice holds what was added
  // here. It must be a single row: converting changes the classic invoice instead of adding a
  // second one.
  expect(invoices().slice(5)).toMatchObject([{ direct: 1, marked: 0 }]);

  await open('/invoices/history');
  await page.locator('tbody ::-p-text(Attendue de la CNS)').click();
  await see('identifiantReponseSimulation');
  await click('Payé par CNS');
  await see('Paiement enregistré');
  expect(invoices().slice(5)).toMatchObject([{ marked: 1 }]);
});

test('who presses Enter impatiently sees the payment before he pays, and a failure before he leaves it', async () => {
  await enterActs('thi', 'rue Basse', 'c1');
  // Must be in place before the request is sent. The answer is then held back until the returned
  // function is called.
  const letSimulationCome = await delayAnswersTo(page, 'simulate-direct-payment');
  await payDirectly();
  // One Enter too many opens no classic payment in place of the direct one.
  await press('Enter');
  await page.waitForSelector('[role=status]:focus ::-p-text(La CNS calcule sa part)');
  await press('Enter');
  // Stored on the window, both times can be read by later evaluations. Each change of focus renews
  // the first one, so it ends up as the moment in which the payment button got the focus.
  await page.evaluate(() => {
    const times = Object.assign(window, { shownAt: 0, seenFor: 0 });
    document.addEventListener('focusin', () => {
      times.shownAt = Date.now();
    });
    // Enter on a focused button raises a click. Capturing it on the document notes the time before
    // the button's own handler runs, and once keeps the first click from being overwritten.
    const once = { capture: true, once: true };
    document.addEventListener(
      'click',
      () => {
        times.seenFor = Date.now() - times.shownAt;
      },
      once,
    );
  });
  await letSimulationCome();
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  soap.next({ fault: 'SERVICE_UNAVAILABLE' });
  const letPaymentCome = await delayAnswersTo(page, 'write-direct-payment');
  // Whoever goes on pressing pays all the same.
  while (!(await page.$('::-p-text(La CNS valide le paiement…)'))) await press('Enter');
  // For confirm, one Enter 300 ms after the painting is enough. Here Enter is pressed without a
  // pause, and the first click may come only after more than a second.
  expect(await page.evaluate(() => Reflect.get(window, 'seenFor'))).toBeGreaterThan(1000);
  await press('Enter');
  await letPaymentCome();
  // The Enter pressed during the payment must not have answered the failure: its button still has
  // to be there, with the focus.
  await page.waitForSelector('button:focus ::-p-text(Revenir à la simulation)');
  await press('Enter');
  await see('Rien n’a été payé');

  const before = cns.payments.length;
  // On a slow computer, an Enter that was pressed in the moment in which the payment came is handled later.
  await click('Revenir à la simulation');
  await isSeen('Espèces', 300);
  const shownAt = await page.evaluate(() => Reflect.get(window, 'shownAt'));
  const keyboard = await page.createCDPSession();
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 };
  // The protocol takes seconds, not milliseconds. The key is sent at least 300 ms after the
  // painting but bears a time 100 ms after the focus, like one that waited in the queue of a slow
  // computer.
  const timestamp = (shownAt + 100) / 1000;
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', text: '\r', timestamp, ...enter });
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
  // Gives a wrongly accepted Enter a second to show as a payment, before the count is compared.
  await isSeen('Espèces', 1000);
  expect(cns.payments).toHaveLength(before);
  await press('Enter');
  await see('La CNS a validé le paiement');
});

test('the name of the next patient is heard whole while the CNS is silent', async () => {
  await enterActs('thi', 'rue Basse', 'c1');
  const letSimulationCome = await delayAnswersTo(page, 'simulate-direct-payment');
  await payDirectly();
  await page.waitForSelector('[role=status]:focus ::-p-text(La CNS calcule sa part)');
  await press('Enter');
  await press('F2');
  // Typed before the page is painted, its Enter is none for a payment.
  await page.keyboard.type('mul\n');
  await see('rue Haute');
  // The answer is released only now, so the patient above was found while the simulation was still
  // pending.
  await letSimulationCome();
});
