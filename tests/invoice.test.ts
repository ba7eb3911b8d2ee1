import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { addDays, localDay, printedDay, printedShortDay, utcMoment } from '#shared/dates.ts';
import { type Application, startApplication } from './application.ts';
import { delayAnswersTo, failCallsOf, loseAnswerTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';
import { pressWithControl } from './tabs.ts';

const printer = testPrinter();

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await startApplication(addPractice);
  page = await application.openPage('/invoices/invoice-step-1');
  page.on('dialog', (leave) => leave.accept());
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const open = (path: string) => page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });
const openEntry = async () => {
  // Going to the address that is already open would be a reload, which keeps the patient.
  await open('/misc');
  await open('/invoices/invoice-step-1');
};
const press = async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/** Presses Enter once the button has the focus. */
const confirm = async (button: string) => {
  await page.waitForFunction(
    (name) => document.querySelector('button:focus')?.textContent?.includes(name),
    {},
    button,
  );
  await press('Enter');
};

const openRecord = async (surname: string) => {
  await open('/patients/patient-search');
  await page.keyboard.type(`${surname}\n`);
  await page.waitForSelector('textarea:focus');
};

const databaseFile = () => join(application.data, 'multi-corvan-tide', '90000001', 'db.db');
const invoices = () => {
  const db = new Database(databaseFile(), { readonly: true });
  try {
    return db.all<{ total: number; method: string | null; sent: number }>`
      SELECT total_amount AS total, payment_method AS method, mail_at IS NOT NULL AS sent FROM invoices`;
  } finally {
    db.connection.close();
  }
};

test('a known patient’s consultation is typed, paid in cash and printed without a mouse', async () => {
  printer.works();
  await page.keyboard.type('mul');
  await press('Enter');
  await see('rue Haute');
  await page.keyboard.type('c2\nc1\n');
  // Held too long, the key erases a code. The next press removes its act.
  await press('ArrowUp', 'ArrowUp');
  for (const _ of 'held') await page.keyboard.down('Backspace');
  await page.keyboard.up('Backspace');
  await press('Backspace', 'Enter', 'Enter');
  await confirm('Espèces');
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  const [sheet, ...others] = await printer.sheets();
  expect(others).toEqual([]);
  expect(sheet).toMatch(/Muller Élise.* C1 Consultation en cabinet 1 52,35 .*Pour acquit, le : \d/);
  expect(invoices()).toEqual([{ total: 5235, method: 'cash', sent: 0 }]);
});

test('acts that were typed before their page came are the ones that were meant, however soon the next key follows', async () => {
  await openEntry();
  await page.keyboard.type('thi');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  await page.evaluate(() => {
    const isTyped = new AbortController();
    const typeNext = ({ target }: Event) => {
      if (!(target as Element).matches('[data-field=code]')) return;
      isTyped.abort();
      setTimeout(() => document.execCommand('insertText', false, '2'));
    };
    addEventListener('input', typeNext, { signal: isTyped.signal });
  });
  await page.keyboard.type('\nc1\nc');
  await page.waitForSelector('[data-row="1"] [data-field=code]:focus');
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement).value.length === 2);
  const codes = await page.$$eval('input[data-field=code]', (fields) => fields.map(({ value }) => value));
  expect(codes.slice(0, 2)).toEqual(['C1', 'C2']);
  for (const _ of codes.slice(0, 2)) await page.locator('button[aria-label="Retirer cet acte"]').click();
});

test('a lost answer makes no second invoice, and what the printer refuses isn’t marked as sent', async () => {
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  await see('rue Basse');
  await page.keyboard.type('c1*e+c2');
  await press('Enter', 'ArrowUp', 'ArrowUp');
  // On the way back to the empty line, one ↓ too many bills no usual act, whether the key is held or pressed again.
  for (const _ of 'held') await page.keyboard.down('ArrowDown');
  await Promise.all([page.keyboard.up('ArrowDown'), page.keyboard.down('ArrowDown')]);
  await page.keyboard.up('ArrowDown');
  await press('Enter');
  await see('Non payé');
  await page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (frame) {
      send.call(this, frame);
      if (!String(frame).includes('add-facture-classique')) return;
      WebSocket.prototype.send = send;
      this.onmessage = null;
      this.close();
    };
  });
  await page.locator('button ::-p-text(Non payé)').click();
  await see('déjà enregistrée');
  // The unconfirmed write survives a reload, and pressing Enter out of habit overwrites nothing.
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  await see('109,94 €');
  await press('Enter');
  await page.waitForSelector('[role=alert]:focus ::-p-text(N° 2 du)');
  await press('Enter', 'Tab', 'Tab');
  await confirm('La corriger');
  await page.locator('button ::-p-text(Non payé)').click();
  await see('Terminer sans imprimer');
  await page.goBack();
  await see('N° 2 du');
  await page.locator('button ::-p-text(telle quelle)').click();

  printer.fails('no such printer');
  await confirm('Imprimer');
  await see('no such printer');
  expect(invoices().slice(1)).toEqual([{ total: 10994, method: null, sent: 0 }]);
  printer.works();
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  expect(invoices().slice(1)).toEqual([{ total: 10994, method: null, sent: 1 }]);
});

