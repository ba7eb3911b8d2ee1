import { utcMoment } from '#shared/dates.ts';
import type { StoredIdentity } from '#shared/patients/card.ts';
import { birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { type Person, personOf } from '#shared/patients/same-person.ts';
import { writeActivityLog } from '../../core/calls/activity-log.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import {
  findMatriculeHolders,
  findPropagationBlockers,
  holdersAtColleagues,
  type NumberHolder,
  type Propagation,
  propagateCardChange,
} from '../practice/colleagues.ts';
import { answersAbout, judgeCards, keepAnswer } from '../practice/same-person.ts';
import { findPatientsByBirthDate } from '../search/likely-cards.ts';
import {
  type CardKey,
  cardOfMatricule,
  editOf,
  type PatientCard,
  type PatientRow,
  readCard,
  type ShownRow,
  shownRow,
  writeCard,
} from './card.ts';
import { resolvePseudoMatricule } from './pseudo-number.ts';
import { findRemovedCard } from './removed-card.ts';

/** The number belongs to another card, or the change can't reach a colleague. Nothing was written. */
export interface NumberInUse {
  error: 'exists';
  conflicts: NumberHolder[];
}

export interface ShownCard extends ShownRow {
  stored: StoredIdentity;
  answers: ReturnType<typeof answersAbout>;
}

/** Reads a card for a user, and writes that to the activity log. */
export function getPatient({ db, doctor, user, executor }: Call, id: number): ShownCard | null {
  void writeActivityLog('getPatient', doctor, user?.userId ?? null, 'patients', {
    patientId: id,
    ...(executor && { executor }),
  });
  return readShownCard(db, id);
}

/** The same for the back end's own use. */
export function readShownCard(db: Database, id: number): ShownCard | null {
  const card = readCard(db, id);
  if (!card) return null;
  const stored = { birth_date: card.birth_date, sex: card.sex };
  return { ...shownRow(card), stored, answers: answersAbout(db, card) };
}

/**
 * Creates a card. A person without a matricule gets a generated number. `isNamesake` confirms that he is none of
 * those with the same name and birth date, and `confirmSameNumberOwner` that he is whom the colleagues have under his
 * number.
 */
export function addPatient(
  here: DoctorData,
  card: PatientCard,
  { isNamesake = false, confirmSameNumberOwner = false } = {},
): number | NumberInUse {
  const { db, doctor } = here;
  const matricule = normalizeMatricule(card.matricule);
  const answer = db.transaction(() => {
    // Without a name, he can't match an existing card here or at a colleague's.
    const person = isNamesake ? { birthDate: card.birthDate } : card;
    const number = matricule
      ? { matricule }
      : (resolvePseudoMatricule(here, person) ?? refuse('birth_date_missing'));
    const known = matricule ? holdersOf(here, { ...card, matricule }) : namesakesBornSameDay(db, person);
    const others = known.filter(({ mayBeSame }) => !(confirmSameNumberOwner && mayBeSame));
    const own = ownHolders(db, { ...person, ...number });
    const isHere = own.length > 0 || known.some(({ doctorCode }) => !doctorCode);
    // Beside a new card, nobody would find the record of the deleted one.
    const removed = isHere ? undefined : findRemovedCard(here, { ...person, ...number });
    const holders = others.length ? others : own;
    const conflicts = removed ? [{ ...asHolder(removed, true), deleted: true as const }] : holders;
    if (conflicts.length) return { error: 'exists' as const, conflicts };
    const id = writeCard(db, null, { ...card, ...number }, { also: { edited_at: utcMoment() } });
    if (matricule && confirmSameNumberOwner)
      keepOwners({ db, colleagues: otherDoctors(doctor), stored: readCard(db, id)!, card, matricule });
    if (isNamesake) {
      const person = personOf(readCard(db, id)!);
      for (const { patientId } of namesakesBornSameDay(db, card))
        if (patientId !== id) keepAnswer(db, person, personOf(readCard(db, patientId)!), false);
    }
    return id;
  });
  if (typeof answer === 'number') announce('patients', doctor);
  return answer;
}

/** Whoever has the number already: a colleague's patient, else one of this database. */
export function holdersOf({ db, doctor }: DoctorData, person: Person): NumberHolder[] {
  const conflicts = holdersAtColleagues(otherDoctors(doctor), normalizeMatricule(person.matricule), person);
  return conflicts.length ? conflicts : ownHolders(db, person);
}

function ownHolders(db: Database, person: Person): NumberHolder[] {
  const card = cardOfMatricule(db, normalizeMatricule(person.matricule));
  return card ? [asHolder(card, judgeCards(db, person, personOf(card)) === 'same')] : [];
}

/** Without a number to compare, only names and birth date tell that the person is already here. */
function namesakesBornSameDay(db: Database, card: PatientCard): NumberHolder[] {
  return findPatientsByBirthDate(db, card.birthDate ?? '')
    .filter((other) => judgeCards(db, card, personOf(other)) === 'same')
    .map((other) => asHolder(other, true));
}

const asHolder = ({ id, name, surname, deleted_at }: PatientRow, isSame: boolean): NumberHolder => ({
  patientId: id,
  name,
  surname,
  ...(deleted_at ? { deleted: true } : {}),
  ...(isSame ? { isSame } : {}),
});

/** A colleague's patient of the same name has the number: the same person, if the user says so. */
export interface SameNumberOwner {
  warning: 'sameNumberOwner';
  holders: NumberHolder[];
}

export type UpdateAnswer =
  | {
      changes: number;
      /** Only where colleagues have their databases on this computer. */
      propagatedDoctors?: Propagation['propagated'];
      matriculePropagationFailures?: Propagation['failed'];
    }
  | NumberInUse
  | SameNumberOwner;

