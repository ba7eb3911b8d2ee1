/*
 * Plays through a dietitian's work with the CNS: sessions, memos, bills and reports. Cases are
 * written straight into the database with inDatabase, which also reads back what the pages stored.
 * The tests share one application and one page and depend on their order: the second expects the
 * session count that the first left behind. Each later test begins by going to the address it
 * needs.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import { addAgenda, addAgendaPatient, addAppointment, inDatabase } from './agenda-practice.ts';
import { type Application, startApplication } from './application.ts';
import { delayAnswersTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { pressWithControl } from './tabs.ts';

const dietitian = '90000001';
const [today, prescribed] = [localDay(), addDays(localDay(), -5)];
/**
 * The counts add up to 6, the total in the "0 / 6" and "1 / 6" awaited below.
 */
const acts = { ZD11: 1, ZD12: 1, ZD13: 4 };
let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication((data) => {
    addPractice(data);
    addAgenda(data, dietitian, { 1: 'Dr Anna Weber' });
    inDatabase(data, dietitian, (db) => {
      db.run`UPDATE doctors SET specialty_v2_text = 'Diététicien', bank_accounts = NULL`;
      db.run`DELETE FROM cns_index_history WHERE nomenclature = 39`;
      // An index of 50,00 and the title's rate of 88 lead to the amounts checked below: 44 for the
      // CNS and 6 for the patient, together 50.
      db.run`UPDATE cns_indexes SET cns_index = '50,00' WHERE nomenclature = 39`;
      // Every act is authorized as often as it was requested, so the title and the plan agree on
      // six sessions. The prescription lies five days back and the title runs for 300 more, which
      // keeps today within its dates.
      const title = {
        ...{ decision: 'ACC', titre: 'DIE202601010001', taux: 88, anomalies: [] },
        ...{ validFrom: prescribed, validTo: addDays(today, 300) },
        lines: Object.entries(acts).map(([code, count]) => ({ code, requested: count, authorized: count })),
      };
      const plan = Object.entries(acts).map(([code, count]) => ({ code, count }));
      // Patients 1 and 2 get a prescription and patient 3 none; the last test relies on that when
      // it expects a count of 0.
      for (const patient of [1, 2])
        db.run`
          INSERT INTO cns_ordonnances (patient_id, source, ordonnance_date, type_ordonnance, actes, status, reply)
          VALUES (${patient}, 'titre', ${prescribed}, 'TI', ${JSON.stringify(plan)}, 'ok', ${JSON.stringify(title)})`;
      addAgendaPatient(db, 11, 'Muller', 'Élise', 1);
      addAppointment(db, { id: 21, person: 1, patient: 11, day: today, minute: 0, length: 15 });
    });
  });
  page = await application.openPage('/calendar');
});
afterAll(() => application.stop());

/**
 * Looks anywhere on the page, whereas click below keeps to buttons in main unless another place is
 * given. Buttons of a dialog therefore need the second argument.
 */
const see = (text: string) => page.waitForSelector(`::-p-text("${text}")`);
const click = (text: string, within = 'main') => page.locator(`${within} button ::-p-text(${text})`).click();

test('a session is recorded in the queue, billed to the CNS, and its rest is paid by the patient', async () => {
  await see('0 / 6');
  await click('ZD11');
  await see('1 / 6');
  // Pressed here and released only after the payment choices have come up. Puppeteer marks a
  // second down without an up between as a repeat, just as a held key does in the browser.
  await page.keyboard.down('Enter');
  await click('Créer le mémoire');
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  // The key is still held: that pays nothing.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // "He will transfer it" isn't paid yet.
  expect(await page.$('[role=dialog] button ::-p-text(Virement)')).toBeNull();
  await click('Non payé', '[role=dialog]');
  await see('Mémoire n°');

  await page.goto(new URL('/healthnet?tab=factures', page.url()).href);
  await see('6,00');
  await click('Encaisser');
  await click('Virement', '[role=dialog]');
  await see('Les patients ont tout payé.');
  // With everything paid, the memo is looked for under Toutes, where its way of payment must show.
  await page.locator('main label ::-p-text(Toutes)').click();
  await see('Virement');

  // Merges one row of each table into a single object. The queries name no memo, which works
  // because there is just one, with one line, at this point.
  const stored = inDatabase(application.data, dietitian, (db) => ({
    ...db.get<object>`SELECT payment_method, paid_at, file_id FROM cns_memos`,
    ...db.get<object>`SELECT code, net, part FROM cns_memo_lines`,
  }));
  expect(stored).toEqual({
    ...{ payment_method: 'Virement', paid_at: today, file_id: null },
    ...{ code: 'ZD11', net: 44, part: 6 },
  });
});

test('another service is billed to the patient by keyboard alone, while a session is recorded elsewhere', async () => {
  await page.goto(new URL('/calendar', page.url()).href);
  await see('1 / 6');
  await page.keyboard.press('F2');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('thi');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog] input[type=checkbox]:focus');
  await page.keyboard.press('Space');
  // Records a session for the same patient in a second tab while the billing dialog stays open in
  // the first.
  const other = await application.openPage('/patients/patient-search');
  await other.waitForSelector('main input:focus');
  await other.keyboard.type('thi\n');
  await other.locator('main button ::-p-text(ZD11)').click();
  // The new tab has taken the front; the first must get it back before it can be worked by
  // keyboard again.
  await page.bringToFront();
  // The first tab isn't reloaded, so the open dialog has to take up the session from the other tab
  // by itself.
  await page.waitForSelector('[role=dialog] ::-p-text(Ordonnance du)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  // Her own act has her own price, also beside the example list.
  expect(await page.$('::-p-text(leurs prix sont des exemples)')).toBeNull();
  await page.keyboard.press('Enter');
  await see('Facture 1');

  const stored = inDatabase(
    application.data,
    dietitian,
    (db) => db.get<object>`SELECT patient_id, total_amount, payment_method FROM invoices`,
  );
  // Cash is the Espèces button that had the focus when Enter was pressed.
  expect(stored).toEqual({ patient_id: 2, total_amount: 7150, payment_method: 'cash' });
});