test.each([
  ['written', 'pas imprimée', 'Imprimer'],
  ['perhaps written', 'à vérifier', 'Ouvrir'],
])(
  'a bill that is %s once its user has gone on is named until its page is open',
  async (how, notice, button) => {
    await openEntry();
    await page.keyboard.type('thi');
    await press('Enter');
    await see('rue Basse');
    await page.keyboard.type('c1');
    await press('Enter', 'Enter');
    await see('Non payé');
    const letAnswersCome = await delayAnswersTo(page, 'add-facture-classique');
    if (how !== 'written') await loseAnswerTo(page, 'add-facture-classique');
    await page.locator('button ::-p-text(Non payé)').click();
    await page.locator('nav a[href="/misc"]').click();
    await page.waitForFunction(() => !document.querySelector('[data-patient-header]'));
    await letAnswersCome();
    await page.waitForSelector(`[role=alert] ::-p-text(${notice})`);
    await page.waitForSelector('[role=alert] ::-p-text(Thill Jos)');
    expect(new URL(page.url()).pathname).toBe('/misc');
    await page.locator(`[role=alert] button ::-p-text(${button})`).click();
    if (how !== 'written') await page.locator('button ::-p-text(L’imprimer telle quelle)').click();
    await see('Terminer sans imprimer');
    await page.waitForSelector(`::-p-text(${notice})`, { hidden: true });
  },
);

test('the arrow keys, Tab and Enter find the way to pay that was meant, also if they are pressed before it is there', async () => {
  const before = invoices().length;
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  await see('rue Basse');
  await page.keyboard.type('c1\n');
  const payBy = async (...keys: Parameters<typeof press>) => {
    await page.waitForSelector('[data-row="1"] [data-field=code]:focus');
    const letAnswersCome = await delayAnswersTo(page, 'get-open-direct-payments');
    await press('Enter', ...keys);
    await page.waitForFunction(() => location.pathname === '/invoices/invoice-classic-step2');
    await letAnswersCome();
  };
  // ↑ leads back to the acts, and an Enter too many pays nothing.
  for (const [focused, ...keys] of [
    ['Espèces', 'ArrowRight', 'ArrowUp', 'Enter'],
    ['Espèces', 'Enter'],
    ['Un autre paie', 'ArrowDown'],
  ] as const) {
    await payBy(...keys);
    await page.waitForSelector(`button:focus ::-p-text(${focused})`);
    await page.locator('a ::-p-text(Modifier les actes)').click();
  }
  // The ways to pay take no key from a search that was opened meanwhile, and have the focus once it closes.
  await page.waitForSelector('[data-row="1"] [data-field=code]:focus');
  const letThemCome = await delayAnswersTo(page, 'get-open-direct-payments');
  await press('Enter');
  await page.waitForFunction(() => location.pathname === '/invoices/invoice-classic-step2');
  await pressWithControl(page, 'k');
  const search = await page.waitForSelector('[role=dialog] input:focus');
  const interrupted = await search!.evaluateHandle((field) => {
    const events: string[] = [];
    field.addEventListener('blur', ({ type }) => events.push(type));
    return events;
  });
  await letThemCome();
  await see('Espèces');
  await page.keyboard.type('wey');
  expect(await interrupted.jsonValue()).toEqual([]);
  await press('Escape');
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  await page.locator('a ::-p-text(Modifier les actes)').click();
  // A page that comes by itself after its user has read that it has failed pays nothing either.
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  const reachServer = await failCallsOf(page, 'get-other-payers');
  await payBy('ArrowRight', 'ArrowRight', 'Enter');
  const retry = await page.waitForSelector('[role=alert] button');
  await reachServer();
  await retry!.evaluate((button) => (button as HTMLElement).click());
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  await page.locator('a ::-p-text(Modifier les actes)').click();
  expect(invoices()).toHaveLength(before);
  await payBy('Tab', 'ArrowRight', 'Enter');
  await see('Terminer sans imprimer');
  expect(invoices().slice(before)).toEqual([{ total: 5235, method: null, sent: 0 }]);
});

