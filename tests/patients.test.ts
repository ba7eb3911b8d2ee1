/*
 * Drives a browser through the patient pages of one running application, mostly by keyboard, and
 * checks what the pages then show or what the doctors' databases then hold. The seeding writes two
 * doctors' databases, which share one patient, and the tests then work on that same data. Their
 * order therefore matters: a surname corrected early is the one searched for later, and a payer
 * added in one test is renamed in the next. The waits for text, focus or a closed dialog serve as
 * assertions too, because they throw when nothing comes.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';

/**
 * The card from which the others are spread, so a field changed here reaches Ana and the Berg
 * family unless they set their own. The number begins with the birth date, and the pages show it
 * in groups, as 1985 07 14 12341.
 */
const jean = {
  title: 'Monsieur',
  surname: 'Müller',
  name: 'Jean',
  matricule: '1985071412341',
  phone: '+352 621 123 456',
  country: 'Luxembourg',
};
/**
 * The phone is emptied because the first test searches for "621 123" and expects Jean. The number
 * is still Jean's here, and the seeding replaces it in both of her cards.
 */
const ana = { ...jean, title: 'Madame', surname: 'Reuter', name: 'Ana', phone: '' };

/**
 * Eva's mother lives elsewhere. Her husband's card is an old one, with the number behind the street. Their son bears his
 * name.
 */
const family = [
  { name: 'Eva', birthDate: '1971-01-01', address: 'rue Haute', houseNumber: '4', city: 'Diekirch' },
  { name: 'Lea', birthDate: '1941-01-01', address: 'rue du Pont', houseNumber: '7', city: 'Ettelbruck' },
  { name: 'Tom', birthDate: '1970-01-01', address: 'rue Haute, 4', city: 'Diekirch' },
  { name: 'Tom', birthDate: '2001-01-01', address: 'rue Haute', houseNumber: '4', city: 'Diekirch' },
].map((card) => {
  // Eight digits of birth date and five zeros make thirteen: 1971-01-01 becomes 1971010100000. The
  // two Toms differ in birth date and so in number, and noMatricule marks these as no national
  // numbers.
  const matricule = `${card.birthDate.replaceAll('-', '')}00000`;
  // The card comes last, so its own fields win over Jean's. The title is not overridden, which is
  // why Eva's record is later announced as "Monsieur Berg Eva".
  return { ...jean, surname: 'Berg', phone: '', matricule, noMatricule: true, ...card };
});

/** A record page that shows the card's contact lines and relatives. */
const block = { component: 'patientInfo', height: 100, fields: ['email', 'additionalPhone'] };
const layout = { columns: [{ width: 100, items: [block] }] };

/**
 * One instance for all the tests below, so whatever a test leaves behind is there for those after
 * it.
 */
let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => {
    // The keys are the codes that addDoctor returns. Jean stands in both doctors' databases under
    // the same number, which lets a later test see a correction pass from one doctor to the other.
    const cards = {
      [addDoctor(data)]: [
        jean,
        // Written twice by an import.
        { ...ana, matricule: '1990010112385' },
        { ...ana, matricule: '1990010100000', noMatricule: true, birthDate: '1990-01-01' },
        ...family,
      ],
      [addDoctor(data, '90000002', 'Dr Marc Thill')]: [jean],
    };
    for (const [code, written] of Object.entries(cards)) {
      const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
      for (const card of written) writeCard(db, null, card);
      // Pairs Eva with Lea and with both Toms, so three rows are written. Marc Thill's database
      // has no Eva, and there the same statement inserts nothing.
      db.run`INSERT INTO patient_relations (patient_id, related_patient_id, relation_type)
        SELECT eva.id, relative.id, 'other' FROM patients AS eva, patients AS relative
        WHERE eva.name = 'Eva' AND relative.name IN ('Lea', 'Tom')`;
      // An UPDATE changes a row that is there and adds none, so the layout key has to exist in the
      // settings by now.
      db.run`UPDATE settings SET value = ${JSON.stringify(layout)} WHERE key = 'patientLayoutConfig'`;
    }
    // The seeding opened these connections in the test process, and they are let go once the cards
    // are written.
    closeAllDatabases();
  });
});
afterAll(() => application.stop());

