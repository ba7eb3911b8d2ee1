import { expect, onTestFinished, test, vi } from 'vitest';
import { addTempPatient } from '#stand-ins/online/agenda.ts';
import type { AppAccount } from '#stand-ins/online/backend.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { onChange } from '../../core/events.ts';
import { testAccount, testOnlineBackend } from '../../online/testing.ts';
import {
  addPatient,
  getPatientBackendPatientId,
  relationExistsBetween,
  takeCard,
} from '../../patients/patients.ts';
import { jean } from '../../patients/testing.ts';
import { at } from '../testing.ts';

/** Anna uses the patient app, with her daughter Léa and her son Max there. Her card is linked to her account. */
async function practiceWithFamily() {
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  // A relation is told from the side of the account that holds the list: in the children's
  // families, 501 is the parent. Both lists share this one object, so a test that changed it would
  // change it for Léa and Max alike.
  const mother = { patientId: 501, relationshipType: 'parent' };
  // Tests pick these by position: 0 is Anna, 1 Léa, 2 Max. The first gives no id and is 501. Max
  // has no matricule, so his birth date has to stand in for it.
  const accounts = [
    testAccount({
      family: [
        { patientId: 502, relationshipType: 'child' },
        { patientId: 503, relationshipType: 'child' },
      ],
    }),
    testAccount({ id: 502, firstName: 'Léa', matricule: '2015060112345', family: [mother] }),
    testAccount({
      id: 503,
      firstName: 'Max',
      matricule: undefined,
      birthDate: '2017-02-03',
      family: [mother],
    }),
  ] as [AppAccount, AppAccount, AppAccount];
  // The service gets the same objects that the tests keep, not copies. That is why a later
  // `accounts[1].phone = …` is at once what the app knows, and why `accounts[0].cards` shows what
  // the service has stored.
  backend.accounts.push(...accounts);
  // Writes straight into the database, without a request. Whatever isn't given here is Jean's, so
  // two cards made this way differ only in name, surname and matricule.
  const card = (name: string, matricule: string, surname = 'Muster') =>
    addPatient(here, { ...jean, name, surname, matricule }) as number;
  const anna = card('Anna', '1980010112345');
  await here.ask('link-app-patient', { id: 501, externalPatientId: anna });
  // Asks anew at every call, so it shows changes made to the accounts since. The answer is keyed
  // by account, and the `!` hides that the key is absent when the service couldn't be read.
  const family = async () => (await here.ask('patient-families', { patientIds: [501] }))['501']!;
  const accountOf = (id: number) => getPatientBackendPatientId(here.db, id);
  // `index` counts in Anna's family, not in `accounts`: 0 is Léa and 1 is Max. The family is read
  // before the import is sent, so a failure queued without a path would hit that reading first.
  // `more` comes last and can replace the anchor.
  const bring = async (index: number, more: object = {}) =>
    here.ask('import-family-member', {
      anchorLocalPatientId: anna,
      anchorBackendPatientId: 501,
      member: (await family())[index]!,
      ...more,
    });
  return { ...here, backend, standIn, accounts, anna, card, family, accountOf, bring };
}

test('an account is linked to a card at both sides, and replaces another one only when it is named', async () => {
  const { ask, anna, accounts, accountOf, card } = await practiceWithFamily();
  // The same link was made in the set-up. Asking for it again must be accepted, while another
  // account for this card is refused below as long as 501 isn't named as the one to give way.
  await ask('link-app-patient', { id: 501, externalPatientId: anna });
  await expect(ask('link-app-patient', { id: 502, externalPatientId: anna })).rejects.toMatchObject({
    code: 'DOSSIER_LINKED_TO_OTHER_ACCOUNT',
  });
  expect(accounts[0].cards).toEqual({ 1: anna });
  expect(await ask('dossier-app-account', { patientId: anna })).toMatchObject({ backendPatientId: 501 });

  await ask('link-app-patient', {
    id: 502,
    externalPatientId: anna,
    options: { replacedBackendPatientId: 501 },
  });
  expect(accountOf(anna)).toBe(502);
  const lea = card('Léa', '2015060112345');
  // An account is on one card at a time. Giving 502 to Léa's card takes it off Anna's, so the pair
  // turns from 502 and nothing into null and 502.
  await ask('set-card-of-app-patient', { id: 502, external_patient_id: lea });
  expect([accountOf(anna), accountOf(lea)]).toEqual([null, 502]);
  await ask('unlink-app-patient', { id: 502 });
  expect(accountOf(lea)).toBeNull();
  // The card is free as soon as the request returns, but the service may hear of it later, hence
  // the poll. Its entry stays, with null as the card.
  await expect.poll(() => accounts[1].cards).toEqual({ 1: null });
});

