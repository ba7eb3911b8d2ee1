/*
 * Drives a real browser through the calendar of a running application whose online agenda is a
 * simulated backend in the same process. One backend object is shared by all the tests: they put
 * persons, patients and visits into it, act through the page, and then read its arrays to see what
 * was written. The application is shared too, so the tests run in order and later ones meet what
 * earlier ones left behind. Faults are injected either by arming a service for a single route or
 * by declaring the whole backend down.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { testAccount } from '#backend/online/testing.ts';
import { instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { addAppointment, addTempPatient, changeAppointment } from '#stand-ins/online/agenda.ts';
import { Backend } from '#stand-ins/online/backend.ts';
import { requestBooking } from '#stand-ins/online/waiting.ts';
import { addAgenda, pointAt } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { addPractice } from './practice.ts';

const backend = new Backend({ accounts: [testAccount({ firstName: 'Nora', lastName: 'Kayser' })] });
let services: Awaited<ReturnType<typeof startOnlineServices>>;
let application: Application;
// The services run before the application starts. Two doctors are connected to the same backend,
// while the third keeps an agenda in his own local database, which the outage test needs.
beforeAll(async () => {
  services = await startOnlineServices(backend);
  application = await startApplication(async (data) => {
    addPractice(data);
    addDoctor(data, '90000002', 'Dr Paul Klein');
    await goOnline(data, backend);
    await goOnline(data, backend, '90000002');
    addDoctor(data, '90000003', 'Dr Marc Thill');
    // The key 9001 becomes the id of the person, so the sidebar entry can be found by it later.
    addAgenda(data, '90000003', { 9001: 'Dr Marc Thill' });
  });
});
// The application stops first, so that it doesn't run on without the services it calls.
afterAll(async () => {
  await application.stop();
  await services.close();
});

/**
 * Resolves only once the text is visible, not merely present in the document, and rejects on
 * timeout. Awaiting it is therefore an assertion in itself.
 */
const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });

test('a user of the patient app is booked at Doctena too, and a patient without it is invited', async () => {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  // These fields stay on the shared person for the tests below. That is why the assistant who is
  // copied from him further down has to clear the key.
  Object.assign(person, { doctenaPracticeId: 71, doctenaCalendarId: 72, doctenaApiKey: 'key' });
  const guest = addTempPatient(backend, doctor, {
    ...{ name: 'Paul', surname: 'Kayser', email: 'paul@example.org' },
  });
  const page = await application.openPage('/calendar');
  // Opens the form and picks a patient by keyboard alone. Keys go to whatever has the focus, so
  // the focused field is awaited before typing, and the suggestion before Enter.
  const bookFor = async (typed: string, name: string) => {
    await page.locator('[aria-keyshortcuts=N]').click();
    await page.waitForSelector('[name=patient]:focus');
    await page.keyboard.type(typed);
    await see(page, name);
    await page.keyboard.press('Enter');
    // The function runs in the browser and can't see the variables of this test, so the name is
    // handed over as an argument. It reads the current value of the field, not its attribute.
    await page.waitForFunction(
      (name) => document.querySelector<HTMLInputElement>('[name=patient]')?.value === name,
      {},
      name,
    );
  };
  // The dialog closes once the booking has gone through, so the last appointment is read only
  // then. Read earlier, it could still be the one before.
  const save = async () => {
    await page.locator('[role=dialog] [type=submit]').click();
    await page.waitForSelector('[role=dialog]', { hidden: true });
    return backend.agenda.appointments.at(-1)!;
  };

  await bookFor('kayser', 'Kayser Nora');
  await page.locator('label::-p-text(Patient et Doctena)').click();
  // The visit reason has to be filled in before saving, because the booking is expected to carry
  // its id.
  await page.waitForSelector('[data-field=doctenaReason][value="Première visite"]');
  expect(await page.$('[name=sendInvite]')).toBeNull();
  const first = await save();
  // The patient has an account, so the appointment names him by patient_id and leaves
  // patient_temp_id null. The guest below is the opposite case.
  expect(first).toMatchObject({ patient_id: 501, patient_temp_id: null, doctena_visit_reason_id: 1 });
  // An array in toMatchObject must also match in length, so this proves that exactly one
  // appointment was made there.
  expect(backend.agenda.doctenaAppointments).toMatchObject([{ id: first.doctena_appointment_id }]);

  await bookFor('paul kayser', 'Kayser Paul');
  await see(page, 'Inviter paul@example.org');
  // Nothing was clicked for the invitation, so this also shows that it is on by default for a
  // patient with an email address.
  expect(await save()).toMatchObject({ patient_temp_id: guest.id, is_invited: true });
});