/**
 * Focus stays in the search field while the arrows move through the list, so the marked option is
 * known by the id in this attribute. The function runs inside the page and can use nothing from
 * this module.
 */
const toldOption = (field: Element) => field.getAttribute('aria-activedescendant');

/** What a secretary does without letting go of the keyboard. */
const byKeyboard = (page: Page) => ({
  // Each key is awaited before the next, so a Tab has been sent before the Enter that relies on
  // it.
  press: async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
    for (const key of keys) await page.keyboard.press(key);
  },
  type: (text: string) => page.keyboard.type(text),
  /** Where the Tab key leads in the end. */
  at: async (name: string, role = '') =>
    (await page.waitForSelector(`::-p-aria([name="${name}"]${role && `[role="${role}"]`})`))!.focus(),
  // Control is released before the text, or the letters would count as shortcuts. The wait for the
  // focused field keeps the first letters from going to whatever had the focus before.
  search: async (text: string) => {
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.waitForSelector('[role=dialog] input[placeholder^="Nom, matricule"]:focus');
    await page.keyboard.type(text);
  },
  // Rejects at Puppeteer's timeout when the text doesn't become visible, so a bare call is an
  // assertion.
  sees: (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true }),
  /** Nobody fits all that was typed, which Enter then takes for a new card. */
  findsNobody: () => page.waitForSelector('[role=listbox][aria-busy=false] ::-p-text(Aucun patient trouvé)'),
});

test('a contrast theme, which shows no background, leaves the marked patient an outline', async () => {
  const page = await application.openPage('/misc');
  const features = [{ name: 'forced-colors', value: 'active' }];
  // Forced colours replace the page's own backgrounds, so a marking made by background alone would
  // vanish. The setting is sent straight over the DevTools protocol and holds for this page.
  await (await page.createCDPSession()).send('Emulation.setEmulatedMedia', { features });
  await byKeyboard(page).search('müller');
  await page.waitForSelector('[role=listbox][aria-busy=false] ::-p-text(Müller)');
  const outlines = await page.$$eval('[role=dialog] [role=option]', (options) =>
    options.map((option) => getComputedStyle(option).outlineStyle),
  );
  // Comparing with a list of one checks two things: exactly one option has an outline, and that
  // outline is solid.
  expect(outlines.filter((style) => style !== 'none')).toEqual(['solid']);
});