test('a member of the family gets a card, his account and the relation, once', async () => {
  const { db, anna, family, accountOf, bring, ask } = await practiceWithFamily();
  expect(await family()).toMatchObject([
    { firstName: 'Léa', localPatientId: null, localMatches: [], otherDoctorMatch: null },
    { firstName: 'Max' },
  ]);
  const added = await bring(0);
  const lea = added.memberLocalPatientId;
  expect(added).toMatchObject({ created: true, relationCreated: true, backendLinked: true });
  expect(accountOf(lea)).toBe(502);
  expect(await ask('get-patient-relations', { id: anna })).toMatchObject([
    { name: 'Léa', relationType: 'child' },
  ]);
  // The second import finds the card by what the first one left, so neither a card nor a relation
  // is added twice.
  expect(await bring(0)).toMatchObject({ memberLocalPatientId: lea, created: false, relationCreated: false });

  const { memberLocalPatientId: max } = await bring(1);
  // Without a matricule the card is marked `no_matricule`, and its birth date must come from the
  // app, since a generated number says nothing about him.
  expect(db.get`SELECT no_matricule, birth_date FROM patients WHERE id = ${max}`).toEqual({
    no_matricule: 1,
    birth_date: '2017-02-03',
  });

  // What Léa's mother changes in the app shows, and can be written into the card.
  const before = (await family())[0]!;
  // Differences are only worked out for a card that has both the relation and the account, so the
  // two flags must be true for the empty list to mean anything.
  expect(before).toMatchObject({ relationExistsLocally: true, backendIdLinked: true, changedFields: [] });
});

test('a changed field of the app shows beside the card’s, and is taken over', async () => {
  const { ask, accounts, bring, family } = await practiceWithFamily();
  const { memberLocalPatientId: patientId } = await bring(0);
  // The app has one phone number, and the address in one line.
  const phones = { phone: '26 11 22', additionalPhone: '691000222' };
  const home = {
    houseNumber: '12',
    address: 'rue Haute',
    postalCode: '4000',
    city: 'Esch',
    country: 'Luxembourg',
  };
  await ask('update-patient', { id: patientId, ...phones, ...home });
  Object.assign(accounts[1], {
    phone: '+352 691 000 222',
    address: '12, rue Haute, 4000 Esch',
    country: 'Luxemburg',
  });
  // Nothing differs although the texts do: the app's number equals the card's second one once
  // prefix and spaces are gone, the single line holds the same street, number and town, and both
  // spellings of the country lead to one code.
  expect((await family())[0]!.changedFields).toEqual([]);
  accounts[1].phone = '+352 691 000 111';
  const { changedFields } = (await family())[0]!;
  // Both numbers of the card are compared, but `local` shows only its first. So 26 11 22 stands
  // beside the new number, although it was 691000222 that matched before.
  expect(changedFields).toEqual([{ field: 'phone', local: '26 11 22', backend: '+352 691 000 111' }]);
  // Turns the list into the fields to write, here `{ phone: '+352 691 000 111' }`. Fields that
  // aren't sent keep their value, as the name does below.
  const changes = Object.fromEntries(changedFields.map(({ field, backend }) => [field, backend]));
  expect(await ask('update-patient-from-app', { patientId, ...changes })).toMatchObject({ success: true });
  expect(await ask('get-patient', { id: patientId })).toMatchObject({
    name: 'Léa',
    phone: '+352 691 000 111',
  });
  expect((await family())[0]!.changedFields).toEqual([]);
});

