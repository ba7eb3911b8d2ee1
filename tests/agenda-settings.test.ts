/*
 * Works through the settings screens of a practice whose agenda lives in a simulated online
 * backend, and checks what the backend holds after each save. Most of the tests disturb a save on
 * purpose: the backend is down, an answer is lost, or a colleague changes the same data while a
 * form is open. Such a colleague is played by writing into the backend's arrays directly, so the
 * open page doesn't know of it. Backend and application are shared, and what one test saves is
 * there for the next.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { mapService } from '#stand-ins/map.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { type Application, startApplication } from './application.ts';
import { goOnline } from './online-agenda.ts';
import { addPractice } from './practice.ts';

const backend = new Backend();
let application: Application;
let services: StandIn[];
/** Translations wait for it. */
let released = Promise.resolve();
beforeAll(async () => {
  const online = onlineBackend(backend);
  // The order matters, since the tests address them by index: 0 is the online backend and 1 the
  // map service.
  services = await Promise.all([
    startStandIn(async (request) => {
      // The variable is read when the request arrives, so a test can put a pending promise there
      // and hold the answer back. Until then it is resolved and delays nothing.
      if (request.url.pathname.endsWith('/translate')) await released;
      return online(request);
    }),
    startStandIn(mapService),
  ]);
  // The addresses are known only once the services run, and they must be set before the
  // application starts.
  vi.stubEnv('VUZO_ONLINE_BACKEND', services[0]!.address);
  for (const name of ['VUZO_GEOCODER', 'VUZO_MAP_TILES']) vi.stubEnv(name, services[1]!.address);
  application = await startApplication(async (data) => {
    addPractice(data);
    await goOnline(data, backend);
  });
});
afterAll(async () => {
  await application.stop();
  for (const service of services) await service.close();
});

test('the practice’s address places its marker, and a reason is translated while its name is typed on', async () => {
  const page = await application.openPage('/settings/doctor-settings');
  await page.locator('button ::-p-text(Modifier le cabinet)').click();
  await page.locator('[role=dialog] input::-p-aria(Localité)').fill('Ettelbruck');
  await page.waitForSelector('[role=dialog] .leaflet-marker-icon');
  const website = await page.waitForSelector('[role=dialog] input::-p-aria(Site web)');
  // Spaces make this no web address. Saving has to put the focus on the field and name it in the
  // alert.
  await website!.type('cabinet du parc');
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[data-missing] input:focus');
  await page.waitForSelector('[role=alert] ::-p-text(Site web)');
  // Three clicks select the whole text, so that typing replaces it instead of adding to it.
  await website!.click({ count: 3 });
  await website!.type('www.cabinet.lu');
  await page.waitForSelector('[data-missing]', { hidden: true });
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const [practice] = backend.agenda.practices;
  // Only the town was typed. The coordinates come from looking it up at the map service.
  expect(practice).toMatchObject({ city: 'Ettelbruck', latitude: 49.8475, longitude: 6.1042 });

  await page.locator('button ::-p-text(Ajouter un motif)').click();
  await page.locator('[role=dialog] textarea::-p-aria(Nom du motif – Français)').fill('Vaccin');
  const translation = Promise.withResolvers<void>();
  // Set before the button is clicked, otherwise the translation could arrive before the English
  // name is typed.
  released = translation.promise;
  await page.locator('[role=dialog] button ::-p-text(Générer les traductions)').click();
  await page.locator('[role=dialog] [role=tab]::-p-text(English)').click();
  await page.locator('[role=dialog] textarea::-p-aria(Nom du motif – English)').fill('Jab');
  // The answer comes only now, when the English field already has a text.
  translation.resolve();
  await page.waitForSelector('::-p-text(Traductions ajoutées)');
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[data-reason-card=Vaccin]');
  // The typed English name survives, and the translation fills only the German one.
  expect(backend.agenda.reasons.at(-1)).toMatchObject({
    reasonName: { fr: 'Vaccin', de: '[de] Vaccin', en: 'Jab', fallback: 'fr' },
  });
});

