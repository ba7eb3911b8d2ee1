import { birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import type { PersonName } from '#shared/patients/names.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { cardOfMatricule, type PatientCard, readCard } from '../cards/card.ts';
import { resolvePseudoMatricule } from '../cards/pseudo-number.ts';
import {
  addPatient,
  holdersOf,
  type NumberInUse,
  type SameNumberOwner,
  type UpdateOptions,
  updatePatientFromMobileApp,
} from '../cards/registration.ts';
import { judgeCards } from '../practice/same-person.ts';

/**
 * Enters somebody whom the online agenda is to know: with a card here when names and number are known. The agenda's
 * own part is `create`, which gets the card's id and answers the temporary patient's. When it fails the card stays,
 * and the next try goes on with it.
 */
export async function addTempPatient(
  here: DoctorData,
  card: PatientCard,
  create: (externalPatientId: number | null) => Promise<number>,
  options: Parameters<typeof addPatient>[2] = {},
): Promise<number | NumberInUse> {
  const cardId = cardForAppointment(here, card, options);
  if (typeof cardId === 'object' && cardId) return cardId;
  const tempPatientId = await create(cardId);
  if (cardId) setPatientRemoteTempId(here.db, cardId, tempPatientId);
  return tempPatientId;
}

/**
 * Records which card stands for a patient of the agenda, and takes him from any other, also from a deleted one, which
 * may be restored. Pass null for no card.
 */
export function setPatientRemoteTempId(db: Database, cardId: number | null, tempPatientId: number): void {
  for (const table of [sql`patients`, sql`deleted_patients`])
    db.run`UPDATE ${table} SET remote_temp_id = NULL WHERE remote_temp_id = ${tempPatientId}`;
  db.run`UPDATE patients SET remote_temp_id = ${tempPatientId} WHERE id = ${cardId}`;
}

/**
 * Gives the cards, deleted ones too, the new ids of their patients in the agenda, or none for null. Ids that aren't in
 * the map stay.
 */
export function replaceRemoteTempIds(db: Database, newIds: ReadonlyMap<number, number | null>): void {
  for (const table of [sql`patients`, sql`deleted_patients`]) {
    const cards = db.all<{ id: number; former: number }>`
      SELECT id, remote_temp_id AS former FROM ${table} WHERE remote_temp_id IS NOT NULL`;
    for (const { id, former } of cards) {
      const current = newIds.get(former);
      if (current !== undefined) db.run`UPDATE ${table} SET remote_temp_id = ${current} WHERE id = ${id}`;
    }
  }
}

/** The card of somebody who is entered for an appointment, a new one if need be. Null if too little is known of him. */
export function cardForAppointment(
  here: DoctorData,
  card: PatientCard,
  options: Parameters<typeof addPatient>[2] = {},
): number | null | NumberInUse {
  const matricule = normalizeMatricule(card.matricule);
  if (!matricule) return null;
  const stored = cardOfMatricule(here.db, matricule);
  const isWaiting =
    stored && !stored.deleted_at && stored.remote_temp_id === null && stored.backend_patient_id === null;
  if (isWaiting && judgeCards(here.db, card, personOf(stored)) === 'same') return stored.id;
  if (card.name?.trim() && card.surname?.trim()) return addPatient(here, card, options);
  const conflicts = holdersOf(here, { ...card, matricule });
  return conflicts.length ? { error: 'exists', conflicts } : null;
}

/** Writes what an appointment knows into its patient's card. Somebody without a number keeps his, or gets one. */
export function updateAppointmentPatient(
  here: DoctorData,
  patientId: number,
  card: PatientCard,
  options: UpdateOptions = {},
): { success: true; patientId: number } | ({ success: false; patientId: number } & SameNumberOwner) {
  const stored = readCard(here.db, patientId) ?? refuse('patient_missing');
  const matricule = card.matricule?.replace(/\D/g, '');
  const isNew = matricule !== normalizeMatricule(stored.matricule);
  const birthDate =
    card.birthDate?.trim() || (isNew && birthDateFromMatricule(matricule)) || personOf(stored).birthDate;
  const known = { ...card, birthDate, matricule, noMatricule: false };
  const isNumbered = matricule || normalizeMatricule(stored.matricule);
  const made = isNumbered ? {} : (resolvePseudoMatricule(here, known) ?? refuse('birth_date_missing'));
  const confirmSameNumberOwner = options.confirmSameNumberOwner || !matricule;
  const answer = updatePatientFromMobileApp(
    here,
    patientId,
    { ...known, ...made },
    { ...options, confirmSameNumberOwner },
  );
  if ('error' in answer) return refuse('matricule_in_use', { conflicts: answer.conflicts });
  return 'warning' in answer ? { success: false, patientId, ...answer } : { success: true, patientId };
}

/** Returns the names of an appointment's patient: the agenda's own, and the card's where those are empty. */
export function resolveAppointmentPatientName(db: Database, known: PersonName | null, cardId: number | null) {
  const card = cardId ? readCard(db, cardId) : undefined;
  const people = [known ?? {}, card ? personOf(card) : {}];
  const first = (read: (person: PersonName) => string) => people.map(read).find(Boolean) ?? null;
  const patientFirstName = first(({ name }) => joined(name));
  const patientLastName = first(({ surname, maidenName }) => joined(surname, maidenName));
  return {
    patientFirstName,
    patientLastName,
    patientName: joined(patientFirstName, patientLastName) || null,
  };
}

const joined = (...names: (string | null | undefined)[]): string =>
  names.flatMap((name) => name?.trim() || []).join(' ');