test('a memo of which the CNS’s reply says nothing stays sent, until she sends it again', async () => {
  const memos = inDatabase(application.data, dietitian, (db) => {
    const { id: file } = db.run`
      INSERT INTO cns_files (kind, direction, name, period, reference, state, sent_at, reply_at)
      VALUES ('FAC', 'up', 'F', ${today.slice(0, 7)}, 'A', 'replied', ${prescribed}, ${today})`;
    // Both memos belong to one file that has been answered. Number 50 has 44 paid; number 51 has
    // null, as the reply doesn't mention it.
    return [44, null].map((paid, at) => {
      const { id } = db.run`INSERT INTO cns_memos (number, patient_id, mode, memo_date, titre, taux, file_id)
        VALUES (${50 + at}, ${1 + at}, 'TP', ${today}, 'DIE202601010001', 88, ${file})`;
      db.run`INSERT INTO cns_memo_lines (memo_id, line_reference, line_date, code, brut, net, part, paid)
        VALUES (${id}, ${`${50 + at}-1`}, ${prescribed}, 'ZD11', 50, 44, 6, ${paid})`;
      return id;
    });
  });
  await page.goto(new URL('/healthnet?tab=memoires&segment=sent', page.url()).href);
  await see('Envoyé à la CNS');
  await page.locator('td button').click();
  await see('Décompte de');
  await click('Renvoyer', '[role=dialog]');
  await see('Renvoyer le mémoire n° 51');
  await click('La CNS ne l’a pas', '[role=dialog]');
  // The new state is awaited before the database is read, so the change is stored by then.
  await page.waitForSelector('[role=dialog] ::-p-text(À envoyer)');
  const waiting = inDatabase(application.data, dietitian, (db) =>
    db.all<{ id: number }>`SELECT id FROM cns_memos WHERE rejected_file_id IS NOT NULL`.map(({ id }) => id),
  );
  // slice(1) leaves the id of number 51: the paid memo must not be marked along with it.
  expect(waiting).toEqual(memos.slice(1));
});

test('problems that are recorded after a report’s first measure come into it, unless they are taken out', async () => {
  const field = (label: string) => `[role=dialog] ::-p-aria([name="${label}"][role="textbox"])`;
  // Loads the page anew each time, so the text returned comes from what is stored and not from a
  // form left open.
  const problemsIn = async (report: string) => {
    await page.goto(new URL('/healthnet?tab=ordonnances', page.url()).href);
    await page.locator('main tbody ::-p-text(Thill)').click();
    await page.locator(`[role=dialog] [role=tab] ::-p-text(${report})`).click();
    const problems = await page.waitForSelector(field('Problèmes associés'));
    return problems!.evaluate((text) => (text as HTMLTextAreaElement).value);
  };
  // Gives undefined as long as no report is stored. It is polled because the form saves without a
  // button being pressed.
  const stored = () =>
    inDatabase(application.data, dietitian, (db) =>
      JSON.parse(db.value<string>`SELECT reports FROM cns_ordonnances WHERE patient_id = 2` ?? '{}'),
    ).rap1;
  expect(await problemsIn('Rapport initial')).toBe('');
  await page.locator(field('Poids (kg)')).fill('80');
  await expect.poll(stored).toMatchObject({ poids: '80' });
  // Recorded behind the form's back, after the weight has already started the report: the problem
  // must still appear in it.
  inDatabase(
    application.data,
    dietitian,
    (db) => db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (2, 1, 'Diabète')`,
  );
  expect(await problemsIn('Rapport initial')).toBe('Diabète');
  await page.focus(field('Problèmes associés'));
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.press('Delete');
  // The emptied field has to be stored before the page is loaded again. The problem itself stays
  // recorded, so the final report still shows it, while the initial one keeps it out.
  await expect.poll(stored).toMatchObject({ poids: '80', assoc: '' });
  expect(await problemsIn('Rapport final')).toBe('Diabète');
  expect(await problemsIn('Rapport initial')).toBe('');
});

test('a click at the foot of a record does nothing while another patient comes', async () => {
  await page.goto(new URL('/patients/patient-search', page.url()).href);
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('weyden\n');
  await see('Nouvelle ordonnance');
  // Holds back the answers to get-patient until letCardCome is called. In between, Muller is
  // chosen but her card hasn't arrived, and the click falls into that gap.
  const letCardCome = await delayAnswersTo(page, 'get-patient');
  await pressWithControl(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('muller');
  await page.waitForSelector('[role=option] ::-p-text(Muller)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await click('Nouvelle ordonnance');
  await letCardCome();
  // The count is taken only once the new patient's header stands, when the held answer has been
  // worked in. An entry for patient 3 would mean that the click had reached the record being left.
  await page.waitForSelector('[data-patient-header="1"]');
  const count = inDatabase(
    application.data,
    dietitian,
    (db) => db.value`SELECT count(*) FROM cns_ordonnances WHERE patient_id = 3`,
  );
  expect(count).toBe(0);
});