test('a retry shows what the first attempt had booked, and saves what was changed since', async () => {
  const { appointments } = backend.agenda;
  // Earlier tests have booked already. Everything from this index on belongs to this test.
  const before = appointments.length;
  const page = await application.openPage('/calendar');
  const save = () => page.locator('[role=dialog] [type=submit]').click();
  // Arms the service before the click, since the fault hits the next request on that route. The
  // request still takes effect and only its answer is lost, which is why the appointment exists
  // afterwards.
  const lose = async (route: string) => {
    services.agenda.next('cut', route);
    await save();
    await page.waitForSelector('[role=alert] ::-p-text(Cela n’a pas fonctionné)');
  };
  await page.locator('[aria-keyshortcuts=N]').click();
  await page.waitForSelector('[name=patient]:focus');
  await page.keyboard.type('thill');
  await see(page, 'Thill Jos');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[name=patient][value="Thill Jos"]');
  await lose('POST /book-appointment');
  await page.locator('[name=doctorNote]').fill('À jeun');
  await save();
  await see(page, 'Le premier essai avait abouti');
  // The second save only reports the earlier booking. The single entry shows that nothing was
  // booked twice, and the null that the note hasn't been written yet.
  expect(appointments.slice(before)).toMatchObject([{ doctor_note: null }]);
  // The third save writes the note into the same appointment: the slice still holds one entry.
  await save();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(appointments.slice(before)).toMatchObject([{ doctor_note: 'À jeun' }]);
});

test('while the online agenda is away, its day and what is being typed stay on screen', async () => {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  const patient = addTempPatient(backend, doctor, {
    ...{ name: 'Élise', surname: 'Muller', external_patient_id: 1 },
  });
  // setHours returns milliseconds, so the end can be had by adding 1,800,000, which is 30 minutes:
  // the visit runs from 12:00 to 12:30 local time.
  const start = new Date().setHours(12, 0, 0, 0);
  const visit = addAppointment(backend, doctor, {
    ...{ person_ids: [person.id], patient_temp_id: patient.id },
    ...{ start_at: new Date(start).toISOString(), end_at: new Date(start + 1_800_000).toISOString() },
  });
  const booking = await application.openPage('/calendar');
  const begin = `[data-queue-entry="${visit.id}"] button::-p-text(Commencer)`;
  // The day must have arrived on this page before the backend goes down, and the note is half
  // typed by then.
  await booking.waitForSelector(`[data-queue-entry="${visit.id}"]`);
  await booking.locator('[aria-keyshortcuts=N]').click();
  await booking.locator('[role=dialog] [role=radiogroup] ::-p-text(Note)').click();
  await booking.locator('[name=noteText]').fill('Réunion');

  // The booking page lives through the failure, while the next one is opened during it and can
  // show only what was kept of the day.
  backend.isDown = true;
  const first = await application.openPage('/calendar');
  for (const page of [first, booking]) await page.waitForSelector('[data-testid=calendar-offline-copy-chip]');
  await see(first, 'Muller Élise');
  // The selector list matches if one of the three is there, so null means that none of these
  // actions is offered from the copy.
  expect(await first.$(`${begin}, [data-new-appointment], ::-p-text(Chercher sa fiche)`)).toBe(null);
  expect(await booking.$eval('[name=noteText]', (field) => (field as HTMLInputElement).value)).toBe(
    'Réunion',
  );

  // A day list that is printed now says how old it is. The copy begins today.
  await first.locator('label::-p-text(7 jours)').click();
  await first.locator(`[data-print-day="${localDay()}"]`).click();
  await first.waitForSelector('[role=dialog] iframe[srcdoc*="Hors ligne"]');
  await first.keyboard.press('Escape');
  await first.waitForSelector('[role=dialog]', { hidden: true });
  // Back to the queue, because the button that is clicked after the outage exists in that view.
  await first.locator('label::-p-text(File)').click();

  // His card is found here, but his visits aren't.
  await first.locator('[aria-keyshortcuts="/"]').fill('muller');
  await first.locator('[role=option]').click();
  await see(first, 'L’agenda en ligne est injoignable');
  // A colleague's agenda that is kept in the practice needs no service.
  const practice = await application.open();
  await practice.goto(new URL('/calendar', practice.url()).href);
  await practice.waitForSelector('[data-testid=calendar-offline-copy-chip]');
  // No visit can go on, but a patient who leaves still pays.
  await practice.locator(`[data-queue-entry="${visit.id}"] button::-p-text(Facturer)`).click();
  await see(practice, 'Saisir les actes');
  expect(await practice.$(begin)).toBe(null);
  // This person's agenda lies in the practice's own database, so booking is offered again and the
  // offline chip goes.
  await practice.locator('[data-calendar-sidebar-person-id="9001"] button').click();
  await practice.waitForSelector('[data-new-appointment]');
  expect(await practice.$('[data-testid=calendar-offline-copy-chip]')).toBe(null);

  backend.isDown = false;
  // Other tabs were opened over this one. A locator waits for animation frames to see that its
  // element stands still, and a browser holds these back in hidden tabs.
  await first.bringToFront();
  await first.locator(begin).click();
  // The click returns before the backend has handled the request, hence the polling. The visit is
  // the very object that the backend changes.
  await expect.poll(() => visit.appointment_status).toBe('in_progress');
  await first.waitForSelector('[data-new-appointment]');
});

