/*
 * Checks how the callers whom the agenda knows and the doctor's patient cards find, follow and
 * lose each other. Each test starts with a fresh pair of doctors on offline agendas, and works
 * mostly through the operations by name, as a client would. Cards are added and read directly with
 * the functions of the patients module. Within a test the steps build on each other, so their
 * order matters.
 */
import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addPatient, readCard, resolveAppointmentPatientName, updatePatient } from '../patients/patients.ts';
import { at, testAgendas } from './testing.ts';

/**
 * The accents, the separators in the phone number and a matricule that starts with the birth date
 * let the tests look for her in other spellings than the stored ones.
 */
const elise = {
  surname: 'Müller',
  name: 'Élise',
  matricule: withCheckDigits('19850315123'),
  phone: '621-11 22 33',
  address: 'rue Haute',
  houseNumber: '12',
};

test('the search finds callers and cards, and lists a card once it is booked only as the agenda knows it', async () => {
  const [here] = await testAgendas();
  const localPatientId = addPatient(here, elise) as number;
  await here.ask('add-temp-patient', { surname: 'Muller', name: 'Paul', phone: '691 00 00 00' });
  const found = async (query: string) =>
    (await here.ask('search-agenda-patients', { query })).map(({ source, name }) => `${source} ${name}`);
  // The query has no umlaut, yet finds both. The caller comes before the card.
  expect(await found('muller')).toEqual(['patients_temp Paul', 'patients_local Élise']);

  const booked = await here.ask('add-temp-patient-from-card', { localPatientId });
  // Booking the same card again must give the caller who is already there, not a second one.
  expect(await here.ask('add-temp-patient-from-card', { localPatientId })).toEqual(booked);
  // Each query must find her once, as caller and no longer as card: by names in either order and
  // any case, by part of the phone number, with the country code, by surname and birth year, and
  // by the start of the matricule.
  for (const query of [
    'elise MULLER',
    'MÜLLER, Élise',
    '621 112',
    '+352 621 112 233',
    'müller 1985',
    '19850315',
  ])
    expect(await found(query)).toEqual(['patients_temp Élise']);
  // A percent sign is a wildcard in SQL's LIKE. If it got there as one, this query would list
  // everybody.
  expect(await found('%%')).toEqual([]);

  await here.ask('add-temp-patient', { surname: 'Müller', name: 'Anne' });
  // With a limit of 1 the order matters: Élise, whose first name begins with the last letter
  // typed, must come before Anne, who was added later.
  const [first] = await here.ask('search-agenda-patients', { query: 'muller é', limit: 1 });
  expect(first).toMatchObject({ name: 'Élise' });
});

test('a caller with a matricule gets a card, unless the number is taken, and follows its changes', async () => {
  const [here] = await testAgendas();
  const patientTempId = (await here.ask('add-temp-patient', elise)) as number;
  const id = await here.book('08:00', { patientTempId });
  const cardId = (await here.read(id)).externalPatientId!;
  expect(readCard(here.db, cardId)).toMatchObject({ name: 'Élise', remote_temp_id: patientTempId });
  // The same number under another first name is refused by an answer, not by an exception.
  expect(await here.ask('add-temp-patient', { ...elise, name: 'Paul' })).toMatchObject({ error: 'exists' });

  const home = { address: '7, rue Basse', houseNumber: '' };
  updatePatient(here, cardId, { maidenName: 'Weber', phone: '', ...home });
  // The appointment shows the card's new values. The maiden name goes between surname and first
  // name, emptied fields become null, and the birth date is the 19850315 of the matricule.
  expect(await here.read(id)).toMatchObject({
    patientFullName: 'Müller Weber Élise',
    patientPhone: null,
    ...{ patientStreet: home.address, patientHouseNumber: null, patientBirthDate: '1985-03-15' },
  });
  // The first name given for the appointment is trimmed and wins over the card's, which adds the
  // surnames.
  expect(resolveAppointmentPatientName(here.db, { name: ' Lise ' }, cardId).patientName).toBe(
    'Lise Müller Weber',
  );
});