export interface UpdateOptions {
  confirmSameNumberOwner?: boolean;
  /** The colleagues' cards stay as they are. */
  isOnlyHere?: boolean;
  userId?: number | null;
}

/** Saves a card, and copies the change to the colleagues who know the person. */
export function updatePatient(
  here: DoctorData,
  id: number,
  card: PatientCard,
  options: UpdateOptions = {},
): UpdateAnswer {
  const stored = readCard(here.db, id) ?? refuse('patient_missing');
  if (card.noMatricule ?? stored.no_matricule === 1) {
    return changeCard(here, stored, { ...card, ...ownPseudoNumber(here, stored, card) }, options);
  }
  // A real number tells the birth date, better than what was typed before the number was known.
  const birthDate = birthDateFromMatricule(newNumber(stored, card)) ?? personOf(stored).birthDate;
  return changeCard(here, stored, { ...card, birthDate }, options);
}

/** Without a matricule, a number that was cleared gives way to one of the birth date, unless it is one already. */
function ownPseudoNumber(here: DoctorData, stored: PatientRow, card: PatientCard): PatientCard {
  const day = (card.birthDate ?? '').replace(/\D/g, '');
  const fits = stored.no_matricule === 1 && String(stored.matricule).startsWith(day);
  if (card.matricule !== '' || fits) return {};
  return resolvePseudoMatricule(here, { ...personOf(stored), ...card }) ?? refuse('birth_date_missing');
}

/** Writes a card from what the patient app or the agenda knows, which is often less than the card holds. */
export function updatePatientFromMobileApp(
  here: DoctorData,
  id: number,
  card: PatientCard,
  options: UpdateOptions = {},
): UpdateAnswer {
  const stored = readCard(here.db, id) ?? refuse('patient_missing');
  const keep = ['sex', 'houseNumber', 'additionalPhone', 'additionalInsurance'] as const;
  // The person's own number, sent back, says nothing new about what kind of number it is.
  const noMatricule = newNumber(stored, card) ? card.noMatricule : stored.no_matricule === 1;
  return changeCard(here, stored, { ...card, noMatricule }, options, keep);
}

/** The number that the change brings, or nothing when the card keeps its own. */
function newNumber(stored: PatientRow, card: PatientCard): string | null {
  const matricule = normalizeMatricule(card.matricule);
  return matricule && matricule !== normalizeMatricule(stored.matricule) ? matricule : null;
}

function changeCard(
  here: DoctorData,
  stored: PatientRow,
  card: PatientCard,
  options: UpdateOptions,
  keep: readonly CardKey[] = [],
): UpdateAnswer {
  const { db, doctor } = here;
  const patientId = stored.id;
  const colleagues = otherDoctors(doctor);
  const matricule = newNumber(stored, card);
  const objection = matricule && objectionTo(matricule, { db, colleagues, stored, card, options });
  if (objection) return objection;

  const outcome = db.transaction(() => {
    if (matricule && options.confirmSameNumberOwner) keepOwners({ db, colleagues, stored, card, matricule });
    writeCard(db, patientId, { ...card, matricule: matricule ?? undefined }, { keep });
    const written = readCard(db, patientId)!;
    const edit = editOf(stored, written);
    const isEdited = matricule !== null || Object.keys(edit).length > 0;
    if (isEdited) db.run`UPDATE patients SET edited_at = ${written.updated_at} WHERE id = ${patientId}`;
    runHooks('patient-changed', db, { doctor, patientId, formerly: stored });
    const oldMatricule = matricule ? normalizeMatricule(stored.matricule) : null;
    const formerly = personOf(stored);
    const change = { doctor, patientId, oldMatricule, formerly, userId: options.userId ?? null, edit };
    return heldColleagues(doctor).length && !options.isOnlyHere ? propagateCardChange(here, change) : null;
  });
  announce('patients', doctor);
  if (!outcome) return { changes: 1 };
  const { propagated, failed } = outcome();
  return { changes: 1, propagatedDoctors: propagated, matriculePropagationFailures: failed };
}

/** The user has said that the colleagues' cards of the new number are this person's. */
function keepOwners(change: {
  db: Database;
  colleagues: readonly DoctorData[];
  stored: PatientRow;
  card: PatientCard;
  matricule: string;
}): void {
  const { db, colleagues, stored, card, matricule } = change;
  const formerly = personOf(stored);
  const persons = { now: { ...formerly, ...card, matricule }, formerly };
  for (const { doctorCode, patientId } of findMatriculeHolders(colleagues, matricule, persons)
    .samePersonHolders) {
    const colleague = colleagues.find(({ doctor }) => doctor === doctorCode)!;
    const theirs = personOf(readCard(colleague.db, patientId)!);
    for (const each of [db, colleague.db]) keepAnswer(each, formerly, theirs, true);
  }
}

/** Why a card may not take a number, here or at a colleague's. */
function objectionTo(
  matricule: string,
  change: {
    db: Database;
    colleagues: readonly DoctorData[];
    stored: PatientRow;
    card: PatientCard;
    options: UpdateOptions;
  },
): NumberInUse | SameNumberOwner | null {
  const { db, colleagues, stored, card, options } = change;
  const formerly = personOf(stored);
  const persons = { now: { ...formerly, ...card, matricule }, formerly };
  const { conflicts, samePersonHolders } = findMatriculeHolders(colleagues, matricule, persons);
  const others = [...ownHolders(db, persons.now), ...conflicts];
  if (others.length) return { error: 'exists', conflicts: others };
  if (samePersonHolders.length && !options.confirmSameNumberOwner)
    return { warning: 'sameNumberOwner', holders: samePersonHolders };
  const blockers = findPropagationBlockers(colleagues, matricule, persons);
  return blockers.length ? { error: 'exists', conflicts: blockers } : null;
}