test('nobody gets another person’s card', async () => {
  const { db, ask, anna, card, accounts, accountOf, bring } = await practiceWithFamily();
  const cards = () => db.value<number>`SELECT count(*) FROM patients`;
  const before = cards();
  // The chosen card is the mother's own, which is the anchor of the import. A member can't be put
  // on it.
  await expect(bring(0, { existingLocalPatientId: anna })).rejects.toMatchObject({
    code: 'family_member_is_patient',
  });
  // The mother typed her own number for her daughter.
  accounts[1].matricule = '1980010112345';
  await expect(bring(0)).rejects.toMatchObject({ code: 'family_number_of_other' });
  accounts[1].matricule = '0000000000000';
  await expect(bring(0)).rejects.toMatchObject({ code: 'FAMILY_MEMBER_MISSING_IDENTITY' });
  accounts[1].matricule = '2015060112345';

  // The page was loaded before the account moved to another card.
  await expect(bring(0, { anchorBackendPatientId: 503 })).rejects.toMatchObject({
    code: 'family_anchor_relinked',
  });
  // This is the one card the test adds itself, and the reason why the count at the end is `before
  // + 1` and not `before`.
  const stranger = card('Paul', '1970010112345');
  await expect(bring(0, { anchorLocalPatientId: stranger })).rejects.toMatchObject({
    code: 'family_anchor_relinked',
  });

  // A link that the service refuses leaves no card behind.
  Object.freeze(accounts[1]);
  // A frozen account can still be read, so the family arrives as usual, but storing the link on it
  // throws. The import has made Léa's card by then and must take it away again.
  await expect(bring(0)).rejects.toThrow();
  expect(cards()).toBe(before! + 1);
  expect(accountOf(anna)).toBe(501);
  expect(await ask('get-patient-relations', { id: anna })).toEqual([]);
});

test('a card that was here before stays when the link of a member without a matricule is refused', async () => {
  const { db, doctor, accounts, bring } = await practiceWithFamily();
  const max = { ...jean, name: 'Max', surname: 'Muster', matricule: '2017020300000', noMatricule: true };
  addPatient(addDoctor(), max);
  // The colleague's card is taken over before the import, so here it already belongs to this
  // doctor. Undoing the refused import may remove only what the import itself created.
  const own = takeCard({ db, doctor }, max).patientId;
  Object.freeze(accounts[2]);
  await expect(bring(1)).rejects.toThrow();
  expect(db.value`SELECT id FROM patients WHERE name = 'Max'`).toBe(own);
});

test('a link whose answer is lost is made again, so that the card knows of it too', async () => {
  const { db, ask, anna, standIn } = await practiceWithFamily();
  // Clears the card's side alone; the service still has the link from the set-up. The account can
  // only come back to the card if the request goes on after its answer was lost.
  db.run`UPDATE patients SET backend_patient_id = NULL WHERE id = ${anna}`;
  standIn.next('cut');
  await ask('link-app-patient', { id: 501, externalPatientId: anna });
  expect(db.value`SELECT backend_patient_id FROM patients WHERE id = ${anna}`).toBe(501);
});

