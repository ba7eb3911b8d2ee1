/*
 * Plays through what the agenda shows of a patient while a caller's record is linked to a card,
 * linked to another one or unlinked, and while the card itself changes. Each test sets up its own
 * practice, books visits for such records and compares the whole day, in both agenda modes. The
 * order of booking and linking is the point of most steps, because a visit that exists already has
 * to follow a later link or edit.
 */
import { describe, expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { writeCard } from '../patients/cards/card.ts';
import { addPatient, changeImportedPatient, updatePatient } from '../patients/patients.ts';
import { testAgendas } from './testing.ts';

const phone = '621 111 111';
const anna = {
  ...{ surname: 'Muster', name: 'Anna', matricule: withCheckDigits('19850315123'), phone },
  ...{ insurance: 'CNS', address: 'rue Haute', city: 'Esch' },
};
/**
 * Lea shares her mother's telephone, address and insurance. Only the first name and the matricule
 * tell which of the two cards a visit's details came from.
 */
const lea = { ...anna, name: 'Lea', matricule: withCheckDigits('20190601123') };

describe.each(['offline', 'online'] as const)('in an %s agenda', (mode) => {
  async function practice() {
    const [here, colleague] = await testAgendas(mode);
    const [mother, child] = [anna, lea].map((card) => addPatient(here, card) as number) as [number, number];
    const caller = (fields: object) => here.ask('add-temp-patient', fields) as Promise<number>;
    const fromCard = async (localPatientId: number) =>
      (await here.ask('add-temp-patient-from-card', { localPatientId })).tempPatientId;
    // `verified` is the user's word that caller and card are the same person. Without it, a caller
    // named Lea keeps her name on her mother's card; with it, the visit shows the card's name.
    const link = (id: number, externalPatientId: number, verified = false) =>
      here.ask('link-temp-patient', { id, externalPatientId, options: { verified } });
    // The visit belongs to the caller's record and not to a card, so linking that record later
    // changes what the booked visit shows.
    const book = (time: string, patientTempId: number | null) =>
      here.book(time, { patientTempId, reasonId: here.reason });
    /** What a change of a card or link has come to, which reaches the online agenda a moment later. */
    const expectDay = (visits: object[], of: typeof here = here) =>
      expect.poll(() => of.day()).toMatchObject(visits);
    return { here, colleague, mother, child, caller, fromCard, link, book, expectDay };
  }

  test('a child who was linked to her mother’s card stays herself, also at a colleague’s', async () => {
    const { here, colleague, mother, child, caller, fromCard, link, book, expectDay } = await practice();
    const id = await caller({ surname: 'Muster', name: 'Lea', phone });
    const first = await book('08:00', id);
    await link(id, mother);
    const second = await book('09:00', await fromCard(mother));
    const [leas, annas] = [{ patientFullName: 'Muster Lea' }, { patientFullName: 'Muster Anna' }];
    // The list has to match in length and order, by time of day. Lea's visit has no matricule
    // here, because the one on the linked card is her mother's.
    await expectDay([{ ...leas, patientMatricule: null }, annas]);

    await link(id, child);
    const visits = [
      { ...leas, id: first, externalPatientId: child, patientMatricule: lea.matricule },
      { ...annas, id: second, externalPatientId: mother, patientMatricule: anna.matricule },
    ];
    await expectDay(visits);

    // The colleague has other card numbers.
    addPatient(colleague, { ...anna, name: 'Paul', matricule: withCheckDigits('19700101123') });
    // These are created in the opposite order, after a third person's card, so the visits must
    // find their patients by who they are and not by the numbers of the cards here.
    const [theirChild, theirMother] = [lea, anna].map((card) =>
      addPatient(colleague, card, { confirmSameNumberOwner: true }),
    );
    const move = async (from: typeof here, to: typeof here) => {
      for (const id of [first, second]) {
        // The person, the doctor's code and the reason are those of the receiving agenda. The
        // visits keep their ids, so the same two can be moved back afterwards.
        const persons = { fromPersonId: from.person, toPersonId: to.person, targetDoctorCode: to.doctor };
        const moved = await from.ask('move-appointment', { id, ...persons, appointmentReasonId: to.reason });
        expect(moved).toMatchObject({ ok: true });
      }
    };
    await move(here, colleague);
    await expectDay(
      [
        { ...leas, externalPatientId: theirChild },
        { ...annas, externalPatientId: theirMother },
      ],
      colleague,
    );
    // The way back must restore the links to this practice's own cards, not keep the colleague's
    // numbers.
    await move(colleague, here);
    await expectDay(visits);
  });

  test('a mistaken "yes, the same" is corrected without taking along the mother’s next visit', async () => {
    const { mother, child, caller, fromCard, link, book, expectDay } = await practice();
    const id = await caller({ surname: 'Muster', name: 'Lea', phone });
    await book('08:00', id);
    await link(id, mother, true);
    await expectDay([{ patientFullName: 'Muster Anna', externalPatientId: mother }]);
    // The mother's own visit is booked while Lea's record still counts as hers. The correction
    // below must move the 08:00 visit alone and leave this one with the mother.
    await book('09:00', await fromCard(mother));
    await link(id, child, true);
    await expectDay([
      { patientFullName: 'Muster Lea', externalPatientId: child, patientMatricule: lea.matricule },
      { patientFullName: 'Muster Anna', externalPatientId: mother, patientMatricule: anna.matricule },
    ]);
  });

  test('an edit of a card takes only what it changed to the agenda, and a deleted telephone goes', async () => {
    const { here, colleague, mother, caller, link, book, expectDay } = await practice();
    // The caller's telephone differs from the card's, 621 111 111. After the link it stays, while
    // the city and insurance, which the caller didn't give, come from the card.
    const id = await caller({ surname: 'Muster', name: 'Anna', phone: '691 222 222' });
    await book('08:00', id);
    await link(id, mother);
    await expectDay([{ patientPhone: '691 222 222', patientCity: 'Esch', patientInsurance: 'CNS' }]);

    const localPatientId = addPatient(colleague, anna, { confirmSameNumberOwner: true }) as number;
    const { tempPatientId: patientTempId } = await colleague.ask('add-temp-patient-from-card', {
      localPatientId,
    });
    await colleague.book('08:00', { patientTempId, reasonId: colleague.reason });
    await expectDay([{ patientPhone: phone }], colleague);

    // Only the city was edited. If the edit took the whole card along, the caller's telephone
    // would turn into the card's.
    updatePatient(here, mother, { city: 'Mersch' });
    await expectDay([{ patientPhone: '691 222 222', patientStreet: 'rue Haute', patientCity: 'Mersch' }]);
    // The digits are the same as before, but the new spelling still has to reach the visit.
    updatePatient(here, mother, { phone: '691222222' });
    await expectDay([{ patientPhone: '691222222' }]);
    updatePatient(here, mother, { phone: '' });
    // The edits were made here only. The colleague's visit loses its telephone and gets the new
    // city as well, so they also reach a colleague's card of the same patient.
    for (const doctor of [here, colleague])
      await expectDay([{ patientPhone: null, patientCity: 'Mersch' }], doctor);
  });

  test('a telephone that came from a colleague’s later card, another program or a list is the agenda’s too', async () => {
    const { here, colleague, mother, fromCard, book, expectDay } = await practice();
    await book('08:00', await fromCard(mother));
    // Dates the cards here a month before the colleague's, so that the colleague's card counts as
    // the later one and its telephone is taken.
    here.db.run`UPDATE patients SET edited_at = '2026-01-01 10:00:00'`;
    const editedAt = '2026-02-01 10:00:00';
    const theirs = writeCard(
      colleague.db,
      null,
      { ...anna, phone: '691 1' },
      { also: { edited_at: editedAt } },
    );
    await here.ask('bring-patient', { fromDoctor: colleague.doctor, patientId: theirs });
    await expectDay([{ patientPhone: '691 1' }]);
    await here.ask('sync-patient', { ...anna, phone: '691 2' });
    await expectDay([{ patientPhone: '691 2' }]);
    changeImportedPatient(here, mother, { phone: '691 3' });
    await expectDay([{ patientPhone: '691 3' }]);
  });

  test('a link to another card takes along nothing of the former one', async () => {
    const { mother, child, caller, link, book, expectDay, here } = await practice();
    // The caller gave no first name, so even an unverified link fills in Anna's name and
    // matricule.
    const id = await caller({ surname: 'Muster', phone });
    await book('08:00', id);
    await link(id, mother);
    await expectDay([{ patientFullName: 'Muster Anna', patientMatricule: anna.matricule }]);
    // The user says that it is Lea.
    await link(id, child, true);
    const visit = { patientFullName: 'Muster Lea', patientMatricule: lea.matricule, patientInsurance: 'CNS' };
    // No card was given a birth date: it comes from the matricule, which begins with 20190601.
    await expectDay([{ ...visit, patientBirthDate: '2019-06-01', externalPatientId: child }]);
    await here.ask('unlink-temp-patient', { id });
    const nobody = { patientMatricule: null, patientBirthDate: null, patientInsurance: null };
    // The telephone stays although the cards have the same one, because the caller gave it
    // herself. What came from a card goes.
    await expectDay([{ ...nobody, patientPhone: phone, externalPatientId: null }]);
  });

  test('after a wrong link to her card, a patient’s new telephone still reaches her own appointment', async () => {
    const { here, mother, child, caller, fromCard, link, book, expectDay } = await practice();
    await book('08:00', await fromCard(mother));
    const namesake = await caller({ surname: 'Muster', name: 'Anna', phone: '691 444 444' });
    await book('09:00', namesake);
    // The wrong link is undone in two ways, first by unlinking and then by a link to another card.
    // Each round uses a new telephone, so the first round's result can't pass for the second's.
    for (const [right, newPhone] of [
      [null, '691 1'],
      [child, '691 2'],
    ] as const) {
      await link(namesake, mother);
      // The empty object accepts any visit at 08:00, but the visit must be there.
      await expectDay([{}, { externalPatientId: mother }]);
      if (right) await link(namesake, right, true);
      else await here.ask('unlink-temp-patient', { id: namesake });
      // Waits until nothing is left to send, so that the edit of the card meets the corrected link
      // and not one still on its way.
      await expect.poll(() => here.db.value`SELECT count(*) FROM outbox`).toBe(0);
      await here.ask('update-patient', { id: mother, phone: newPhone });
      await expectDay([{ patientPhone: newPhone }, {}]);
    }
  });

  test('a patient who was booked by name alone keeps nothing of a namesake’s card', async () => {
    const { here, mother, caller, link, book, expectDay } = await practice();
    const contacts = { email: 'anna@example.org', additionalPhone: '26 11 11 11' };
    updatePatient(here, mother, contacts);
    const own = { surname: 'Muster', name: 'Anna', matricule: withCheckDigits('19910203123') };
    const herCard = addPatient(here, { ...own, phone: '691 333 333' }, { isNamesake: true }) as number;
    const id = await caller({ surname: 'Muster', name: 'Anna' });
    await book('08:00', id);
    await link(id, mother);
    // The caller gave nothing but a name, so all of these contacts come from the namesake's card.
    const strangers = { patientPhone: phone, patientEmail: contacts.email, patientStreet: 'rue Haute' };
    await expectDay([strangers]);
    await link(id, herCard);
    // Her own card has no email or address. These fields must become empty instead of keeping the
    // namesake's values.
    await expectDay([
      { patientPhone: '691 333 333', patientEmail: null, patientStreet: null, patientCity: null },
    ]);
    // The additional telephone is checked on the caller's record itself, where a leftover of the
    // first link would remain.
    expect(await here.ask('get-temp-patient', { id })).toMatchObject({ additional_phone: null });
  });
});
