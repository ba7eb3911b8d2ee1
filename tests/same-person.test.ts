/*
 * Plays through what happens when a colleague in the same data folder has a patient under a longer
 * first name, "Marie Claire" for "Marie", with the same matricule. Each test starts an application
 * of its own, with the doctors' databases filled beforehand, and stops it when it finishes. The
 * first two let the colleague's card be read; the last two use `withUnreadableCard`, where it
 * can't be, so that what was typed has to be enough for a new card.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { addAgenda, inDatabase } from './agenda-practice.ts';
import { addDoctor, startApplication } from './application.ts';

/**
 * The card that the tests start from. The colleague's card is a copy with another `name`, so the
 * matricule, surname and phone agree and just the first name differs.
 */
const marie = { title: 'Madame', surname: 'Weber', name: 'Marie', matricule: '1893120105732', phone: '4711' };

test('a record asks once whether a colleague’s "Marie Claire" is Marie, then shows what she noted', async () => {
  const application = await startApplication((data) => {
    for (const [code, card] of [
      [addDoctor(data), marie],
      [addDoctor(data, '90000002', 'Dr Marc Thill'), { ...marie, name: 'Marie Claire' }],
    ] as const) {
      const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
      const id = writeCard(db, null, card);
      // Compares the objects themselves, not their contents: the first doctor's card is `marie`,
      // the second a spread copy. So the note goes to the colleague alone, and finding it in
      // Marie's record proves that it came from there.
      if (card !== marie)
        db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${id}, 3, 'Latex')`;
    }
    closeAllDatabases();
  });
  // Registered as soon as the application runs, so that it is stopped even if a later step of the
  // test fails.
  onTestFinished(() => application.stop());
  const page = await application.openPage('/patients/patient-search');
  await page.locator('input[placeholder^="Nom, matricule"]').fill('weber');
  await page.locator('[role=option] ::-p-text(Marie)').click();
  await page.locator('button ::-p-text(Est-ce la même personne)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Marie Claire)');
  await page.locator('[role=dialog] button ::-p-text(Oui, la même)').click();
  // Once answered, the question must go away; the colleague's note then shows up without a reload
  // of the page.
  await page.waitForSelector('button ::-p-text(Est-ce la même personne)', { hidden: true });
  await page.waitForFunction(() =>
    [...document.querySelectorAll('textarea')].some(({ value }) => value.includes('Latex')),
  );
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a new patient whom a colleague has under a longer name gets a card from what was typed', async () => {
  const application = await startApplication((data) => {
    addDoctor(data);
    const code = addDoctor(data, '90000002', 'Dr Marc Thill');
    const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
    writeCard(db, null, { ...marie, name: 'Marie Claire' });
    closeAllDatabases();
  });
  onTestFinished(() => application.stop());
  const page = await application.openPage('/patients/patient-search');
  // Nobody here is called "zz", so the dialog has to be filled field by field below, and the
  // matricule is what ties the new patient to the colleague's.
  await page.locator('input[placeholder^="Nom, matricule"]').fill('zz');
  await page.locator('[role=option] ::-p-text(Nouveau patient)').click();
  await page.locator('[role=dialog] select').fill('Madame');
  const fields = { Nom: marie.surname, Prénom: marie.name, Matricule: marie.matricule };
  for (const [label, value] of Object.entries(fields))
    await page.locator(`[role=dialog] ::-p-aria([name="${label}"][role="textbox"])`).fill(value);
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.locator('[role=alert] button ::-p-text(C’est la même personne)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('h1 ::-p-text(Marie)');
});

test('a caller whose card only a colleague may read is entered into the agenda as he was typed', async () => {
  const application = await withUnreadableCard();
  const page = await application.openPage('/calendar');
  await page.keyboard.press('n');
  await page.waitForSelector('[name=patient]:focus');
  await page.keyboard.type('weber marie');
  await page.keyboard.press('Enter');
  await page.locator('[name=phone]').fill(marie.phone);
  await page.locator('[name=matricule]').fill(marie.matricule);
  await page.keyboard.press('Enter');
  await page.locator('[role=alert] button ::-p-text(Utiliser cette fiche)').click();
  await page.waitForSelector('[name=matricule]', { hidden: true });
  // The surname is in capitals and the first name is as it was typed. "WEBER Marie Claire" would
  // fail here, as it would mean that the colleague's card had been used for the name.
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('[name=patient]')?.value === 'WEBER Marie',
  );
});

test('a new relative whose card only a colleague may read gets one from what was typed', async () => {
  const application = await withUnreadableCard();
  const page = await application.openPage('/patients/patient-search');
  const press = (key: 'Tab' | 'Enter') => page.keyboard.press(key);
  // Fills a card dialog from its first field on, one text and one Tab per field, so a text's
  // position decides where it goes. An empty text skips a field: in the second call below, three
  // of them follow "ma", and the matricule lands in the fifth field. Waiting for the focused
  // select keeps the first keys from getting lost while the dialog opens.
  const typeFields = async (...texts: string[]) => {
    await page.waitForSelector('[role=dialog] select:focus');
    for (const text of texts) {
      await page.keyboard.type(text);
      await press('Tab');
    }
  };
  await page.locator('[role=option] ::-p-text(Nouveau patient)').click();
  await typeFields('ma', 'Wagner', 'Zoé', '', '', '1/2/20');
  await page.locator('::-p-aria(Ajouter un proche)').fill('weber marie');
  await page.locator('[role=option] ::-p-text(weber marie)').click();
  await page.locator('button ::-p-text(Créer une fiche)').click();
  await page.waitForSelector('::-p-text(Nouveau proche)');
  // The surname and first name are skipped because they were already typed into the search for the
  // relative.
  await typeFields('ma', '', '', '', marie.matricule);
  await press('Enter');
  await page.locator('[role=alert] button ::-p-text(Utiliser cette fiche)').click();
  // The focus moves to the select for the relation, so "pa" chooses an option there by its first
  // letters.
  await page.waitForSelector('select[aria-label^="Lien de WEBER"]:focus');
  await page.keyboard.type('pa');
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('h1 ::-p-text(Zoé)');
  // Reads the first doctor's own database: one relation, joined to a patient in the same database,
  // shows that the relative got a card there and not just a reference to the colleague's.
  const relatives = inDatabase(
    application.data,
    '90000001',
    (db) => db.all`SELECT surname FROM patient_relations JOIN patients ON patients.id = related_patient_id`,
  );
  expect(relatives).toEqual([{ surname: 'WEBER' }]);
});

/** A colleague has Marie under a longer name, and lets only his own users read his cards. */
async function withUnreadableCard() {
  // Made before the start, since the callback that fills the data folder doesn't await anything.
  const marc = await makeVerifier('marc', newMethod());
  const application = await startApplication((data) => {
    const own = addDoctor(data);
    addAgenda(data, own, { 1: 'Dr Anna Weber' });
    const code = addDoctor(data, '90000002', 'Dr Marc Thill');
    const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
    // This user is what closes the cards to others. The colleague in the earlier tests has no such
    // row, and there his cards can be compared.
    db.run`INSERT INTO users (password, is_admin, denied_permissions) VALUES (${marc}, 1, '[]')`;
    writeCard(db, null, { ...marie, name: 'Marie Claire' });
    closeAllDatabases();
  });
  onTestFinished(() => application.stop());
  return application;
}