test('a direct payment that becomes a classic invoice is paid by the keys that were pressed meanwhile', async () => {
  const before = invoices().length;
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  await see('rue Basse');
  await page.keyboard.type('c1\n');
  await page.waitForSelector('[data-row="1"] [data-field=code]:focus');
  await page.keyboard.down('Control');
  await press('Enter');
  await page.keyboard.up('Control');
  // An Enter too many holds back no key of the direct payment.
  await press('Enter');
  const toClassic = await see('Faire une facture classique');
  const heard = await page.evaluateHandle(() => {
    const keys: string[] = [];
    document.addEventListener('keydown', ({ key }) => keys.push(key));
    return keys;
  });
  await press('ArrowRight');
  expect(await heard.jsonValue()).toEqual(['ArrowRight']);
  const letAnswersCome = await delayAnswersTo(page, 'get-open-direct-payments');
  await toClassic!.click();
  await press('ArrowRight', 'Enter');
  await letAnswersCome();
  await see('Terminer sans imprimer');
  expect(invoices().slice(before)).toEqual([{ total: 5235, method: 'card', sent: 0 }]);
});

test('a visit that is billed by one act and Enter is in the record, and a forgotten one gets its own day', async () => {
  const db = new Database(databaseFile());
  const visits = () =>
    db.all<{ data: string; day: string }>`SELECT data, date(created_at) AS day FROM consultation_data`;
  db.run`INSERT INTO settings (key, value) VALUES ('settings/footer-fast-invoice-type', 'Classicv2')`;
  await openRecord('weyden');
  await page.keyboard.type('Toux');
  await page.locator('button ::-p-text(C1)').click();
  await page.locator('button ::-p-text(Oui)').click();
  await see('Les actes et leurs prix sont des exemples');
  // The second press of a double click on the act, or on the answer, comes once its payment is there.
  await page.waitForSelector('button:focus ::-p-text(Espèces)');
  const second = { button: 'left', clickCount: 2 } as const;
  await page.mouse.down(second);
  await page.mouse.up(second);
  await confirm('Espèces');
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  expect(visits()).toEqual([{ data: expect.stringContaining('Toux'), day: localDay() }]);

  await openRecord('weyden');
  await page.keyboard.type('Contrôle');
  await see('Brouillon conservé');
  await page.close();
  db.run`UPDATE auto_savings SET begun_at = '2026-03-12 18:30:00'`;
  page = await application.openPage('/misc');
  await openRecord('weyden');
  await page.waitForSelector('nav [aria-label="Saisie en cours"]');
  await page.keyboard.down('Control');
  await press('s');
  await page.keyboard.up('Control');
  await confirm('Au 12/03/2026');
  await see('Consultation enregistrée');
  expect(visits()[1]).toEqual({ data: expect.stringContaining('Contrôle'), day: '2026-03-12' });
  await page.waitForSelector('nav [aria-label="Saisie en cours"]', { hidden: true });
  db.close();
});

