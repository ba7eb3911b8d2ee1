import { fold } from '../text.ts';

/** The fixed-data type whose field also shows the chronic treatment lists. */
export const CHRONIC_TREATMENT_TYPE = 2;

export const ALLERGIES_TYPE = 3;

/** The types that a dictation can fill, each with the name of its place in the doctor's instructions. */
export const fillPlaces: Readonly<Record<number, 'allergies' | 'antecedents'>> = {
  [ALLERGIES_TYPE]: 'allergies',
  4: 'antecedents',
};

export interface FixedDataType {
  id: number;
  name: string;
  position: number | null;
  is_active: number | null;
}

/** Every database begins with the same four types, which a doctor may rename. */
export const isStandardType = (id: number): boolean => id <= 4;

/** Whether two doctors mean the same by a type. An added one may have the id of something else at a colleague's. */
export const isSameFixedDataType = (one: FixedDataTypeName, other: FixedDataTypeName): boolean =>
  one.id === other.id &&
  (isStandardType(one.id) || fold(one.name ?? '').trim() === fold(other.name ?? '').trim());

interface FixedDataTypeName {
  id: number;
  name: string | null;
}

export interface FixedDataRow {
  id: number;
  patient_id: number;
  text: string | null;
  /** Both are null if the type no longer exists. */
  fixed_data_type_id: number | null;
  fixed_data_type_name: string | null;
}

/** A text that a field held until `changed_at` (UTC). */
export interface FixedDataHistoryEntry {
  id: number;
  fixed_data_id: number;
  fixed_data_type_id: number;
  text: string | null;
  changed_at: string;
}

export interface FixedDataSaveItem {
  fixed_data_type_id: number;
  text?: string | null;
  /** The stored text that the edit started from. Without it, the last writer wins. */
  base_text?: string | null;
}

/** A save that was refused because the stored text is no longer its base. */
export interface FixedDataConflict {
  fixed_data_type_id: number;
  text: string | null;
  changed_at: string | null;
}

export interface FixedDataSaveResult {
  success: true;
  conflicts: FixedDataConflict[];
}

/** Whether two texts read the same: line endings, no-break spaces and white space around lines don't count. */
export const fixedTextsEquivalent = (one: string | null | undefined, other: string | null | undefined) =>
  normalizeFixedDataForCompare(one) === normalizeFixedDataForCompare(other);

export const normalizeFixedDataForCompare = (text: string | null | undefined): string =>
  (text ?? '')
    .replaceAll('\u00a0', ' ')
    .trim()
    .split('\n')
    .map((line) => line.trim())
    .join('\n');
