import { isStandardType } from '#shared/records/fixed-data.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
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
export const fixedDataSeenBy = (here: DoctorData, patientId: number): DoctorCode[] =>
  hasFields({ ...here, patientId })
    ? colleaguesCards(here, patientId)
        .filter((card) => isHomeOf({ ...here, patientId }, card))
        .map(({ doctor }) => doctor)
    : [];

/**
 * Returns the colleagues' cards that can take over the texts and chronic lists of this one: first those on which they are
 * read as that doctor's own, then those that show them beside others.
 */
export function findKeepers(here: DoctorData, patientId: number): FixedDataHome[] {
  const card = { ...here, patientId };
  if (!hasTexts(card)) return [];
  return colleaguesCards(here, patientId)
    .map((keeper) => ({ keeper, isReader: isHomeOf(card, keeper) }))
    .sort((one, other) => Number(other.isReader) - Number(one.isReader))
    .map(({ keeper }) => keeper);
}

/** The patient's live cards at the other doctors of this computer. */
export function colleaguesCards({ doctor, db }: DoctorData, patientId: number): FixedDataHome[] {
  const identity = identityOf(db, patientId);
  if (!identity) return [];
  return otherDoctors(doctor).flatMap((colleague) =>
    patientIdsOf(colleague.db, identity).map((id) => ({ ...colleague, patientId: id })),
  );
}

function isHomeOf(home: FixedDataHome, card: FixedDataHome): boolean {
  const { doctor, patientId } = findFixedDataHome(card, card.patientId);
  return doctor === home.doctor && patientId === home.patientId;
}

type Card = Pick<FixedDataHome, 'db' | 'patientId'>;

const typesOf = ({ db, patientId }: Card) =>
  db.all<{ id: number }>`SELECT fixed_data_type_id AS id FROM fixed_data WHERE patient_id = ${patientId}`;

export const hasFields = (card: Card): boolean => typesOf(card).length > 0;
/** Fixed texts or chronic lists. */
export const hasTexts = (card: Card): boolean => hasFields(card) || hasLists(card);
const hasStandardFields = (card: Card): boolean => typesOf(card).some(({ id }) => isStandardType(id));

export const hasLists = ({ db, patientId }: Card): boolean =>
  db.value`SELECT 1 FROM chronic_treatment_lists WHERE patient_id = ${patientId} AND deleted_at IS NULL` ===
  1;