// One long journey, in which each step needs the one before. It leaves Jean as Kieffer, a new
// Thill Mia related to him, a restored Schmit Tom and a single card for Ana, and later tests
// search for the first and the third.
test('patients are found, made, corrected, related, removed, brought back and joined', async () => {
  const page = await application.openPage('/misc');
  const { press, type, at, search, sees, findsNobody } = byKeyboard(page);

  // Four ways to the same card: the surname without its umlaut, first name and surname in mixed
  // case, the birth date that opens the number, and a piece from the middle of the phone number.
  for (const text of ['mull', 'jean MÜL', '1985 07 14', '621 123']) {
    await search(text);
    await sees('1985 07 14 12341');
    // A screen reader says whom Enter opens.
    await page.waitForSelector(
      `[role=option][id="${await page.$eval(':focus', toldOption)}"] ::-p-text(12341)`,
    );
    // The dialog has to be gone before the next turn, or the search would find the old field still
    // focused and type behind the old text.
    await press('Escape');
    await page.waitForSelector('[role=dialog]', { hidden: true });
  }
  await search('mull');
  // Pressed without waiting for the results, as a fast typist would, and it must still open Jean.
  await press('Enter');
  await sees('Monsieur Müller Jean');

  await at('Modifier la fiche');
  await press('Enter');
  await page.waitForSelector('select:focus');
  // The form opens on the title, and one Tab leads to the surname. What is typed there replaces
  // "Müller" rather than following it.
  await press('Tab');
  await type('Kieffer');
  await press('Enter');
  await sees('Monsieur Kieffer Jean');
  // Marc Thill's database was seeded with a Jean of its own. That "kief" finds him there shows
  // that the correction made at the first doctor's has reached the colleague's card.
  const colleague = await application.openPage('/patients/patient-search', 'Dr Marc Thill');
  await colleague.keyboard.type('kief');
  await colleague.keyboard.press('Enter');
  await colleague.waitForSelector('[data-patient-header] ::-p-text(Monsieur Kieffer Jean)');
  await colleague.close();

  // With a national number, and a guardian.
  await page.bringToFront();
  await search('thill mia');
  await findsNobody();
  await press('Enter');
  await page.waitForSelector('select:focus');
  await type('ma');
  // Four Tabs lead from the title to the national number. The surname and first name on the way
  // are already filled from the words that were searched for.
  await press('Tab', 'Tab', 'Tab', 'Tab');
  await type('2001020300');
  await sees('10 chiffres sur 13');
  // Ten digits and these three make 2001020300421, which is complete but refused. Two Backspaces
  // leave 20010203004, and "29" then makes 2001020300429, which is accepted.
  await type('421');
  await sees('ne va pas avec les autres');
  await press('Backspace', 'Backspace');
  await type('29');
  await at('Ajouter un proche');
  // Enter here picks Kieffer from the suggestions and moves the focus to the kind of relation. The
  // next Enter, pressed in that list after "tu", saves the whole card.
  await type('kief');
  await press('Enter');
  await page.waitForSelector('select:focus');
  await type('tu');
  await press('Enter');
  await sees('Madame Thill Mia');
  await at('Modifier la fiche');
  await press('Enter');
  // The form is opened anew so that the stored relation is checked, by its value and not by its
  // label.
  await page.waitForSelector('select[aria-label^="Lien de Kieffer"] [value=guardian]:checked');
  await press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // Without one.
  await search('Schmit Tom');
  await findsNobody();
  await press('Enter');
  await page.waitForSelector('select:focus');
  // Letters choose by their speed: typed slowly, "mo" stops at "Madame".
  await press('ArrowDown', 'ArrowDown', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab');
  // The day comes first and the year may be short: 3/4/58 is shown as 03/04/1958. The fifth Tab
  // went past the number, which stays empty, to the birth date.
  await type('3/4/58');
  await press('Enter');
  await sees('Monsieur Schmit Tom');
  await sees('03/04/1958');

  await at('Supprimer la fiche');
  await press('Enter');
  await sees('Supprimer la fiche de Schmit Tom');
  // The question doesn't open on the button that deletes, so Enter needs a Tab before it.
  await press('Tab', 'Enter');
  await page.waitForSelector('h1 ::-p-text(Patients)');
  await page.goto(new URL('/settings/patients', page.url()).href);
  await at('Fiches supprimées');
  await press('Enter');
  await at('Restaurer', 'button');
  await press('Enter');
  // Tom's was the one deleted card, so restoring it empties the list. The next test needs him
  // back.
  await sees('Aucune fiche supprimée');

  await page.goto(new URL('/practice/patients', page.url()).href);
  // The 1 at the end is a count and part of the label. Ana's two cards agree in name and birth
  // date, whereas the two Berg Toms share a name but were born in 1970 and 2001.
  await at('Un nom, plusieurs fiches 1');
  await press('Enter');
  await at('Patients du cabinet', 'grid');
  await press('ArrowDown', 'Enter');
  await at('Réunir les fiches chez Dr Anna Weber');
  await press('Enter');
  await sees('Réunir ces fiches en une');
  await press('Tab', 'Enter');
  await sees('Personne n’a deux fiches');
  await search('reuter');
  await sees('Reuter');
  // One entry is left where the import had written two cards.
  expect(await page.$$eval('[role=dialog] [role=option] b', (names) => names.length)).toBe(1);
});

test('a namesake born the same day gets a card of his own when somebody says so', async () => {
  const page = await application.openPage('/misc');
  const { press, type, at, search, sees } = byKeyboard(page);
  await search('Schmit Tom');
  await sees('03/04/1958');
  // The words fit the Tom of the previous test, so Enter alone would open him. ArrowUp leads from
  // the marked card round to the entry that makes a new one.
  await press('ArrowUp', 'Enter');
  await page.waitForSelector('select:focus');
  // Picks "Monsieur" and tries to save without a birth date. The form refuses and puts the focus
  // into the field at fault, so the date can be typed without a Tab.
  await press('ArrowDown', 'ArrowDown', 'Enter');
  await page.waitForSelector('input[aria-invalid=true]:focus');
  await type('3/4/58');
  await press('Enter');
  await page.waitForSelector('[role=alert]:focus');
  await at('Créer la fiche d’une autre personne');
  await press('Enter');
  await sees('Monsieur Schmit Tom');
  await search('Schmit Tom');
  // Waits until the search has settled, since a count taken while it is busy could miss one of the
  // two.
  await page.waitForSelector('[role=listbox][aria-busy=false]');
  expect(await page.$$eval('[role=dialog] [role=option] b', (names) => names.length)).toBe(2);
});

test('two people correct one card at the same moment, and both corrections stay', async () => {
  const pages = [
    await application.openPage('/patients/patient-search', 'Dr Marc Thill'),
    await application.openPage('/patients/patient-search', 'Dr Marc Thill'),
  ];
  // Both forms are open before either is saved, so both start from the same state of the card and
  // the second save meets a change it hasn't seen.
  for (const page of pages) {
    await page.bringToFront();
    await page.keyboard.type('kief');
    await page.waitForSelector('::-p-text(1985 07 14 12341)');
    await page.keyboard.press('Enter');
    await page.locator('::-p-aria(Modifier la fiche)').click();
    await page.waitForSelector('select:focus');
  }
  // The e-mail and the other phone are each changed on one side and simply add up. The street is
  // changed on both, to rue de la Gare 7 and to rue du Moulin without a number, and that alone
  // needs a decision.
  for (const [place, { payer, ...fields }] of [
    { 'E-mail': 'jean@post.example', Rue: 'rue de la Gare', Numéro: '7', payer: 'Commune de Kehlen' },
    { 'Autre téléphone': '26 12 34 56', Rue: 'rue du Moulin', payer: 'Foyer Lavande' },
  ].entries()) {
    const page = pages[place]!;
    await page.bringToFront();
    await page.locator('::-p-aria(Ajouter un organisme)').fill(payer);
    await page.locator(`[role=option] ::-p-text(${payer})`).click();
    await page.locator('button ::-p-text(Reprendre dans la fiche)').click();
    // The payer has a dialog of its own inside the form. It must be closed before the form's
    // fields are filled and Enter is meant for the card.
    await page.waitForSelector('::-p-text(Reprendre dans la fiche)', { hidden: true });
    for (const [label, text] of Object.entries(fields)) await page.locator(`::-p-aria(${label})`).fill(text);
    await page.keyboard.press('Enter');
    // Half an address of each would be a third one.
    if (place === 1) {
      await page.waitForSelector('::-p-text(rue de la Gare)');
      await page.locator('[role=dialog] ::-p-text(Garder l’autre version)').click();
      // The question lies over the form, which is a dialog with a save button too, so the last
      // dialog is asked for.
      await page.locator('[role=dialog]:last-of-type button ::-p-text(Enregistrer)').click();
    }
    await page.waitForSelector('[role=dialog]', { hidden: true });
  }
  const page = pages[1]!;
  // After a reload the values come from what was stored, not from what this page still remembered.
  // The street and its 7 are both the first person's, because the address was kept as a whole.
  await page.reload();
  await page.locator('::-p-aria(Modifier la fiche)').click();
  for (const value of ['jean@post.example', '26 12 34 56', 'rue de la Gare', '7'])
    await page.waitForSelector(`input[value="${value}"]`);
  for (const payer of ['Commune de Kehlen', 'Foyer Lavande'])
    await page.waitForSelector(`[role=dialog] ::-p-text(${payer})`);
});

test('the form stays with what was typed, after a question about a payer and over a deleted card', async () => {
  const openForm = async () => {
    const page = await application.openPage('/patients/patient-search', 'Dr Marc Thill');
    await page.keyboard.type('kief');
    await page.waitForSelector('::-p-text(1985 07 14 12341)');
    await page.keyboard.press('Enter');
    await page.locator('::-p-aria(Modifier la fiche)').click();
    await page.waitForSelector('select:focus');
    return page;
  };
  // The second form opens after the first, and neither has saved yet. Both begin with the payer
  // "Foyer Lavande" that the previous test left on the card.
  const pages = [await openForm(), await openForm()] as const;
  for (const [place, ending] of [' Sud', ' Nord'].entries()) {
    const page = pages[place]!;
    await page.bringToFront();
    await page.locator('::-p-aria(Modifier Foyer Lavande)').click();
    await page.waitForSelector('input[value="Foyer Lavande"]:focus');
    await page.keyboard.press('End');
    await page.keyboard.type(`${ending}\n`);
    await page.waitForSelector('::-p-text(Reprendre dans la fiche)', { hidden: true });
    await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
    // The first save, "Foyer Lavande Sud", goes through and closes its form. The second, "Foyer
    // Lavande Nord", changes the same payer and stays open with a question, so waiting for its end
    // would time out.
    if (place === 0) await page.waitForSelector('[role=dialog]', { hidden: true });
  }
  const [other, page] = pages;
  await page.waitForSelector('::-p-text(Modifié entre-temps)');
  // Escape closes the question and not the form beneath, which still holds "Nord".
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=radiogroup]', { hidden: true });
  await page.waitForSelector('[role=dialog] ::-p-text(Foyer Lavande Nord)');

  // The page that has saved now deletes the card under the open form. The form must tell of it
  // unasked and offer to restore the card from where it stands.
  await other.bringToFront();
  await other.locator('::-p-aria(Supprimer la fiche)').click();
  await other.locator('[role=dialog] button ::-p-text(Supprimer)').click();
  await page.bringToFront();
  await page.waitForSelector('[role=dialog] [role=alert] ::-p-text(a été supprimée)');
  await page.locator('[role=dialog] [role=alert] button ::-p-text(Restaurer)').click();
  await page.waitForSelector('[role=dialog] [role=alert]', { hidden: true });
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  // Closing the question settled nothing, so after the restoring the next save asks it again.
  // Enter then accepts the answer, and "Nord" ends up on the card.
  await page.waitForSelector('::-p-text(Modifié entre-temps)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.locator('::-p-aria(Modifier la fiche)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Foyer Lavande Nord)');
});

