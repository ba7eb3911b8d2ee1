/*
 * Compares the fixed data that a doctor's page shows for a patient with what each held colleague's
 * database has for the same person. The patient is matched by identity, because a card's id
 * belongs to one database. The result carries type ids, not texts, and a colleague with nothing
 * more is left out.
 */
import type { FixedDataMembers, NotesElsewhere } from '#shared/records/aggregate.ts';
import {
  CHRONIC_TREATMENT_TYPE,
  fixedTextsEquivalent,
  isSameFixedDataType,
} from '#shared/records/fixed-data.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import { databaseOf, heldColleagues } from '../../db/doctor-databases.ts';
import { originOf } from '../origin.ts';
import { identityOf, type PatientIdentity, patientIdsOf } from '../patient-store.ts';
import { listChronicTreatmentLists } from './chronic-lists.ts';
import { listFixedData } from './fixed-data.ts';
import type { FixedDataHome } from './home.ts';

type Shown = Pick<FixedDataMembers, 'fixedData' | 'fixedDataTypes'>;

/** Returns the colleagues on this computer who note more than what is `shown`, and those who may. */
export function findNotesElsewhere({ doctor, db, patientId }: FixedDataHome, shown: Shown): NotesElsewhere[] {
  const identity = identityOf(db, patientId);
  if (!identity) return [];
  return heldColleagues(doctor).flatMap((colleague) => {
    // Each colleague is read separately, so one failing database doesn't hide the notes of the
    // others. His entry then has `typeIds: null`, which differs from having no entry.
    try {
      const typeIds = findTypes(colleague, identity, shown);
      return typeIds.length ? { ...originOf(colleague), typeIds } : [];
    } catch (error) {
      console.error(`The fixed data at doctor ${colleague} can't be read: ${(error as Error).message}`);
      return {
        ...{ doctorCode: colleague, doctorName: getDoctorName(colleague)?.trim() || colleague },
        typeIds: null,
      };
    }
  });
}

function findTypes(colleague: DoctorCode, identity: PatientIdentity, shown: Shown): number[] {
  const db = databaseOf(colleague);
  const ids = patientIdsOf(db, identity);
  const isShown = (type: number, text: string) =>
    shown.fixedData.some((row) => row.fixed_data_type_id === type && fixedTextsEquivalent(row.text, text));
  const types = listFixedData(db, ids).flatMap(
    ({ fixed_data_type_id: id, fixed_data_type_name: name, text }) => {
      // The id is reported to a page that knows only its own types, so a type missing or different
      // there is skipped, as are blank texts.
      const isKnown = id && shown.fixedDataTypes.some((type) => isSameFixedDataType(type, { id, name }));
      return isKnown && text?.trim() && !isShown(id, text) ? id : [];
    },
  );
  // `shown` holds no chronic lists, so one list with a line is enough, without comparison.
  if (listChronicTreatmentLists(db, ids).some(({ lines }) => lines.length))
    types.push(CHRONIC_TREATMENT_TYPE);
  // Two cards with differing texts of type 7 give [7, 7], returned as [7].
  return [...new Set(types)];
}