test('the patient of an appointment that goes to another person is told, unless the practice says no', async () => {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  // A copy of the first person under a new id. Without the key she isn't connected to the other
  // platform, although he is.
  const assistant = { ...person, id: backend.nextId(), name: 'Léa Hoffmann', doctenaApiKey: null };
  backend.agenda.persons.push(assistant);
  // Both visits carry this reason, so the person who takes them over has to offer it as well.
  backend.agenda.reasons[0]!.personIds.push(assistant.id);
  // What the journeys before have booked for this hour would stand beside the visits, and under the pointer.
  backend.agenda.appointments.splice(0);
  const day = localDay();
  // Minutes count from midnight: 540 is 09:00 and 600 is 10:00, and each visit lasts 30 minutes.
  const visits = [540, 600].map((minute) =>
    addAppointment(backend, doctor, {
      ...{ person_ids: [person.id], patient_id: backend.accounts[0]!.id },
      ...{ appointment_reason_id: backend.agenda.reasons[0]!.id },
      ...{ start_at: instantAt(day, minute), end_at: instantAt(day, minute + 30) },
    }),
  );
  const page = await application.openPage('/calendar');
  await page.locator('label::-p-text(Jour)').click();
  // Both persons are pinned, so that their columns stand side by side and a visit can be dragged
  // across.
  for (const { id } of [person, assistant])
    await page.locator(`[data-calendar-sidebar-person-id="${id}"] [data-testid=calendar-person-pin]`).click();
  for (const [index, visit] of visits.entries()) {
    await page.waitForSelector(`[data-event-id="${visit.id}"]`);
    // Ten minutes into each visit: 550 lies within 540 to 570, and 610 within 600 to 630. The drop
    // uses the same minute, so only the person changes.
    const minute = 550 + 60 * index;
    await page.mouse.move(...(await pointAt(page, person.id, day, minute)));
    await page.mouse.down();
    // The steps send five moves on the way instead of one jump, as a dragging hand would.
    await page.mouse.move(...(await pointAt(page, assistant.id, day, minute)), { steps: 5 });
    await page.mouse.up();
    const box = '[data-testid=move-appointment-notify-patient]';
    await page.waitForSelector(box);
    // Index 0 leaves the box as it is, and index 1 clears it. So the first patient is expected to
    // be told and the second isn't.
    if (index) await page.locator(box).click();
    await page.locator('[role=dialog] button::-p-text(Déplacer)').click();
    await expect
      .poll(() => visit)
      .toMatchObject({ person_ids: [assistant.id], is_patient_told: index === 0 });
  }
});