test('what was typed is kept, or asked about, whatever way leads off the page', async () => {
  const page = await application.openPage('/settings/interface');
  const { press, type, sees, findsNobody } = byKeyboard(page);
  // The question takes the focus a moment after it shows, and only then its keys.
  const isAsked = async () => {
    // Waits for the text and then for the focused button, so that a key pressed next reaches the
    // question.
    await sees('Abandonner ce que vous avez saisi');
    await page.waitForFunction(
      () => document.querySelector('button:focus')?.textContent === 'Continuer la saisie',
    );
  };
  await page.locator('::-p-aria(Nom affiché)').fill('Cabinet Weber');
  // The wait for the navigation begins together with the key. Started afterwards, it could miss a
  // reload that had already happened.
  await Promise.all([page.waitForNavigation(), press('F5')]);
  await sees('Cabinet Weber');

  await page.locator('nav a[href="/patients/patient-search"]').click();
  await page.waitForSelector('h1 ::-p-text(Patients)');
  await type('nouvelle');
  await findsNobody();
  await press('Enter');
  await page.waitForSelector('select:focus');
  await press('Tab', 'Tab');
  await type('Lea');
  // Back, reload and Escape must all raise the same question, and Escape answers it with staying.
  // The text has to be gone before the next way is tried, or the old question would pass for a new
  // one.
  for (const leave of [() => page.evaluate(() => history.back()), () => press('F5'), () => press('Escape')]) {
    await leave();
    await isAsked();
    await press('Escape');
    await page.waitForFunction(() => !document.body.textContent.includes('Abandonner ce que'));
  }
  expect(await page.$eval('::-p-aria(Prénom)', (field) => (field as HTMLInputElement).value)).toBe('Lea');
  await page.evaluate(() => history.back());
  await isAsked();
  // The focus is on the button for going on, so one Tab leads to the one that abandons, and the
  // form's page is left.
  await press('Tab', 'Enter');
  await page.waitForSelector('h1 ::-p-text(Patients)', { hidden: true });
});