test('a visit that is finished the next morning is billed under its own day, and what follows under today', async () => {
  const db = new Database(databaseFile());
  db.script(`
    INSERT INTO patients (id, title, surname, name, matricule, birth_date, address, insurance)
      VALUES (50, 'Monsieur', 'Faber', 'Luc', 1985031512499, '1985-03-15', 'rue Neuve', 'CNS');
    INSERT INTO auto_savings (patient_id, consultation_data_type_id, text, begun_at)
      VALUES (50, 1, 'Toux', '2026-05-31 18:30:00');
    INSERT INTO consultation_data (patient_id, data, created_at) VALUES (50, '{"1":"Toux"}', '2026-05-30 09:00:00');
  `);
  const bill = () => page.locator('::-p-aria([name="C1"][role="button"])').click();
  const seeAct = (act: string) =>
    page.waitForFunction((act) => document.querySelector('tbody tr')?.textContent?.startsWith(act), {}, act);
  await openRecord('faber');
  await bill();
  await confirm('Au 31/05/2026');
  await seeAct('31/05/2026C1');
  await confirm('Espèces');
  await see('Terminer sans imprimer');
  // The price of that day.
  expect(
    db.all`SELECT total_amount AS total, date(created_at) AS day FROM invoices WHERE patient_id = 50`,
  ).toEqual([{ total: 5195, day: utcMoment().slice(0, 10) }]);

  await openRecord('faber');
  await page.keyboard.type('Vaccin');
  await page.locator('button ::-p-text(Facturer autre chose)').click();
  await bill();
  // Asked once.
  await page.locator('button ::-p-text(Je sauvegarderai plus tard)').click();
  await seeAct(`${printedDay(localDay())}C1`);

  await open('/misc/invoice-tracking');
  await page.locator('input[aria-label=Date]').click({ count: 3 });
  await page.keyboard.type('30/05/2026\n');
  await see('09:00');
  await page.locator('td button[aria-label="Nouvelle facture"]').click();
  await see('Déjà facturé depuis le 30/05/2026');

  // Pre-invoices that were left when their visits were billed, after one of the day before.
  for (const [patient, day] of [
    [50, '2026-05-31'],
    [1, localDay()],
  ] as const) {
    for (const actDay of [addDays(day, -1), day]) {
      const act = { code: 'C1', tarif: '51,95', dateOfService: actDay };
      db.run`INSERT INTO invoices_preview (doctor_id, patient_id, created_at, data, total_amount)
        VALUES (1, ${patient}, ${`${actDay} 00:00:01`}, ${JSON.stringify([act])}, 5195)`;
      await open('/invoices/history');
      await page.locator('main ::-p-text(Préfacture)').click();
      await page.locator('aside button ::-p-text(Facturer)').click();
      if (actDay === day) break;
      await page.locator('button ::-p-text(Passer au paiement)').click();
      await confirm('Espèces');
      await see('Terminer sans imprimer');
    }
    const warning = await see(`Déjà facturé depuis le ${printedDay(day)}`);
    // Not "C1 ×2".
    expect(await warning!.evaluate(({ textContent }) => textContent)).toMatch(/C1$/);
    await page.locator('button[aria-label="Retirer cet acte"]').click();
  }
  db.close();
});

test('a bill whose visit is read late opens over nobody else’s page, and an act is of the day on which it is typed', async () => {
  const db = new Database(databaseFile());
  db.script(`INSERT INTO patients (title, surname, name, matricule, birth_date, address, insurance)
    VALUES ('Madame', 'Hoffmann', 'Anne', 1990062012398, '1990-06-20', 'rue Neuve', 'CNS')`);
  db.close();
  await openRecord('hoffmann');
  await page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (frame) {
      if (!/queue-patient-summaries(?!.*since)/.test(String(frame))) return send.call(this, frame);
      const readNow = () =>
        new Promise<void>((resolve) => {
          const { id } = JSON.parse(String(frame));
          this.addEventListener(
            'message',
            ({ data }) => JSON.parse(data).id === id && setTimeout(resolve, 100),
          );
          send.call(this, frame);
        });
      Object.assign(window, { readNow });
    };
  });
  await page.locator('button ::-p-text(C1)').click();
  await page.waitForFunction(() => 'readNow' in window);
  await page.locator('nav a[href="/misc"]').click();
  await page.waitForFunction(() => !document.querySelector('[data-patient-header]'));
  await page.evaluate(() => (window as unknown as { readNow(): Promise<void> }).readNow());
  expect(new URL(page.url()).pathname).toBe('/misc');

  await openEntry();
  await page.keyboard.type('hoffmann\n');
  await page.waitForSelector('[data-row="0"] [data-field=code]:focus');
  // The page stays open overnight.
  await page.evaluate(() => {
    const Today = window.Date;
    window.Date = new Proxy(Today, {
      construct: (_, given) =>
        new Today(...((given.length ? given : [Today.now() + 86_400_000]) as [number])),
    });
  });
  await page.keyboard.type('c');
  // Where a dialog that opens slowly looks for its first field.
  await page.waitForSelector('[data-row="0"] [data-autofocus]:focus');
  await page.keyboard.type('1\n');
  const typedOn = printedShortDay(addDays(localDay(), 1));
  await page.waitForFunction(
    (day) => document.querySelector<HTMLInputElement>('[data-field=dateOfService]')?.value === day,
    {},
    typedOn,
  );
  await page.locator('button[aria-label="Retirer cet acte"]').click();
});

