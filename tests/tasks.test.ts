/*
 * Takes tasks through their life in a browser, from creating, moving and commenting to booking,
 * filing, finishing and undoing, and checks that other windows and a colleague's database agree.
 * Each test seeds its data in the callback of startApplication and then works through one long
 * chain of steps, in which later steps rely on the tasks, open panels and front window that
 * earlier ones left behind. Some states are written straight into a doctor's database, partly
 * while the application is running, so a step moved elsewhere may find other data than it expects.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterEach, expect, test } from 'vitest';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { localDay, printedDay } from '#shared/dates.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addAgenda, inDatabase, pointAt, weekDay } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { failCallsOf } from './lose-answer.ts';
import { addPractice } from './practice.ts';

let application: Application;
afterEach(() => application.stop());

test('a task is created, moved, commented and finished by keyboard, and comes back', async () => {
  application = await startApplication(addPractice);
  const page = await application.openPage('/tasks');
  await page.waitForSelector('[role=tab] ::-p-text(Cabinet)');
  await page.locator('[role=tab] ::-p-text(Cabinet)').click();
  await page.locator('button ::-p-text(Nouvelle tâche)').click();
  await page.waitForSelector('[role=dialog] input');
  await page.keyboard.type('Rappeler Mme Muller');
  await page.keyboard.press('Tab');
  // The patient's name is typed but not picked from the suggestions, so Créer has to refuse and
  // ask for a choice. After Escape the dialog is still there, since the next step works in it.
  await page.keyboard.type('muller');
  await page.locator('button ::-p-text(Créer)').click();
  await page.waitForSelector('::-p-text(Choisissez dans la liste)');
  await page.keyboard.press('Escape');
  await page.locator('[role=dialog] button ::-p-text(Échéance)').click();
  await page.locator('::-p-aria(Un autre jour)').click();
  // November has 30 days, so 31/11 is a complete entry but an impossible date, and the form has to
  // say so. The valid date is then typed without another click, so the keyboard must still be in
  // the date field after the refusal.
  await page.keyboard.type('31/11');
  await page.locator('button ::-p-text(Créer)').click();
  await page.waitForSelector('::-p-text(Cette date n’existe pas)');
  await page.keyboard.type('24/12/2099');
  // A click into another field goes on there.
  await page.click('[role=dialog] textarea', { delay: 50 });
  await page.waitForSelector('[role=dialog] ::-p-text(À faire pour)');
  // A focus that jumps late would send part of the text elsewhere. The pause gives such a jump
  // time to happen, and the check after typing then proves that the note field received every
  // character.
  await wait(50);
  await page.keyboard.type('Le soir');
  expect(await page.$eval('[role=dialog] textarea', (field) => field.value)).toBe('Le soir');
  await page.locator('button ::-p-text(Créer)').click();

  // The new task is open beside the board.
  await page.waitForSelector('aside textarea');
  await page.waitForSelector('aside ::-p-text(À faire pour)');
  // Looks the card up afresh at each call and names the section around it, so it can be polled
  // while the card changes columns.
  const columnOf = () =>
    page.$eval('[data-task]', (card) => card.closest('section')!.getAttribute('aria-label'));
  expect(await columnOf()).toBe('À faire');
  await page.focus('[data-task]');
  await page.keyboard.down('Control');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Control');
  await expect.poll(columnOf).toBe('En cours');
  // A card that changes columns may get a new element, and the focus would be lost with the old
  // one. Someone working by keyboard has to find it on a card again.
  expect(await page.evaluate(() => document.activeElement?.hasAttribute('data-task'))).toBe(true);
  // The card is open, so Enter leads into its panel.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Terminer');

  await page.focus('aside [aria-label="Commenter"]');
  await page.keyboard.type('Sans réponse à 10 h');
  await page.keyboard.press('Enter');
  await page.waitForSelector('aside [aria-label=Commentaires] ::-p-text(Sans réponse à 10 h)');

  // A letter that is saved once more, after it was chosen here, can't be read any longer.
  const letter = join(application.data, 'Lettre.txt');
  writeFileSync(letter, 'Chère Consœur');
  await (await page.waitForSelector('aside [aria-label=Commentaires] input[type=file]'))!.uploadFile(letter);
  await page.waitForSelector('aside [aria-label=Commentaires] ::-p-text(Lettre.txt)');
  // The second version is written more than a second later and is longer, so the file differs in
  // both time and size from the one that was chosen.
  await wait(1100);
  writeFileSync(letter, 'Chère Consœur, cher Confrère');
  await page.focus('aside [aria-label="Commenter"]');
  // Nothing has been typed since the last comment, so Enter sends the file alone.
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(a changé depuis que vous)');
  // A file that can't be read is a different matter from a server that doesn't answer, and only
  // the first may be reported here.
  expect(await page.$('::-p-text(Vuzo ne répond pas)')).toBe(null);
  // The file is taken off again because the comment that goes along with Terminer further down
  // would still have it attached.
  await page.locator('aside [aria-label=Commentaires] [aria-label^="Retirer"]').click();

  // A colleague's window hears of it.
  const other = await application.openPage('/tasks');
  await other.locator('[role=tab] ::-p-text(Cabinet)').click();
  await other.waitForSelector('[data-task] ::-p-text(Rappeler Mme Muller)');
  // Texts of the cards in the second window. An empty array means that the finished task has left
  // the board there too.
  const titles = () =>
    other.evaluate(() => [...document.querySelectorAll('[data-task]')].map(({ textContent }) => textContent));
  await page.bringToFront();
  // A comment that is still being written goes along.
  await page.focus('aside [aria-label="Commenter"]');
  await page.keyboard.type('Elle rappellera');
  await page.locator('aside button ::-p-text(Terminer)').click();
  await expect.poll(titles).toEqual([]);
  await page.locator('button ::-p-text(Annuler)').click();
  await expect.poll(titles).toEqual([expect.stringContaining('Rappeler Mme Muller')]);
  await page.locator('[data-task]').click();
  await page.waitForSelector('aside [aria-label=Commentaires] ::-p-text(Elle rappellera)');
  // Undoing brings the task back, but not the text into the field: it is already stored as a
  // comment and would otherwise be sent twice.
  expect(
    await page.$eval('aside [aria-label="Commenter"]', (field) => (field as HTMLTextAreaElement).value),
  ).toBe('');

  // What came while she was on other pages stands on the board. Only what comes from then on is announced.
  const receive = async (title: string) => {
    // Plays a result that comes in from outside. The counter is raised first, and the new row then
    // takes the raised number. Board and column are borrowed from an existing task, so the table
    // must hold at least one, and the title doubles as uuid, which keeps the two results apart.
    inDatabase(application.data, '90000001', (db) => {
      db.run`UPDATE tasks_state SET change_no = change_no + 1`;
      db.run`INSERT INTO tasks (uuid, title, source, labels, board_uuid, column_uuid, created_at, change_no)
        SELECT ${title}, ${title}, 'regibox', '[]', board_uuid, column_uuid, ${new Date().toISOString()},
          (SELECT change_no FROM tasks_state) FROM tasks LIMIT 1`;
    });
    // Another change makes the windows ask.
    await page.bringToFront();
    await page.waitForSelector('aside [aria-label="Commenter"]');
    await page.focus('aside [aria-label="Commenter"]');
    await page.keyboard.type('Rappelée');
    await page.keyboard.press('Enter');
    // The second window is left in front for the check that follows each call.
    await other.bringToFront();
  };
  // Joined into one string, so that a title can be looked for whatever else is being announced.
  const notices = () =>
    other.$$eval('[role=alert]', (all) => all.map(({ textContent }) => textContent).join());
  await other.bringToFront();
  await other.locator('nav a[href="/misc"]').click();
  // The second window must have left the board before the result comes in; otherwise Glycémie
  // would arrive under its eyes and might rightly be announced.
  await other.waitForSelector('[data-task]', { hidden: true });
  await page.bringToFront();
  // Opens the panel again, because receive() waits for the comment field in it.
  await page.locator('[data-task]').click();
  await receive('Glycémie');
  await other.locator('nav a[href="/tasks"]').click();
  await other.locator('[role=tab] ::-p-text(Cabinet)').click();
  await other.waitForSelector('[data-task] ::-p-text(Glycémie)');
  await receive('Ferritine');
  await expect.poll(notices).toContain('Ferritine');
  // Ferritine has been announced by now, so the absence of Glycémie isn't just a matter of asking
  // too early.
  expect(await notices()).not.toContain('Glycémie');

  // The number begins with the birth date, 1999-01-01, which the offer further down prints as
  // 01/01/1999.
  const who = { surname: 'WEIS', name: 'LOU', matricule: withCheckDigits('19990101123') };
  // Stores the identity that the laboratory gave for a result. Surname and number stay the same
  // for every call and only the first name varies, which is how mother, newborn and daughter come
  // to share one number. The change counter isn't raised here, unlike in receive().
  const nameIn = (title: string, name = who.name) =>
    inDatabase(application.data, '90000001', (db) => {
      const summary = JSON.stringify({ count: 0, first: [], who: { ...who, name } });
      db.run`UPDATE tasks SET lab_summary = ${summary} WHERE title = ${title}`;
    });
  // Her newborn's result has her number, and his card begins without it.
  nameIn('Glycémie', 'BEBE LOU');
  await other.locator('[data-task] ::-p-text(Glycémie)').click();
  await other.locator('aside button ::-p-text(Créer la fiche)').click();
  const number = await other.waitForSelector('[role=dialog] ::-p-aria([name="Matricule"][role="textbox"])');
  expect(await number!.evaluate((field) => (field as HTMLInputElement).value)).toBe('');
  await other.keyboard.press('Escape');
  await other.waitForSelector('[role=dialog]', { hidden: true });

  // A new patient's card stays open while a colleague files the result, which then stays where he has put it.
  nameIn('Ferritine');
  await other.locator('[data-task] ::-p-text(Ferritine)').click();
  await other.locator('aside button ::-p-text(Créer la fiche)').click();
  await other.locator('[role=dialog] select').fill('Madame');
  await page.bringToFront();
  await page.locator('[data-task] ::-p-text(Ferritine)').click();
  await page.locator('aside button ::-p-text(Chercher)').click();
  await page.locator('aside input[aria-label=Patient]').fill('thill');
  await page.locator('[role=option] ::-p-text(Thill)').click();
  await other.bringToFront();
  // The colleague's choice has to be visible here before the card is saved. Without this wait the
  // two actions would race, and the conflict that the test is about might not arise.
  await other.waitForSelector('aside button ::-p-text(Thill Jos)');
  await other.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await other.waitForSelector('::-p-text(La tâche reste là où quelqu’un l’a classée)');
  // Asked once more after saving, since the new card mustn't have taken the task from Thill.
  await other.waitForSelector('aside button ::-p-text(Thill Jos)');

  // The other result under her number came before her card. It may be hers, or that of an infant who has her name.
  nameIn('Glycémie');
  // The infant is born on the day of the test, and the number on the card is that day without its
  // dashes, followed by five zeros: 2026-03-04 would give 2026030400000. It therefore can't equal
  // the number on the result.
  const born = localDay();
  inDatabase(
    application.data,
    '90000001',
    (db) => db.run`INSERT INTO patients (title, surname, name, address, matricule, no_matricule, birth_date)
      VALUES ('', 'Weis', 'Lou', '', ${`${born.replaceAll('-', '')}00000`}, 1, ${born})`,
  );
  await page.bringToFront();
  await page.locator('[data-task] ::-p-text(Glycémie)').click();
  const offers = () => page.$$eval('aside [role=alert]', (all) => all.map(({ textContent }) => textContent));
  // Two cards are offered for different reasons. The first has the number of the result and is
  // offered outright. The second has only the name in common, and its birth date contradicts the
  // one in the number, so the offer asks whether that number is the mother's.
  await expect
    .poll(offers)
    .toEqual([
      'WEIS LOU · 01/01/1999C’est ce patient',
      expect.stringMatching(/^Weis Lou · .*une personne née le 01\/01\/1999\s: sa mère\s\?$/),
    ]);

  // Her daughter Mia has no card yet, and the laboratory knows her under her mother's number.
  nameIn('Glycémie', 'MIA');
  // nameIn() leaves the change counter alone, so the page is loaded again to pick up the new first
  // name.
  await page.reload();
  await page.locator('[data-task] ::-p-text(Glycémie)').click();
  await page.locator('aside button ::-p-text(Créer la fiche)').click();
  await page.locator('[role=dialog] select').fill('Madame');
  await page.keyboard.press('Enter');
  // Lou's card already has this number, so saving stops at a notice, and the test takes the way
  // out that creates a card for another person. The birth date is then asked for, because the one
  // in the number is the mother's.
  await page.locator('[role=alert] button ::-p-text(Créer la fiche d’une autre personne)').click();
  await page.waitForSelector('[data-missing^="La date de naissance est requise"] input:focus');
  await page.keyboard.type(`${printedDay(born)}\n`);
  await page.waitForSelector('aside button ::-p-text(WEIS MIA)');
});

test('from a record, a task is noted there, its appointment booked, and it is done', async () => {
  application = await startApplication((data) => {
    addPractice(data);
    addAgenda(data, '90000001', { 1: 'Dr Anna Weber' });
  });
  const page = await application.openPage('/patients/patient-search');
  // The whole accessible name has to match, which keeps "Tâche" apart from "Nouvelle tâche pour ce
  // patient". The locator waits for the button, so calls can follow one another directly.
  const click = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click();
  // Returns all rows, so comparing with an array of one also proves that the task is noted only
  // once.
  const row = () =>
    page.$$eval('ol[aria-label=Historique] li', (rows) => rows.map((each) => each.textContent));
  await page.keyboard.type('muller\n');
  await click('Nouvelle tâche pour ce patient');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Contrôle de la tension');
  await page.keyboard.press('Enter');
  await expect.poll(row).toEqual([expect.stringContaining('Contrôle de la tension')]);

  await click('Tâche');
  await click('Note au dossier');
  await page.waitForSelector('[role=dialog] [aria-pressed=true]');
  await click('Rendez-vous');
  await page.waitForSelector('[role=status] ::-p-text(Rendez-vous pour Muller Élise)');
  // The first click on this label led to the agenda with the patient in hand. This one opens the
  // booking form, whose patient field has to be filled without any typing.
  await click('Rendez-vous');
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('[name=patient]')?.value);
  await click('Enregistrer');

  // Back on the board, the task knows its appointment.
  await page.locator('aside summary').click();
  await page.waitForSelector('aside details ::-p-text(Dr Anna Weber)');
  // Nobody has clicked Terminer. That the task can be reopened shows that the booking has finished
  // it.
  await page.waitForSelector('aside ::-p-text(Rouvrir)');
  await click('Muller Élise');
  // The note stands for the task in the whole history, and leads to it.
  await expect.poll(row).toEqual([expect.stringMatching(/Contrôle de la tensionTâche/)]);
});

test('in the practice’s agenda, the patient of a task is booked at a colleague’s, who gets her card', async () => {
  const colleague = '90000002';
  application = await startApplication((data) => {
    addPractice(data);
    const klein = addDoctor(data, colleague, 'Dr Paul Klein');
    addAgenda(data, '90000001', { 1: 'Dr Anna Weber' });
    // The key 3 is the person's id in the agenda. The sidebar selector and pointAt() use it again
    // below, and it differs from Dr Weber's 1 so that the two can't be confused.
    addAgenda(data, colleague, { 3: 'Dr Paul Klein' });
    // His first card has the number of hers.
    const db = openDoctorDatabase(klein, join(data, 'multi-corvan-tide', klein));
    // Each doctor has a database with its own patient numbers, so Muller's number, carried over
    // unchanged, would point to Kieffer here.
    writeCard(db, null, { title: 'Monsieur', surname: 'Kieffer', name: 'Tom' });
    const roth = addDoctor(data, '90000003', 'Dr Max Roth');
    // Dr Roth is archived but still has one open task. It gives the notice its count of 1, and
    // later the board something to show or hide.
    openDoctorDatabase(roth, join(data, 'multi-corvan-tide', roth)).script(`
      INSERT INTO doctors (title, name, surname, health_id, code_prestataire, archived)
        VALUES ('Dr', 'Max', 'Roth', '', '90000003', 1);
      INSERT INTO tasks (uuid, title, created_at, change_no) VALUES ('t', 'Troponine', '2026-12-01', 1);`);
    closeAllDatabases();
  });
  const page = await application.openPage('/patients/patient-search');
  const click = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click();
  await page.keyboard.type('muller\n');
  await click('Nouvelle tâche pour ce patient');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Avis du Dr Klein\n');
  await page.waitForSelector('ol[aria-label=Historique] ::-p-text(Avis du Dr Klein)');
  await click('Tâche');
  // He has a name although he hasn't filled in his details yet.
  await click('Dr Weber');
  await page.waitForSelector('[role=menuitem] ::-p-text(Dr Paul Klein)');
  await page.keyboard.press('Escape');
  await click('Rendez-vous');
  await page.waitForSelector('[role=status] ::-p-text(Rendez-vous pour Muller Élise)');
  // The practice's agenda is the same page, and shows both doctors.
  await page.locator('a[href="/leave"]').click();
  await page.waitForSelector('main button ::-p-text(Dr Paul Klein)');
  // The appointment that is waiting to be placed has to survive leaving the page and coming back.
  await page.evaluate(() => window.history.back());
  await page.waitForSelector('[role=status] ::-p-text(Rendez-vous pour Muller Élise)');
  await page.locator('[data-calendar-sidebar-person-id="3"] button').click();
  // The click lands in the column of person 3, and that makes the appointment Dr Klein's. The
  // query below therefore looks into his database.
  await page.mouse.click(...(await pointAt(page, 3, weekDay(2), 602)));
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('[name=patient]')?.value);
  await click('Enregistrer');
  await page.waitForSelector('aside ::-p-text(Rouvrir)');
  // Follows the appointment through its temporary patient to the card it is linked to. An
  // appointment without a card would give no row at all, and one linked by the wrong number would
  // give Kieffer.
  const booked = inDatabase(
    application.data,
    colleague,
    (db) => db.all`SELECT patients.surname FROM calendar_appointments
      JOIN calendar_temp_patients AS patient ON patient.id = patient_temp_id
      JOIN patients ON patients.id = external_patient_id`,
  );
  expect(booked).toEqual([{ surname: 'Muller' }]);

  // What still waits for a doctor who has left is named.
  await page.goto(new URL('/practice/tasks', page.url()).href);
  const note = await page.waitForSelector('main [role=alert] ::-p-text(Dr Max Roth)');
  expect(await note!.evaluate((line) => line.textContent)).toMatch(/\(archivé\).*: 1$/);
  // A name that was typed for a new task outlives a change of the doctor.
  const chooseDoctor = async (name: string) => {
    await page.locator('[role=dialog] input[aria-haspopup=listbox]').click();
    await page.locator(`[role=option] ::-p-text(${name})`).click();
  };
  await click('Nouvelle tâche');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Rappeler');
  await chooseDoctor('Weber');
  await page.locator('[role=dialog] input[placeholder^="Nom, matricule"]').click();
  await page.keyboard.type('muller');
  // The name is only typed when the doctor changes, so Créer still has to refuse it. Muller can be
  // suggested at Dr Klein's because the booking has brought her card into his database.
  await chooseDoctor('Dr Paul Klein');
  await click('Créer');
  await page.waitForSelector('[role=dialog] ::-p-text(Choisissez dans la liste)');
  await page.waitForSelector('[data-combobox-selected] ::-p-text(Muller)');
  await page.keyboard.press('Escape');
  // The dialog holds entries, so Annuler doesn't close it yet, and Abandonner has to confirm.
  await click('Annuler');
  await click('Abandonner');
  // The open board follows when he comes back, and when he leaves again.
  const his = await application.open();
  const openArchived = async (at: Page) => {
    await at.locator('main button ::-p-text(Médecins archivés)').click();
    await at.locator('main button ::-p-text(Dr Max Roth)').click();
    await at.locator('[role=dialog] button ::-p-text(Plus tard)').click();
  };
  await openArchived(his);
  await his.goto(new URL('/settings/update-doctor', his.url()).href);
  // Keeps only the two texts that matter, so other notices and tasks don't disturb the comparison.
  // Each check expects exactly one of them: the task while Dr Roth is active, the notice while he
  // is archived.
  const shown = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('main [role=alert], [data-task]')]
        .map(({ textContent }) => textContent)
        .filter((text) => /Troponine|archivé/.test(text)),
    );
  await his.locator('[data-testid=doctor-archive-toggle]').click();
  await expect.poll(shown).toEqual([expect.stringContaining('Troponine')]);
  // The same switch works both ways, but only archiving asks for confirmation.
  await his.locator('[data-testid=doctor-archive-toggle]').click();
  await his.locator('[role=dialog] button ::-p-text(Archiver)').click();
  await expect.poll(shown).toEqual([expect.stringContaining('archivé')]);
  await his.close();
  await page.bringToFront();

  // His account leads it on to a colleague.
  await page.locator('nav a[href="/"]').click();
  await openArchived(page);
  await page.locator('nav a[href="/tasks"]').click();
  await page.locator('[data-task] ::-p-text(Troponine)').click();
  await page.locator('aside button ::-p-text(Dr Roth)').click();
  await page.waitForSelector('[role=menuitem] ::-p-text(Dr Paul Klein)');
});

test('several tasks go to the AI, to nobody and away at once, and the notice says so', async () => {
  application = await startApplication((data) => {
    addPractice(data);
    inDatabase(data, '90000001', (db) => {
      for (const title of ['Un', 'Deux', 'Trois'])
        db.run`INSERT INTO tasks (uuid, title, source, labels, change_no, created_at)
          VALUES (${title}, ${title}, 'manual', '[]', 1, '2026-12-01T08:00:00.000Z')`;
      // The rows were written with change number 1, and the counter is brought level with them.
      db.run`UPDATE tasks_state SET change_no = 1`;
    });
  });
  const page = await application.openPage('/tasks');
  const notice = (text: string) => page.waitForSelector(`[role=alert]::-p-text(${text})`);
  await page.focus('[data-task]');
  // Space ticks the focused card, the arrow goes on to the next one, and Space ticks that too. Two
  // of three are chosen, hence the 2 in each notice and the single card left after Terminer.
  for (const key of ['Space', 'ArrowDown', 'Space'] as const) await page.keyboard.press(key);
  // Nothing is ticked again between the rounds, so the selection has to outlast each assignment
  // and still be there for Terminer.
  for (const [typed, told] of [
    ['classer', '2 tâches confiées à Assistant IA'],
    ['personne', '2 tâches confiées à personne'],
  ] as const) {
    await page.locator('[role=toolbar] button ::-p-text(Attribuer)').click();
    await page.waitForSelector('[aria-label="Chercher une personne"]:focus');
    await page.keyboard.type(`${typed}\n`);
    await notice(told);
  }
  await page.locator('[role=toolbar] button ::-p-text(Terminer)').click();
  await notice('2 tâches terminées');
  // Neither the last card nor those that come back show their check boxes any more.
  await page.waitForFunction(() => document.querySelectorAll('[data-task]').length === 1);
  expect(await page.$('[data-selecting]')).toBeNull();
  // The listing fails that would bring them back, and the window asks once more by itself.
  const answerAgain = await failCallsOf(page, 'list-open-tasks');
  await page.locator('button ::-p-text(Annuler)').click();
  await page.waitForSelector('main [role=alert] ::-p-text(Réessayer)');
  // Calls get through again only once the failure is on the screen, so the recovery really starts
  // from there.
  await answerAgain();
  await page.waitForFunction(() => document.querySelectorAll('[data-task]').length === 3);
  await page.waitForSelector('main [role=alert]', { hidden: true });
  expect(await page.$('[data-selecting]')).toBeNull();
});