test('relatives and payers typed into the form are written with it, and not without it', async () => {
  const page = await application.openPage('/settings/patients');
  const { press, type, at, sees } = byKeyboard(page);
  // Opens the first doctor's file anew for each count and reads past the pages. Contacts and
  // payers are counted over whole tables, which works because the payers of earlier tests belong
  // to Marc Thill. Relations are narrowed to number 4711, which leaves out Mia's guardian.
  const counts = () => {
    const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'), {
      readonly: true,
    });
    const found = db.get`SELECT (SELECT count(*) FROM patients WHERE surname = 'HOFFMANN') AS cards,
      (SELECT count(*) FROM patient_contacts) AS contacts, (SELECT count(*) FROM payer_organizations) AS payers,
      (SELECT count(*) FROM patient_relations JOIN patients ON patients.id = patient_id
        WHERE matricule = 4711 AND no_matricule = 1) AS relations`;
    db.connection.close();
    return found;
  };
  // One text for each field in Tab order, where an empty text leaves its field as it is.
  const typeFields = async (...texts: string[]) => {
    for (const text of texts) {
      await type(text);
      await press('Tab');
    }
  };
  const create = async (field: string, text: string) => {
    await at(field);
    await type(text);
    await page.locator(`[role=option] ::-p-text(${text})`).click();
  };
  // Fills the same form twice, first to be abandoned and then to be saved. Tante Berthe stays a
  // mere contact, while Hoffmann Paul gets a card from a second form opened over the first.
  const fill = async () => {
    await page.locator('button ::-p-text(Nouveau patient)').click();
    await page.waitForSelector('select:focus');
    // Enter on the empty form must name the missing title and leave the form open.
    await press('Enter');
    await page.waitForSelector('[data-missing="Le titre est requis"]');
    await typeFields('ma', 'Wagner', 'Zoé', '', '', '1/2/20', '', '4711');
    await create('Ajouter un proche', 'Tante Berthe');
    await type('berthe@post.example\n');
    await page.waitForSelector('select:focus');
    await type('tu');
    await create('Ajouter un proche', 'hoffmann paul');
    await page.locator('button ::-p-text(Créer une fiche)').click();
    await sees('Nouveau proche');
    await page.waitForSelector('select:focus');
    await typeFields('mo', '', '', '', '', '5/6/80');
    await press('Enter');
    await sees('HOFFMANN Paul');
    await page.waitForSelector('select[aria-label^="Lien de HOFFMANN"]:focus');
    await type('pa');
    await create('Ajouter un organisme', 'Foyer Soleil');
    await page.locator('button ::-p-text(Reprendre dans la fiche)').click();
    await page.waitForSelector('::-p-text(Reprendre dans la fiche)', { hidden: true });
  };
  await fill();
  await page.locator('button ::-p-text(Annuler)').click();
  await sees('Abandonner ce que');
  await page.locator('::-p-aria(Abandonner)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Even Paul's card is missing, although his own form had been confirmed: it waits for the
  // patient's card to be saved.
  expect(counts()).toEqual({ cards: 0, contacts: 0, payers: 0, relations: 0 });
  await fill();
  // Text left in a search field without a choice from the list stops the save, so it can't get
  // lost unnoticed. Escape takes it away again.
  for (const field of ['Ajouter un organisme', 'Ajouter un proche']) {
    await at(field);
    await type('thill');
    await page.locator('button ::-p-text(Enregistrer)').click();
    await sees('Choisissez dans la liste');
    await press('Escape');
  }
  await page.locator('button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The one card is Paul's, the contact is Berthe, the payer is Foyer Soleil, and the two
  // relations lead from Zoé to Berthe and to Paul.
  expect(counts()).toEqual({ cards: 1, contacts: 1, payers: 1, relations: 2 });

  // The three filters add up. The birth date typed as 1/2/20 is 01/02/2020, so "02/2020" finds it
  // by month and year.
  for (const [column, text] of [
    ['Sexe', 'fém'],
    ['Date de naissance', '02/2020'],
    ['Organismes payeurs', 'sol'],
  ]) {
    await page.focus(`th [data-filter][aria-label$="${column}"]`);
    await press('Enter');
    await page.waitForSelector(`input[placeholder="${column}"]:focus`);
    await type(`${text}\n`);
    await page.waitForSelector('[role=dialog]', { hidden: true });
  }
  // A row count of 2 is the heading and one patient.
  await page.waitForSelector('[role=grid][aria-rowcount="2"] ::-p-text(Wagner)');
});