test('wherever the line is cut, a removed link reaches nobody any more, and card and service agree in the end', async () => {
  const { ask, anna, accounts, accountOf, card, standIn, ...here } = await practiceWithFamily();
  // The refused and cut requests below are expected to be logged, which would only clutter the
  // output of the tests.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const links = async () => (await ask('agenda-card-links', { patientId: anna })).map(({ id }) => id);
  // An empty outbox means that nothing waits to be sent to the service any more. Only then can the
  // two sides be compared.
  const isSettled = () => here.db.get`SELECT 1 FROM outbox` === undefined;
  standIn.next('refuse', 'DELETE /calendar/patients');
  // The service refuses the removal, yet the request succeeds and the card is free at once. Nobody
  // is reached through the old link while the removal is still to be repeated.
  await ask('unlink-app-patient', { id: 501 });
  expect([accountOf(anna), await links()]).toEqual([null, []]);
  // The next link waits for the removal, which would take it away.
  await ask('link-app-patient', { id: 501, externalPatientId: anna });
  await expect.poll(isSettled).toBe(true);
  expect([accountOf(anna), accounts[0].cards]).toEqual([501, { 1: anna }]);

  // An earlier version has left the account with the card alone.
  accounts[0].cards = {};
  // The service names no card here, so 501 can only come from the card itself.
  expect(await links()).toEqual([501]);

  const lea = card('Léa', '2015060112345');
  // One lost answer is made good by a second attempt, as the test before shows. It takes two to
  // leave the outcome unknown, which the caller is told as an error, although the link is
  // completed afterwards.
  for (const _ of [1, 2]) standIn.next('cut', 'POST /calendar/patients');
  const linking = ask('link-app-patient', { id: 502, externalPatientId: lea });
  await expect(linking).rejects.toThrow('service_outcome_unknown');
  await expect.poll(isSettled).toBe(true);
  expect([accountOf(lea), accounts[1].cards]).toEqual([502, { 1: lea }]);
});

test('a card stays if the service may have linked it before the line was cut', async () => {
  const { db, accounts, bring, standIn } = await practiceWithFamily();
  // A service that restarts cuts the line, and a proxy then refuses for it.
  for (const failure of ['cut', 'refuse'] as const) standIn.next(failure, 'POST /calendar/patients');
  await expect(bring(0)).rejects.toMatchObject({ code: 'service_outcome_unknown' });
  // A cut loses the answer, not the request: the service has stored Léa's card. Had the later
  // refusal been taken as final and the card removed, the account would point to a card that no
  // longer exists.
  expect(accounts[1].cards).toEqual({ 1: db.value`SELECT id FROM patients WHERE name = 'Léa'` });
});

test('a family that can’t be read is no change, after which the pages would ask for it again and again', async () => {
  const { family, standIn } = await practiceWithFamily();
  const told: string[] = [];
  onTestFinished(onChange(({ kind }) => void told.push(kind)));
  // Matches by the start of the path: the families are read from `patients/family/by-ids`.
  standIn.next('cut', 'POST /patients/family');
  // Undefined, not an empty list, which would say that the account has no family.
  expect(await family()).toBeUndefined();
  expect(told).toEqual([]);
});

test('a card that holds another account is relinked only after a confirmation that still holds', async () => {
  const { db, ask, anna, card, accountOf, bring } = await practiceWithFamily();
  const lea = card('Léa', '2015060112345');
  await ask('link-app-patient', { id: 503, externalPatientId: lea });
  // Linking alone has brought the relation, since the family of 503 names 501 as parent and Anna's
  // card holds that account.
  expect(relationExistsBetween(db, anna, lea)).toBe(true);
  const asked = await bring(0);
  expect(asked).toMatchObject({
    requiresRelinkConfirmation: true,
    currentOwner: 'Muster Léa',
    currentOwnerBackendId: 503,
    dossierFamilyRelations: [{ relatedPatientId: anna, relationType: 'parent' }],
    memberAccountDossiers: [],
  });
  expect(accountOf(lea)).toBe(503);

  const agreed = { confirmRelink: true, existingLocalPatientId: lea, memberAccountDossierIds: [] };
  // A confirmation has to name the account it replaces. Without one it is refused; with 999, which
  // isn't the holder, the page is told that its question is outdated.
  await expect(bring(0, agreed)).rejects.toMatchObject({ code: 'family_relink_needs_update' });
  expect(await bring(0, { ...agreed, replacedBackendPatientId: 999 })).toMatchObject({
    confirmationOutdated: true,
  });
  // Meanwhile a colleague linked Léa's account to another card.
  const other = card('Lea', '2015060112346');
  await ask('link-app-patient', { id: 502, externalPatientId: other });
  expect(await bring(0, { ...agreed, replacedBackendPatientId: 503 })).toMatchObject({
    confirmationOutdated: true,
    memberAccountDossiers: [{ id: other }],
  });
  const last = { ...agreed, replacedBackendPatientId: 503, memberAccountDossierIds: [other] };
  // Now both parts agree with the present state: 503 is on Léa's card, and 502 on the other one.
  // Only then is 502 moved, which leaves the other card without an account.
  expect(await bring(0, last)).toMatchObject({ backendLinked: true });
  expect([accountOf(lea), accountOf(other)]).toEqual([502, null]);
  expect(relationExistsBetween(db, anna, lea)).toBe(true);
});