test('the profile’s invitation by SMS survives a failed save', async () => {
  const page = await application.openPage('/settings/doctor-settings');
  const edit = () => page.locator('button ::-p-text(Modifier le profil)').click();
  const save = () => page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  const sms = '[role=dialog] textarea::-p-aria(SMS d’invitation – Français)';
  await edit();
  await page.locator(sms).fill('Réservez en ligne');
  backend.isDown = true;
  await save();
  await page.waitForSelector('::-p-text(Cela n’a pas fonctionné)');
  // The same dialog is still open, so the second save sends what was typed before the failure.
  backend.isDown = false;
  await save();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await edit();
  // The form was closed and opened again, so the text is read from the saved profile and not from
  // what was left in the field.
  expect(await page.$eval(sms, (field) => (field as HTMLTextAreaElement).value)).toBe('Réservez en ligne');
});

test('new working hours leave those alone that were added elsewhere meanwhile', async () => {
  const page = await application.openPage('/settings/calendar-person-settings');
  await page.locator('[data-person-card] [aria-label*=Horaires]').click();
  await page.locator('[role=dialog] button ::-p-text(Ajouter)').click();
  await page.waitForSelector('[name=endTime]');
  const { persons, workingHours } = backend.agenda;
  const { id: personId, doctorId } = persons[0]!;
  const friday = { dayOfWeek: 5, startTime: '08:00', endTime: '12:00' };
  // Added after the dialog was opened, so the page has never seen these Friday hours.
  workingHours.push({ id: backend.nextId(), doctorId, personId, ...friday });
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[name=endTime]', { hidden: true });
  // Friday was there first, and the form's own entry follows with day 1, which it offers unless
  // another is chosen. Had the save replaced the whole list, the 5 would be gone.
  expect(workingHours.map(({ dayOfWeek }) => dayOfWeek)).toEqual([5, 1]);
});

test('a leave whose answer was lost is there once after a second click', async () => {
  const page = await application.openPage('/settings/calendar-person-settings');
  await page.locator('[data-person-card] [aria-label*=Exceptions]').click();
  await page.locator('[role=dialog] button ::-p-text(Ajouter)').click();
  const save = () => page.locator('[role=dialog] form button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[role=dialog] form select:focus');
  // The backend carries out the request but its answer is cut off, so the page can't tell whether
  // the leave was saved.
  services[0]!.next('cut', 'POST /calendar/persons');
  await save();
  await page.waitForSelector('[role=alert] ::-p-text(vérifiez avant)');
  await save();
  await page.waitForSelector('[role=dialog] form', { hidden: true });
  // The first attempt had stored the leave. A second click that simply added it again would make
  // two.
  expect(backend.agenda.exceptions).toHaveLength(1);
});

test('whoever changes the same of a person as a colleague sees names and days to choose from', async () => {
  const { practices, persons } = backend.agenda;
  // Copies the first practice under a new id and another name, and returns the id so that a person
  // can be assigned to it.
  const add = (name: string) => {
    practices.push({ ...practices[0]!, id: backend.nextId(), name });
    return practices.at(-1)!.id;
  };
  const theirs = add('Cabinet de la Gare');
  add('Cabinet du Parc');
  const page = await application.openPage('/settings/calendar-person-settings');
  await page.locator('[data-person-card] [aria-label*=Modifier]').click();
  await page.locator('[role=dialog] input::-p-aria(Cabinet)').click();
  await page.locator('[role=option]::-p-text(Cabinet du Parc)').click();
  await page.locator('[role=dialog] input::-p-aria(Réservations autorisées jusqu’au)').fill('31.12.2027');
  // The colleague's change to the same two fields comes between opening the form and saving it,
  // which is what makes the conflict.
  Object.assign(persons[0]!, { practiceId: theirs, bookingAllowedUntilDate: '2027-06-30' });
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('::-p-text(Modifié entre-temps)');
  // Both versions of both fields have to be readable: the practices by name and not by id, and the
  // stored 2027-06-30 as 30/06/2027.
  for (const shown of ['Cabinet de la Gare', 'Cabinet du Parc', '30/06/2027', '31/12/2027'])
    await page.waitForSelector(`[role=dialog] form ::-p-text(${shown})`);
});
