import type { Database, DoctorData } from '../../core/database.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { databaseOf, heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { identityOf, patientIdsOf } from '../patient-store.ts';

/** A patient's card in one doctor's database. */
export interface FixedDataHome extends DoctorData {
  patientId: number;
}

/**
 * Finds the card that holds a patient's fixed data, which the doctors of one computer share. It is the doctor's own
 * if that has fields, else the first colleague's that has. Whoever writes first thus becomes the home and stays it,
 * because fields are never deleted. If several cards have fields, each keeps its own and sees the others beside them.
 */
export function findFixedDataHome({ doctor, db }: DoctorData, patientId: number): FixedDataHome {
  const own = { doctor, db, patientId };
  const identity = hasFields(db, patientId) ? null : identityOf(db, patientId);
  if (!identity) return own;
  for (const code of heldColleagues(doctor).sort()) {
    // A database that can't be opened fails the lookup: it may hold the patient's allergies.
    const theirs = databaseOf(code);
    const id = patientIdsOf(theirs, identity).find((each) => hasFields(theirs, each));
    if (id) return { doctor: code, db: theirs, patientId: id };
  }
  return own;
}

/** Returns the colleagues whose fixed data for this patient are this card's. */
export function fixedDataSeenBy({ doctor, db }: DoctorData, patientId: number): DoctorCode[] {
  const identity = hasFields(db, patientId) ? identityOf(db, patientId) : null;
  if (!identity) return [];
  const withCards = otherDoctors(doctor).flatMap((colleague) =>
    patientIdsOf(colleague.db, identity).map((id) => ({
      code: colleague.doctor,
      isHome: hasFields(colleague.db, id),
    })),
  );
  if (withCards.some(({ code, isHome }) => isHome && code < doctor)) return [];
  return withCards.filter(({ isHome }) => !isHome).map(({ code }) => code);
}

const hasFields = (db: Database, patientId: number): boolean =>
  db.value`SELECT 1 FROM fixed_data WHERE patient_id = ${patientId}` === 1;