test('a colleague’s card is copied, and a minor’s parents come along', async () => {
  const { backend, accounts, anna, card, ...here } = await practiceWithFamily();
  const colleague = addDoctor();
  addPatient(colleague, {
    ...jean,
    name: 'Léa',
    surname: 'Muster',
    matricule: '2015060112345',
    city: 'Wiltz',
  });
  const father = testAccount({ id: 504, firstName: 'Tom', matricule: '1979010112345' });
  father.family = [{ patientId: 502, relationshipType: 'child' }];
  backend.accounts.push(father);
  accounts[1].family!.push({ patientId: 504, relationshipType: 'parent' });
  const lea = await here.bring(0, { withParents: true });
  // Both parents count, also Anna, who had a card already. Only Tom's has to be made.
  expect(lea).toMatchObject({ created: true, importedParents: 2 });
  expect(await here.ask('get-patient', { id: lea.memberLocalPatientId })).toMatchObject({ city: 'Wiltz' });
  const relatives = await here.ask('get-patient-relations', { id: lea.memberLocalPatientId });
  expect(relatives.map(({ name }) => name).sort()).toEqual(['Anna', 'Tom']);
});

test('a restored card takes its account back at the service too, or leaves it with its holder', async () => {
  const { ask, anna, card, accounts, accountOf, standIn, backend } = await practiceWithFamily();
  const person = backend.agenda.persons[0]!.id;
  await ask('book-appointment', { personId: person, patientId: 501, startDatetime: at('08:00') });
  const cardOfVisit = async () =>
    (await ask('agenda-appointments', { person, from: at('07:00'), to: at('09:00') }))[0]!.externalPatientId;
  expect(await cardOfVisit()).toBe(anna);
  await ask('delete-patient', { id: anna });
  expect(await cardOfVisit()).toBeNull();
  const twin = card('Anna', '1980010112346');
  await ask('link-app-patient', { id: 501, externalPatientId: twin });
  // The account has gone to the twin meanwhile, so the card isn't restored without a decision. The
  // answer must name the holder that was seen, and another one, such as 999, is turned down.
  expect(await ask('restore-patient', { id: anna })).toMatchObject({ error: 'appAccountHeld' });
  const take = { id: anna, appAccount: 'withAccount', holderPatientId: twin } as const;
  expect(await ask('restore-patient', { ...take, holderPatientId: 999 })).toMatchObject({
    holderChanged: true,
  });
  standIn.next('refuse');
  await expect(ask('restore-patient', take)).rejects.toThrow();
  expect(accountOf(twin)).toBe(501);
  const announced: string[] = [];
  const stop = onChange(({ kind }) => announced.push(kind));
  expect(await ask('restore-patient', take)).toEqual({ success: true });
  stop();
  // Those on screen still lead to the twin.
  expect(announced).toContain('appointments');
  expect([accountOf(anna), accountOf(twin), accounts[0].cards]).toEqual([501, null, { 1: anna }]);
});

test('a card that comes back brings no account along whose link was removed meanwhile', async () => {
  const { ask, anna, card, accountOf } = await practiceWithFamily();
  await ask('delete-patient', { id: anna });
  const options = { verified: true };
  // While Anna's card is deleted, her account goes to Jos and is then released there. Her card
  // must not bring back 501 from the time before its deletion.
  await ask('link-app-patient', { id: 501, externalPatientId: card('Jos', '1970010112345'), options });
  await ask('unlink-app-patient', { id: 501 });
  await ask('restore-patient', { id: anna });
  expect(accountOf(anna)).toBeNull();
});

