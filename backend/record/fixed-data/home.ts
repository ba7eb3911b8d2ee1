import { isStandardType } from '#shared/records/fixed-data.ts';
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
 * Fields of types that a doctor added count only where no card has others: `typesKeptHere` says where those are.
 */
export function findFixedDataHome(
  { doctor, db }: DoctorData,
  patientId: number,
  openColleague: (colleague: DoctorCode) => Database = databaseOf,
): FixedDataHome {
  const own = { doctor, db, patientId };
  const identity = hasStandardFields(own) ? null : identityOf(db, patientId);
  if (!identity) return own;
  const theirs = heldColleagues(doctor)
    .sort()
    .flatMap((code) => {
      // A database that can't be opened fails the lookup: it may hold the patient's allergies.
      const db = openColleague(code);
      return patientIdsOf(db, identity).map((id) => ({ doctor: code, db, patientId: id }));
    });
  return theirs.find(hasStandardFields) ?? [own, ...theirs].find(hasFields) ?? own;
}

/** Returns the colleagues whose fixed data for this patient are this card's. */
export function fixedDataSeenBy({ doctor, db }: DoctorData, patientId: number): DoctorCode[] {
  const identity = hasFields({ db, patientId }) ? identityOf(db, patientId) : null;
  if (!identity) return [];
  return otherDoctors(doctor).flatMap((colleague) =>
    patientIdsOf(colleague.db, identity)
      .map((id) => findFixedDataHome(colleague, id))
      .filter((home) => home.doctor === doctor && home.patientId === patientId)
      .map(() => colleague.doctor),
  );
}

type Card = Pick<FixedDataHome, 'db' | 'patientId'>;

const typesOf = ({ db, patientId }: Card) =>
  db.all<{ id: number }>`SELECT fixed_data_type_id AS id FROM fixed_data WHERE patient_id = ${patientId}`;

const hasFields = (card: Card): boolean => typesOf(card).length > 0;
const hasStandardFields = (card: Card): boolean => typesOf(card).some(({ id }) => isStandardType(id));
