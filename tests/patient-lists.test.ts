import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, startApplication } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

const DOCTOR = '90000001';

const click = (page: Page, label: string) => page.locator(`main button ::-p-text(${label})`).click();
/** Spaces before colons don't break on screen. */
const shows = (page: Page, text: string) =>
  page.waitForFunction(
    (wanted) => document.querySelector<HTMLElement>('main')?.textContent.replace(/\s/g, ' ').includes(wanted),
    {},
    text,
  );

test('a spreadsheet with its columns in odd order updates 300 telephones, creates nobody twice, and is undone', async () => {
  const application = await startApplication(addDoctor);
  const open = () =>
    new Database(join(application.data, 'multi-corvan-tide', DOCTOR, 'db.db'), { readonly: true });
  const cards = () => {
    const db = open();
    const rows = db.all<{ phone: string }>`SELECT surname, name, matricule, phone FROM patients ORDER BY id`;
    db.close();
    return rows;
  };
  try {
    const people = Array.from({ length: 300 }, (_, index) => ({
      matricule: withCheckDigits(`19${50 + (index % 50)}0101${100 + index}`),
      surname: `Muller${String.fromCharCode(97 + (index % 26))}`,
      name: `Anna${String.fromCharCode(97 + Math.floor(index / 26))}`,
    }));
    const write = (name: string, phone: (index: number) => string, more = '') => {
      const rows = people.map((one, index) => [phone(index), one.name, one.matricule, one.surname].join(';'));
      const file = join(application.data, name);
      writeFileSync(file, `Portable;Prénom;Matricule;Nom\n${rows.join('\n')}\n${more}`);
      return file;
    };
    const page = await application.openPage('/settings/patients-xls-import');
    const choose = async (path: string) => {
      const input = (await page.waitForSelector('main input[type=file]')) as ElementHandle<HTMLInputElement>;
      await input.uploadFile(path);
      await page.waitForFunction(() => !document.querySelector('main button[disabled]'));
      await click(page, 'Lire la liste');
    };
    await choose(write('old.csv', (index) => `621${100_000 + index}`));
    await click(page, 'Importer (300)');
    await shows(page, 'Créés : 300');
    // Whoever misses the answer finds it later.
    await page.reload({ waitUntil: 'networkidle0' });
    await shows(page, 'Créés : 300');
    await click(page, 'Terminer');
    const before = cards();
    expect(before).toHaveLength(300);

    await page.locator('main a ::-p-text(Patients d’un tableur)').click();
    const twice = `691999999;Jos;${withCheckDigits('19900202101')};Weber\n`.repeat(2);
    await choose(write('new.csv', (index) => `691${100_000 + index}`, twice));
    await click(page, 'Importer (301)');
    await shows(page, 'Créés : 1 · Modifiés : 300');
    expect(cards()).toHaveLength(301);
    expect(cards().every(({ phone }) => phone.startsWith('691'))).toBe(true);

    await click(page, 'Annuler l’import');
    await page.locator('[role=dialog] button ::-p-text(Annuler l’import)').click();
    await shows(page, 'Seulement les patients');
    expect(cards()).toEqual(before);
  } finally {
    await application.stop();
  }
});

test('from a workstation, a Doctena list completes e-mail addresses, no child gets a parent’s record, and it is undone', async () => {
  const port = await freePort();
  const server = await startServer(port);
  const workstation = await startWorkstation(port);
  const cards = () => {
    const file = join(server.data, 'multi-corvan-tide', served.code, 'db.db');
    const db = new Database(file, { readonly: true });
    const rows = db.all<{ surname: string; email: string | null }>`SELECT * FROM patients ORDER BY id`;
    db.close();
    return rows;
  };
  try {
    const before = cards();
    const accounts = join(workstation.data, 'patients.csv');
    writeFileSync(
      accounts,
      `id,lastName,firstName,birthday,mobile,email
1,Thill,Jos,07/11/1962,621000002,jos.thill@gmial.com
2,Thill,Tom,04/03/2015,621000002,jos.thill@gmail.com
3,Muller,Elise,15/03/1985,621000001,accueil@clinic.example`,
    );
    const appointments = join(workstation.data, 'appointments.csv');
    writeFileSync(
      appointments,
      'practicePatient,status,patientName\n1,CONFIRMED,\n2,ARCHIVED,\n3,CONFIRMED,',
    );

    const page = await workstation.openPage('/misc/import');
    await page.locator('main a ::-p-text(Patients de Doctena)').click();
    await page.waitForFunction(() => document.querySelectorAll('main input[type=file]').length === 2);
    const inputs = (await page.$$('main input[type=file]')) as ElementHandle<HTMLInputElement>[];
    await inputs[0]!.uploadFile(accounts);
    await inputs[1]!.uploadFile(appointments);
    await page.waitForFunction(() => !document.querySelector('main button[disabled]'));
    await click(page, 'Lire la liste');
    // The child has no card yet, and isn't taken for his father.
    await shows(page, 'Nouveaux1');
    await page.locator('main ::-p-text(Seulement les adresses e-mail)').click();
    await click(page, 'Importer (1)');
    await shows(page, 'Créés : 0 · Modifiés : 1');
    const emails = ['elise.muller@post.example', 'jos.thill@gmail.com', null];
    expect(cards().map(({ email }) => email)).toEqual(emails);

    await click(page, 'Annuler l’import');
    await page.locator('[role=dialog] button ::-p-text(Annuler l’import)').click();
    await shows(page, 'Seulement les patients');
    expect(cards()).toEqual(before);
  } finally {
    await workstation.stop();
    await server.stop();
  }
});