test('a card that was created before the service failed is used by the next attempt', async () => {
  const { ask, db, standIn, backend } = await practiceWithFamily();
  const paul = { surname: 'Thill', name: 'Paul', matricule: '1970010112345', doctenaPatientId: 7 };
  standIn.next('refuse');
  await expect(ask('add-temp-patient', paul)).rejects.toThrow();
  const patient = await ask('add-temp-patient', paul);
  // One row proves that the second attempt took the card left by the first, and now knows its
  // entry at the service.
  expect(db.all`SELECT remote_temp_id AS id FROM patients WHERE name = 'Paul'`).toEqual([{ id: patient }]);
  expect(backend.agenda.tempPatients).toMatchObject([{ id: patient, doctena_patient_id: 7 }]);
});

test('a patient of the app is found once, though the service has neither her card nor her number', async () => {
  const { ask, accounts } = await practiceWithFamily();
  Object.assign(accounts[0], { cards: undefined, matricule: undefined });
  // A list must match in length too, so this also proves that card and account were joined into
  // one hit. Only the account number on the card can do that here.
  expect(await ask('search-agenda-patients', { query: 'muster anna' })).toMatchObject([
    { source: 'patients' },
  ]);
});

test('a card that holds an account is booked with the app, until its patient leaves the app', async () => {
  const { ask, backend, anna, accounts } = await practiceWithFamily();
  // The service knows her under another name than the practice.
  Object.assign(accounts[0], { lastName: 'Weber', matricule: undefined });
  expect(await ask('search-agenda-patients', { query: 'muster anna' })).toMatchObject([
    { source: 'patients_local', id: anna, hasPublicKey: true },
  ]);
  const former = { surname: 'Muster', name: 'Anna', external_patient_id: anna };
  const { id } = addTempPatient(backend, backend.doctors[0]!, former);
  expect(await ask('search-agenda-patients', { query: 'muster anna' })).toMatchObject([
    { source: 'patients_temp', id, hasPublicKey: true },
  ]);
  backend.agenda.tempPatients.pop();
  const typed = { name: 'Anna', surname: 'Muster', matricule: '1980010112345' };
  expect(await ask('add-temp-patient', typed)).toMatchObject({ error: 'exists' });
  const patientOf = () => ask('add-temp-patient-from-card', { localPatientId: anna });
  expect(await patientOf()).toEqual({ patientId: 501, tempPatientId: null });
  expect(backend.agenda.tempPatients).toEqual([]);
  backend.accounts.shift();
  expect(await patientOf()).toEqual({ patientId: null, tempPatientId: expect.any(Number) });
});

test('a patient whom the doctor’s other place has linked last has her own card here, and is booked with her app', async () => {
  const { ask, backend, anna, accounts, card, db } = await practiceWithFamily();
  const person = backend.agenda.persons[0]!.id;
  const jos = card('Jos', '1962110754321', 'Thill');
  const entry = addTempPatient(backend, backend.doctors[0]!, { surname: 'Thill', name: 'Jos' });
  await ask('link-temp-patient', { id: entry.id, externalPatientId: jos });
  // There, Anna has the number of Jos' card, Jos one that nobody has here, and Léa that of Anna's.
  Object.assign(accounts[0], { cards: { 1: jos } });
  Object.assign(accounts[1], { cards: { 1: anna } });
  entry.external_patient_id = 9_000_000;
  // Max has the number of a card without an account. A neighbour uses the app for her son, who is a patient here.
  const paul = card('Paul', '1950010112345', 'Weber');
  Object.assign(accounts[2], { cards: { 1: paul } });
  const son = card('Tim', '2018050412345', 'Klein');
  backend.accounts.push(
    testAccount({ id: 505, firstName: 'Tim', lastName: 'Klein', matricule: '2018050412345' }),
    testAccount({
      ...{ id: 504, firstName: 'Eva', lastName: 'Klein', matricule: '1985010112345', cards: { 1: son } },
      family: [{ patientId: 505, relationshipType: 'child' }],
    }),
  );
  const patients = [
    { patientId: 501 },
    { patientTempId: entry.id },
    { patientId: 502 },
    { patientId: 503 },
    { patientId: 504 },
  ];
  // The visits start at 05:00, one hour apart, and the fifth is at 09:00. A sixth would need
  // another format, as the leading zero is fixed.
  for (const [hour, patient] of patients.entries())
    await ask('book-appointment', { personId: person, startDatetime: at(`0${hour + 5}:00`), ...patient });
  const visits = await ask('agenda-appointments', { person, from: at('04:00'), to: at('11:00') });
  // Anna's own card wins over the one the service names, and Jos is found although his entry names
  // a card unknown here. Léa and Max get none rather than a stranger's, while Eva's visit keeps
  // her son's.
  expect(visits.map(({ externalPatientId }) => externalPatientId)).toEqual([anna, jos, null, null, son]);
  expect(await ask('search-agenda-patients', { query: 'muster anna' })).toMatchObject([
    { source: 'patients', id: 501, externalPatientId: anna },
  ]);
  expect(await ask('add-temp-patient-from-card', { localPatientId: anna })).toEqual({
    patientId: 501,
    tempPatientId: null,
  });

  // Nor does Max get Paul's documents once Paul's cards are merged.
  const twice = card('Paul', '1950010112346', 'Weber');
  const merged = await ask('merge-patients', { id: twice, otherId: paul });
  await expect.poll(() => db.value`SELECT count(*) FROM outbox`).toBe(0);
  expect(db.get`SELECT backend_patient_id AS account FROM patients WHERE id = ${merged.patientId}`).toEqual({
    account: null,
  });
});