test("an unlinked caller is offered the cards of his phone number, or a colleague's card, and can be linked", async () => {
  const [here, colleague] = await testAgendas();
  const cardId = addPatient(here, elise) as number;
  const paul = { surname: 'Weber', name: 'Paul', matricule: withCheckDigits('19700101123') };
  addPatient(colleague, paul);
  // The surname is misspelt and there is no matricule, so only the phone number can lead to the
  // card: without separators and country code both are 621112233.
  const caller = (await here.ask('add-temp-patient', {
    surname: 'Muler',
    phone: '+352 621 112 233',
  })) as number;
  const stranger = (await here.ask('add-temp-patient', { surname: 'Weber' })) as number;
  // The matricule comes by an update and not with the new caller. He stays without a card here,
  // which the match with the colleague's card below needs.
  await here.ask('update-temp-patient', { id: stranger, matricule: paul.matricule });
  const [first, second] = [
    await here.book('08:00', { patientTempId: caller }),
    await here.book('09:00', { patientTempId: stranger }),
  ];
  const matches = () =>
    here.ask('agenda-card-matches', { person: here.person, from: at('00:00'), to: at('23:00') });
  expect(await matches()).toMatchObject([
    { id: first, tempPatientMatches: [{ id: cardId }] },
    { id: second, otherDoctorMatch: { doctorCode: colleague.doctor } },
  ]);

  await here.ask('link-temp-patient', { id: caller, externalPatientId: cardId });
  // Paul has no card here yet. It is copied from the colleague's by the matricule, and the answer
  // holds the id of the copy.
  const copy = await here.ask('link-temp-patient', {
    id: stranger,
    options: { copyFromMatricule: paul.matricule },
  });
  expect(readCard(here.db, copy.externalPatientId)?.name).toBe('Paul');
  expect(await matches()).toEqual([]);
  expect(await here.ask('agenda-card-links', { patientId: cardId })).toMatchObject([
    { appointments: [{ id: first }] },
  ]);

  // A deleted card is none, until it is restored.
  const remove = () => here.ask('delete-patient', { id: cardId });
  const restore = () => here.ask('restore-patient', { id: cardId });
  await remove();
  // Deleting the card hides the link from the appointment but doesn't forget it, as the restored
  // card is back under the same id.
  expect((await here.read(first)).externalPatientId).toBeNull();
  await restore();
  expect((await here.read(first)).externalPatientId).toBe(cardId);
  // Meanwhile the caller may have got another card.
  await remove();
  await here.ask('link-temp-patient', { id: caller, externalPatientId: copy.externalPatientId });
  await restore();
  // The restored card must not take the caller back from the card that he got in the meantime.
  expect(readCard(here.db, cardId)?.remote_temp_id).toBeNull();
  await here.ask('link-temp-patient', { id: caller, externalPatientId: cardId });

  await here.ask('unlink-temp-patient', { id: caller });
  expect(readCard(here.db, cardId)?.remote_temp_id).toBeNull();
  expect(await matches()).toHaveLength(1);
});

test('a caller under the number of a relative hides no card, and a card taken over joins the one that is here', async () => {
  const [here, colleague] = await testAgendas();
  // Enters the matricule in a second step, so that the caller gets no card by it.
  const enter = async (person: { surname: string; name: string }, matricule: string) => {
    const id = (await here.ask('add-temp-patient', person)) as number;
    await here.ask('update-temp-patient', { id, matricule });
    return id;
  };
  addPatient(here, elise);
  await enter({ surname: 'Müller', name: 'Tom' }, elise.matricule);
  const found = await here.ask('search-agenda-patients', { query: 'muller' });
  // Tom has the number of Élise's card but another name, so her card must stay in the list beside
  // him.
  expect(found.map(({ name }) => name)).toEqual(['Tom', 'Élise']);

  const paul = { surname: 'Weber', name: 'Paul' };
  const matricule = withCheckDigits('19700101123');
  // This card has no matricule, only the name and a birth date that agrees with 19700101 in the
  // colleague's number. The copy must recognise it, return its id and fill in the number, not add
  // a second Paul.
  const own = addPatient(here, { ...paul, birthDate: '1970-01-01', noMatricule: true }) as number;
  addPatient(colleague, { ...paul, matricule });
  const link = { id: await enter(paul, matricule), options: { copyFromMatricule: matricule } };
  expect(await here.ask('link-temp-patient', link)).toMatchObject({ externalPatientId: own });
  expect(readCard(here.db, own)?.matricule).toBe(Number(matricule));
});

test('a patient is new until the day after his first consultation, at the practice and at each doctor', async () => {
  const [here, colleague] = await testAgendas();
  const cardId = addPatient(colleague, elise) as number;
  const patientTempId = (await here.ask('add-temp-patient', { surname: 'Müller' })) as number;
  await here.ask('update-temp-patient', { id: patientTempId, matricule: elise.matricule });
  // The only consultation is the colleague's, on the morning of the 3rd. The caller here shares
  // nothing but the matricule with that patient.
  colleague.db
    .run`INSERT INTO consultation_data (patient_id, created_at, data) VALUES (${cardId}, '2025-03-03 09:00:00', '{}')`;
  // `startDatetime` replaces the one that `book` makes from the empty time. Both appointments are
  // at noon, so the first is after the consultation but on the same day.
  for (const day of ['03', '04']) await here.book('', { patientTempId, startDatetime: at('12:00', day) });
  const range = { person: here.person, from: at('00:00'), to: at('00:00', '05') };
  // On the 3rd he still counts as new, on the 4th no longer. To this doctor he is new on both
  // days, since he was only at the colleague's.
  expect(await here.ask('agenda-first-visits', range)).toMatchObject([
    { isNewPatient: true, isNewToDoctor: true },
    { isNewPatient: false, isNewToDoctor: true },
  ]);
});
