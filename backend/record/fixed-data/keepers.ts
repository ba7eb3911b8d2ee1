import { personOf } from '#shared/patients/same-person.ts';
import { afterCommit } from '../../core/data/after-commit.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import type { DoctorData } from '../../core/database.ts';
import type { Pieces } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { findRemovedCard, readCard } from '../../patients/patients.ts';
import { identityOf, patientIdsOf } from '../patient-store.ts';
import { joinFixedData } from './fixed-data.ts';
import { colleaguesCards, findKeepers, hasFields, hasTexts } from './home.ts';
import { dropTexts, giveTexts, moveFields } from './move-texts.ts';

/*
 * A patient's fixed texts live with the doctor who wrote them first, and his colleagues read and add to them there. When his
 * card or he himself goes, a colleague keeps them. They move: if a copy stayed, some colleagues would read the old texts
 * once it is back, and miss what was added since.
 */

/**
 * Finds out who keeps a card's texts. The function that it returns moves them there, also once the card is deleted. Refuses
 * while a colleague's database can't be opened: he may read them too, and would find none.
 */
export function passTextsOn(
  here: DoctorData,
  patientId: number,
  leaving?: readonly DoctorCode[],
): () => void {
  if (hasTexts({ ...here, patientId }) && identityOf(here.db, patientId)) requireColleagues(here);
  return moveTexts(here, patientId, leaving);
}

/** Refuses while a colleague's database can't be opened. */
export function requireColleagues({ doctor }: DoctorData): void {
  const present = otherDoctors(doctor).map((colleague) => colleague.doctor);
  const away = heldColleagues(doctor).find((colleague) => !present.includes(colleague));
  if (away) refuse('colleague_away', { doctor: getDoctorName(away) ?? away });
}

/** The same for the colleagues whose databases are open. */
export function moveTexts(
  here: DoctorData,
  patientId: number,
  leaving: readonly DoctorCode[] = [],
): () => void {
  const keeper = findKeepers(here, patientId).find(({ doctor }) => !leaving.includes(doctor));
  const card = { ...here, patientId };
  return () => {
    // Written there first: if the rest fails, they stand twice, and the next attempt adds nothing.
    if (keeper) dropTexts(card, giveTexts(card, keeper));
  };
}

/** A commit waits for the disk, so that many patients share one at each doctor. */
const PATIENTS_AT_ONCE = 20;

/** Before a doctor is removed, or his database emptied. Those who are `leaving` with him keep nothing. */
export function* passAllTextsOn(here: DoctorData, leaving?: readonly DoctorCode[]): Pieces {
  const patients = heldColleagues(here.doctor).length ? listPatientsWithTexts(here) : [];
  if (patients.length) requireColleagues(here);
  const colleagues = otherDoctors(here.doctor);
  for (let next = 0; next < patients.length; next += PATIENTS_AT_ONCE) {
    const pass = () => {
      for (const { id } of patients.slice(next, next + PATIENTS_AT_ONCE)) passTextsOn(here, id, leaving)();
    };
    // The colleagues' commits come first.
    [...colleagues, here].reduce<() => void>(
      (inner, { db }) =>
        () =>
          db.transaction(inner),
      pass,
    )();
    yield next / patients.length;
  }
}

/** Returns the colleagues who have patients in common with this doctor, about whom he has texts. */
export function listKeepers(here: DoctorData): DoctorCode[] {
  const patients = listPatientsWithTexts(here);
  return otherDoctors(here.doctor)
    .filter(({ db }) => {
      const numbers = new Set(
        db.all<{ matricule: string }>`SELECT CAST(matricule AS TEXT) AS matricule FROM patients`.map(
          ({ matricule }) => matricule,
        ),
      );
      return patients.some(({ id, matricule }) => {
        const identity = numbers.has(matricule) ? identityOf(here.db, id) : null;
        return identity && patientIdsOf(db, identity).length > 0;
      });
    })
    .map(({ doctor }) => doctor);
}

const listPatientsWithTexts = ({ db }: DoctorData) =>
  db.all<{ id: number; matricule: string }>`SELECT id, CAST(matricule AS TEXT) AS matricule FROM patients
    WHERE id IN (SELECT patient_id FROM fixed_data
      UNION ALL SELECT patient_id FROM chronic_treatment_lists WHERE deleted_at IS NULL)`;

/**
 * Before two cards merge. If the surviving one has its texts at a colleague's, those of the other go there too: once it had
 * texts of its own, the allergies that stand there would no longer be in its record.
 */
export function joinTexts(here: DoctorData, survivorId: number, goneId: number): void {
  const isAtColleague =
    !hasFields({ ...here, patientId: survivorId }) && hasFields({ ...here, patientId: goneId });
  const home = isAtColleague && colleaguesCards(here, survivorId).find(hasFields);
  if (home) moveFields({ ...here, patientId: goneId }, home);
  joinFixedData(here, survivorId, goneId);
}

/** A card is back. If the colleague who kept its texts has deleted his own card meanwhile, they come here. */
export function fetchTexts(here: DoctorData, patientId: number): void {
  const { db, doctor } = here;
  const card = readCard(db, patientId);
  if (!card || !identityOf(db, patientId)) return;
  if ([{ db, patientId }, ...colleaguesCards(here, patientId)].some(hasFields)) return;
  for (const colleague of otherDoctors(doctor)) {
    const removed = findRemovedCard(colleague, personOf(card));
    if (!removed) continue;
    const theirs = { ...colleague, patientId: removed.id };
    const given = giveTexts(theirs, { ...here, patientId });
    afterCommit(() => dropTexts(theirs, given));
  }
}