test('a visit tells whose card only the service ties to his account, but nothing of a mother’s at her son’s card', async () => {
  const { ask, backend, card } = await practiceWithFamily();
  const person = backend.agenda.persons[0]!.id;
  const [marcel, nadia, son] = [
    card('Marcel', '1970010112345'),
    card('Nadia', '1971010112345'),
    card('Tim', '2018050412345'),
  ];
  backend.accounts.push(
    testAccount({ id: 511, firstName: 'Marc', matricule: '1970010112345', cards: { 1: marcel } }),
    testAccount({ id: 512, firstName: 'Nadia', matricule: '1971010112345', cards: { 1: nadia } }),
    testAccount({ id: 513, firstName: 'Tim', matricule: '2018050412345' }),
    testAccount({
      ...{ id: 514, firstName: 'Eva', matricule: '1985010112345', cards: { 1: son } },
      family: [{ patientId: 513, relationshipType: 'child' }],
    }),
  );
  for (const [hour, patientId] of [501, 511, 512, 514].entries())
    await ask('book-appointment', { personId: person, startDatetime: at(`0${hour + 5}:00`), patientId });
  const range = { person, from: at('04:00'), to: at('10:00') };
  const shown = await ask('agenda-appointments', range);
  expect(shown.map(({ externalPatientId }) => externalPatientId)).toEqual([
    expect.any(Number),
    marcel,
    nadia,
    son,
  ]);
  const lacking = async () =>
    (await ask('agenda-app-differences', range)).flatMap(({ id, lacksAccount }) => (lacksAccount ? id : []));
  // Marcel and Nadia have the numbers of their accounts, but no account on the card. Anna's card
  // holds hers, and Eva's number differs from Tim's, so neither is listed.
  expect(await lacking()).toEqual([shown[1]!.id, shown[2]!.id]);
  await ask('link-app-patient', { id: 511, externalPatientId: marcel });
  expect(await lacking()).toEqual([shown[2]!.id]);
});

test('a changed card reaches its patient in the online agenda', async () => {
  const { ask, backend, anna } = await practiceWithFamily();
  const typed = { surname: 'Muster', name: 'Anna', email: 'anna@example.org' };
  const patient = addTempPatient(backend, backend.doctors[0]!, typed);
  await ask('link-temp-patient', { id: patient.id, externalPatientId: anna });
  await ask('update-patient', { id: anna, phone: '621 555 444' });
  await expect.poll(() => patient.phone).toBe('621 555 444');
  // She gave it when she booked.
  expect(patient.email).toBe(typed.email);
});
