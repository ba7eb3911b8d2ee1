import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { type Person, personOf } from '#shared/patients/same-person.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { judgeCards } from '../practice/same-person.ts';
import { cardColumns, cardOfMatricule, type PatientRow } from './card.ts';

interface Unnumbered extends Person {
  /** The person's account in the patient app. */
  backendPatientId?: number | null;
}

/**
 * Returns the number for a person without a matricule: the one that a colleague already gave, else the birth date
 * with the first free counter. Needs a complete birth date.
 */
export function resolvePseudoMatricule(
  { db, doctor }: DoctorData,
  person: Unnumbered,
): { matricule: string; noMatricule: boolean } | null {
  const day = (person.birthDate ?? '').replace(/\D/g, '').slice(0, 8);
  if (day.length < 8) return null;
  const colleagues = otherDoctors(doctor);
  const known = [
    ...colleagues.flatMap((colleague) => cardOfAccount(colleague.db, person.backendPatientId) ?? []),
    ...colleagues.flatMap((colleague) => pseudoNumbered(colleague.db, day, person)),
  ].find(({ matricule }) => isFreeFor(db, matricule, person));
  if (known) return { matricule: String(known.matricule), noMatricule: known.no_matricule === 1 };

  const taken = new Set(
    [db, ...colleagues.map((colleague) => colleague.db)].flatMap((each) => numbersOf(each, day)),
  );
  for (let counter = 0; counter < 100_000; counter++) {
    const matricule = day + String(counter).padStart(5, '0');
    if (!taken.has(matricule) && !isCheckedRealMatricule(matricule)) return { matricule, noMatricule: true };
  }
  return null;
}

function cardOfAccount(db: Database, account: number | null | undefined): PatientRow | undefined {
  if (!account) return undefined;
  return db.get<PatientRow>`SELECT ${cardColumns} FROM patients
    WHERE backend_patient_id = ${account} AND deleted_at IS NULL AND matricule <> ''`;
}

function pseudoNumbered(db: Database, day: string, person: Person): PatientRow[] {
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients
    WHERE substr(matricule, 1, 8) = ${day} AND no_matricule = 1 AND deleted_at IS NULL`.filter(
    (card) => judgeCards(db, person, personOf(card)) === 'same',
  );
}

function isFreeFor(db: Database, matricule: string | number, person: Person): boolean {
  const holder = cardOfMatricule(db, matricule);
  return !holder || judgeCards(db, person, personOf(holder)) === 'same';
}

/** Every number of that birth date, also those of removed cards, which may come back. */
function numbersOf(db: Database, day: string): string[] {
  return db.all<{ matricule: string }>`
    SELECT CAST(matricule AS TEXT) AS matricule FROM patients WHERE substr(matricule, 1, 8) = ${day}
    UNION ALL
    SELECT CAST(matricule AS TEXT) FROM deleted_patients WHERE substr(matricule, 1, 8) = ${day}`.map(
    ({ matricule }) => matricule,
  );
}