test('a colleague’s card opens in the colleague’s account, and no way back opens it in another', async () => {
  const page = await application.openPage('/practice/patients');
  await page.locator('td ::-p-text(Kieffer)').click();
  await page.locator('tfoot td:last-child button').click();
  await page.waitForSelector('nav ::-p-text(Thill)');
  await page.waitForSelector('[data-patient-header] ::-p-text(Kieffer)');

  // The record's place in the browser history, by which the test later knows that going back has
  // arrived at that very entry.
  const record = await page.evaluate(() => window.history.state.idx);
  await page.locator('a[href="/leave"]').click();
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  await page.waitForSelector('input[placeholder^="Nom, matricule"]:focus');
  await page.evaluate(() => window.history.back());
  // The entry is the same but its address must now be the search page, since the record belongs to
  // Marc Thill and Anna Weber is signed in.
  await page.waitForFunction(
    (index) => window.history.state.idx === index && location.pathname === '/patients/patient-search',
    {},
    record,
  );
  await page.waitForSelector('input[placeholder^="Nom, matricule"]:focus');
  expect(await page.$('[data-patient-header]')).toBe(null);
});

test('pinned patients who can’t be read are no empty list', async () => {
  const change = (write: Parameters<typeof inDatabase<unknown>>[2]) =>
    inDatabase(application.data, '90000001', write);
  // Renaming the table makes reading fail without losing its rows. It gets its name back before
  // the retry, which must then clear the alert.
  change((db) => db.run`ALTER TABLE pinned_patients RENAME TO out_of_reach`);
  const page = await application.openPage('/patients/patient-search');
  await page.waitForSelector('[role=alert] button ::-p-text(Réessayer)');
  change((db) => db.run`ALTER TABLE out_of_reach RENAME TO pinned_patients`);
  await page.locator('[role=alert] button ::-p-text(Réessayer)').click();
  await page.waitForSelector('[role=alert]', { hidden: true });
  await page.waitForSelector('input[placeholder^="Nom, matricule"]:focus');
});

