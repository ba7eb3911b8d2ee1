import { isZeroMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { birthDateOf, type Person, personOf } from '#shared/patients/same-person.ts';
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { judgeCards } from '../practice/same-person.ts';
import { cardColumns, cardOfMatricule, type PatientRow, readCard, writeCard } from './card.ts';
import { takeLaterFields } from './imports.ts';
import { mergePatients } from './merge.ts';
import { usageCategories } from './patient-tables.ts';
import { resolvePseudoMatricule } from './pseudo-number.ts';
import { restorePatientFromDeleted } from './removal.ts';
import { getPatientUsage } from './usage.ts';

/** The person's deleted card, if it still has a record. A merged one has none. */
export function findRemovedCard(here: DoctorData, person: Person): PatientRow | undefined {
  const { db } = here;
  const matricule = normalizeMatricule(person.matricule);
  const day = birthDateOf(person);
  const cards = db.all<PatientRow>`SELECT ${cardColumns} FROM deleted_patients
    WHERE matricule = ${isZeroMatricule(matricule) ? null : matricule} OR substr(birth_date, 1, 10) = ${day}
      OR substr(matricule, 1, 8) = ${day?.replaceAll('-', '') ?? null}
    ORDER BY deleted_at DESC, id DESC`;
  return cards.find((card) => judgeCards(db, person, personOf(card)) === 'same' && hasRecord(here, card.id));
}

function hasRecord(here: DoctorData, id: number): boolean {
  const usage = getPatientUsage(here, id);
  return usageCategories.some((category) => category !== 'autoSavings' && usage[category] > 0);
}

/** Restores the person's deleted card. Whoever has its app account by now keeps it. Returns the card's id. */
export function restoreRemovedCard(here: DoctorData, person: Person): number | null {
  const card = findRemovedCard(here, person);
  if (!card) return null;
  const holder = card.matricule === '' ? undefined : cardOfMatricule(here.db, card.matricule);
  return holder ? null : restoreWithoutAsking(here, card.id);
}

function restoreWithoutAsking(here: DoctorData, id: number): number {
  const answer = restorePatientFromDeleted(here, id);
  const isHeld = 'error' in answer && answer.error === 'appAccountHeld';
  const final = isHeld ? restorePatientFromDeleted(here, id, 'withoutAccount', answer.holder.id) : answer;
  return 'success' in final ? id : refuse('patient_removed', { patientId: id });
}

/**
 * Restores a deleted card whose number a new card of the same person has taken, and merges the two. The deleted card
 * keeps its id. Returns it.
 */
export function restoreIntoHolder(here: DoctorData, id: number, holderId: number): { patientId: number } {
  const { db } = here;
  return db.transaction(() => {
    const holder = readCard(db, holderId) ?? refuse('patient_missing');
    const birthDate = birthDateOf(personOf(holder));
    // The number is the deleted card's again.
    const made = resolvePseudoMatricule(here, { birthDate }) ?? refuse('birth_date_missing');
    writeCard(db, holderId, { ...made, birthDate });
    const restored = readCard(db, restoreWithoutAsking(here, id))!;
    takeLaterFields(here, restored, holder);
    return mergePatients(here, id, holderId);
  });
}
