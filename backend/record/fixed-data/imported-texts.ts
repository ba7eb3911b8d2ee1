import { mergeImportedText } from '#shared/records/merge-texts.ts';
import type { DoctorData } from '../../core/database.ts';
import { saveFixedDataWithConflicts } from './fixed-data.ts';
import { type FixedDataHome, findFixedDataHome } from './home.ts';
import { typesKeptHere } from './own-types.ts';

/** Finds the card to which an imported text belongs: the patient's home, which may be at a colleague's. */
export function homeOfImportedText(here: DoctorData, patientId: number, typeId: number): FixedDataHome {
  const own = { ...here, patientId };
  const home = findFixedDataHome(here, patientId);
  return typesKeptHere(own, home).includes(typeId) ? own : home;
}

/** Adds the text to the stored one, which its history keeps. Returns false if that says it all already. */
export function addImportedText(home: FixedDataHome, typeId: number, text: string): boolean {
  const stored = home.db.value<string | null>`SELECT text FROM fixed_data
    WHERE patient_id = ${home.patientId} AND fixed_data_type_id = ${typeId}`;
  const merged = mergeImportedText(stored, text);
  if (merged === null) return false;
  saveFixedDataWithConflicts(home, home.patientId, [{ fixed_data_type_id: typeId, text: merged }]);
  return true;
}