test('a Doctena appointment that another patient gets is his at Doctena too, though the line was dead', async () => {
  const { persons, appointments, doctenaAppointments } = backend.agenda;
  const [doctor, person] = [backend.doctors[0]!, persons[0]!];
  // The platform's side of the appointment. The visit below points to it through
  // doctena_appointment_id, and both sides are checked at the end.
  const platform = { id: backend.nextId(), doctorId: doctor.id, status: 'CONFIRMED' };
  doctenaAppointments.push(platform);
  const former = addTempPatient(backend, doctor, { name: 'Marc', surname: 'Weis' });
  // The visit lies one day ahead, so a single PageDown in the day view reaches it.
  const tomorrow = addDays(localDay(), 1);
  const visit = addAppointment(backend, doctor, {
    ...{ person_ids: [person.id], patient_temp_id: former.id, appointment_type: 'doctena' },
    ...{ doctena_appointment_id: platform.id, doctena_practice_id: 71, doctena_calendar_id: 72 },
    ...{ start_at: instantAt(tomorrow, 540), end_at: instantAt(tomorrow, 570) },
  });
  const page = await application.openPage('/calendar');
  await page.locator('label::-p-text(Jour)').click();
  await page.keyboard.press('PageDown');
  await page.locator(`[data-event-id="${visit.id}"]`).click();
  await page.waitForSelector('[name=patient]:focus');
  await page.keyboard.type('thill');
  await see(page, 'Thill Jos');
  await page.keyboard.press('Enter');
  await see(page, 'annuler le rendez-vous de Weis Marc et en prendre un pour Thill Jos');
  // Only the next read of this visit is refused. The save stops there and the page asks for
  // another one.
  services.agenda.next('refuse', `GET /appointments/${visit.id}`);
  await page.locator('[role=dialog] [type=submit]').click();
  await see(page, 'Enregistrez encore une fois');
  // As if only the answer had been lost.
  platform.status = 'CANCELLED';
  changeAppointment(backend, visit, { appointment_status: 'rejected' });
  // The page has to learn of the cancellation first, so that the second save starts from a visit
  // that is already rejected.
  await page.waitForSelector(`[data-event-id="${visit.id}"]`, { hidden: true });
  await page.locator('[role=dialog] [type=submit]').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The cancelled visit keeps its former patient. The new patient gets an appointment of his own
  // at the same start, on both sides.
  expect(visit.patient_temp_id).toBe(former.id);
  const booked = appointments.at(-1)!;
  expect([visit.appointment_status, platform.status]).toEqual(['rejected', 'CANCELLED']);
  expect(booked).toMatchObject({ start_at: visit.start_at, appointment_status: 'approved' });
  expect(doctenaAppointments.at(-1)).toMatchObject({
    ...{ id: booked.doctena_appointment_id, patient_name: 'Thill Jos', status: 'CONFIRMED' },
  });
});

test('a practice’s agenda shows the persons of the practice that was chosen', async () => {
  const [weber, klein] = backend.agenda.persons;
  const branch = { id: backend.nextId(), doctorId: klein!.doctorId, name: 'Cabinet Nord', city: 'Clervaux' };
  backend.agenda.practices.push({ ...branch, country: 'Luxembourg' });
  // Only this person moves to the branch. The other one stays outside it and must vanish from the
  // sidebar once the branch is chosen.
  klein!.practiceId = branch.id;
  // The request is for the person outside the branch, so the waiting count is 1 before the choice
  // and 0 after it.
  requestBooking(backend, backend.doctors[0]!, backend.accounts[0]!, { person: weber!, startAt: new Date() });
  const page = await application.open();
  await page.goto(new URL('/calendar', page.url()).href);
  await page.waitForSelector('[data-waiting-count="1"]');
  const listed = ({ id }: { id: number }) => `[data-calendar-sidebar-person-id="${id}"]`;
  await page.waitForSelector(listed(weber!));
  await page.locator('[data-practice-choice=""]').click();
  await see(page, 'Clervaux, Luxembourg');
  await page.locator('[role=dialog] button::-p-text(Cabinet Nord)').click();
  await page.waitForSelector(`[data-practice-choice="${branch.id}"]`);
  await page.waitForSelector(listed(weber!), { hidden: true });
  await page.waitForSelector('[data-waiting-count="0"]');
  await page.locator(`${listed(klein!)} button`).click();
  await page.locator('label::-p-text(Jour)').click();
  await page.locator('[data-print-day]').click();
  await page.waitForSelector('iframe[srcdoc*="Cabinet Nord"]');
});