test('43 acts of an accident before the index changed cost what they did then, on screen and on five sheets', async () => {
  await openEntry();
  await page.keyboard.type('mul');
  await press('Enter');
  await see('rue Haute');
  await press('ArrowLeft');
  await page.keyboard.type('31/5/26');
  await press('Enter');
  await page.keyboard.type(Array(43).fill('c1').join('+'));
  await press('Enter', 'Enter');
  await see('2\u202f233,85 €');
  await page.locator('button ::-p-text(Un autre paie)').click();
  await page.locator('[role=menuitem] ::-p-text(AAA)').click();
  await page.waitForSelector('[role=dialog] input');
  await page.keyboard.type('u 123 456 789');
  await press('Tab');
  await page.keyboard.type('30/5/26');
  await press('Enter');
  await confirm('Imprimer');
  await see('Enregistrer la consultation');
  const sheets = await printer.sheets();
  expect(sheets).toHaveLength(5);
  expect(sheets[0]).toMatch(
    /N° Accident : U123456789 Date Accident : 30\/05\/2026.* 31\/05\/26 C1 .* 51,95 /,
  );
  expect(sheets[4]).toMatch(/Total : 2233,85 /);
  expect(invoices().at(-1)).toEqual({ total: 223385, method: 'aaa', sent: 0 });
});

test('in the window, a usual visit asks for its kilometres, and another insurance pays more', async () => {
  for (const [path, choice] of [
    ['/settings/cns-other-settings', 'Majorer de 15'],
    ['/settings/invoice', 'Encaisser dans une fenêtre'],
  ] as const) {
    await open(path);
    await page.locator(`label ::-p-text(${choice})`).click();
    await page.waitForSelector(`label:has(input:checked) ::-p-text(${choice})`);
  }
  await press('F2');
  await page.waitForSelector('input[aria-label=Patient]:focus');
  await page.keyboard.type('weyden');
  await press('Enter');
  await see('RCAM');
  await page.keyboard.type('v1+k1\n12\n\n');
  await confirm('Espèces');
  await confirm('Imprimer');
  await page.waitForSelector('input[aria-label=Patient]:focus');
  expect(invoices().at(-1)?.total).toBe(9030 + 12 * 60);

  // On a patient's record, the new-invoice key bills that patient.
  await open('/invoices/history');
  await press('Enter');
  await page.locator('aside button ::-p-text(Weyden)').click();
  await see('Ses factures');
  await press('F2');
  await page.waitForSelector('[role=dialog] ::-p-text(Weyden)');
  await page.waitForSelector('[role=dialog] [data-field=code]:focus');
  await press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // The visit is billed: more takes a second click. One alone would bill one kilometre.
  await see('Déjà facturé');
  expect(await page.$('button ::-p-text(V1+K1)')).toBeNull();
  await page.locator('button ::-p-text(Facturer autre chose)').click();
  await page.locator('button ::-p-text(V1+K1)').click();
  await page.waitForSelector('[role=dialog] [data-row="1"] [data-field=number]:focus');
  // Where no distance service is set up, none has failed: nothing stops a single kilometre.
  await page.keyboard.type('\n\n');
  await page.waitForSelector('[role=dialog] button:focus ::-p-text(Espèces)');
});

test('the official list loads once it is put right, and a failed read of the indexes costs no act its price', async () => {
  const entry = page;
  await openEntry();
  await page.keyboard.type('thi');
  await press('Enter');
  await see('rue Basse');
  await page.keyboard.type('c1\n');
  await page.evaluate(() => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (frame) {
      send.call(this, String(frame).replace('get-cns-indexes', 'get-nothing'));
    };
  });

  page = await application.openPage('/settings/invoice');
  await page.locator('button ::-p-text(Charger la liste)').click();
  const file = join(application.data, 'list.csv');
  const load = async (coefficient: string) => {
    const head = 'version;2026-09\nvalable_depuis;01/09/2026\ncode;libelle;coefficient;nomenclature';
    writeFileSync(file, `${head}\nC1;Consultation;${coefficient};90`);
    await (await page.waitForSelector('input[type=file]'))?.uploadFile(file);
  };
  await load('vingt');
  await see('Ligne 4');
  await load('20');
  await see('Liste 2026-09, valable depuis le 01/09/2026');

  page = entry;
  await page.bringToFront();
  await see('les derniers connus restent utilisés');
  await page.waitForSelector('output ::-p-text(104,69 €)');
});