test('only the relatives whom somebody ticks move with a patient', async () => {
  const page = await application.openPage('/misc');
  const { press, type, at, search, sees } = byKeyboard(page);
  const move = async (digit: string, mover?: string) => {
    await at('Modifier la fiche');
    await press('Enter');
    await at('Numéro', 'textbox');
    // The digit is added behind what is there: 4 becomes 41 in the first move and 412 in the
    // second.
    await press('End');
    await type(digit);
    await page.waitForSelector('[role=dialog] label ::-p-text(Berg Lea)');
    if (mover) {
      const offered = await page.$$eval('[role=dialog] [role=group] input[type=checkbox]', (boxes) =>
        boxes.map((box) => `${box.labels![0]!.textContent} ${box.checked}`),
      );
      // Nobody is ticked beforehand. The elder Tom is offered like the younger, and Lea, who lives
      // elsewhere, comes last.
      expect(offered).toEqual([
        expect.stringMatching(/^Berg Tom 01\/01\/1970, .*rue Haute.* Diekirch false$/),
        expect.stringMatching(/^Berg Tom 01\/01\/2001, .*rue Haute.* Diekirch false$/),
        'Berg Lea 7, rue du Pont, Ettelbruck false',
      ]);
      await page.locator(`[role=dialog] label ::-p-text(${mover})`).click();
    }
    await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
    await page.waitForSelector('[role=dialog]', { hidden: true });
    // Reads the addresses from the database as "name street number". Sorting by name and then id
    // keeps the elder Tom, who was written first, before his son.
    return inDatabase(application.data, '90000001', (db) =>
      db.all<{ home: string }>`SELECT concat_ws(' ', name, address, house_number) AS home FROM patients
        WHERE surname = 'Berg' ORDER BY name, id`.map(({ home }) => home.trim()),
    );
  };
  await search('berg eva');
  await sees('01/01/1971');
  await press('Enter');
  await sees('Monsieur Berg Eva');
  // The state after the first move: the elder Tom has gone along, and his "rue Haute, 4" has
  // become a street with a number of its own.
  const others = ['Lea rue du Pont 7', 'Tom rue Haute 41', 'Tom rue Haute 4'];
  expect(await move('1', '01/01/1970')).toEqual(['Eva rue Haute 41', ...others]);
  // Nobody is ticked this time, so the elder Tom stays at 41 although he moved with Eva before.
  expect(await move('2')).toEqual(['Eva rue Haute 412', ...others]);
});
