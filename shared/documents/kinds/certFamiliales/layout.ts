/*
 * Lists the stored columns of the family-leave certificate and brings a row into a consistent
 * state. patientTypeOf decides which of the two people is the patient, and complete builds on its
 * answer. The form and the page ask the same function, so they agree on whom the card describes.
 */
import { type Columns, type Layout, storedValue } from '../../pages/columns.ts';
import type { PrintedPatient } from '../../people.ts';

const columns = {
  patient_type: 'text',
  minor_patient_matricule: 'digits',
  minor_patient_last_name: 'textOrEmpty',
  minor_patient_first_name: 'textOrEmpty',
  minor_no_matricule: 'flag',
  minor_birth_date: 'day',
  parent_patient_matricule: 'digits',
  parent_patient_last_name: 'textOrEmpty',
  parent_patient_first_name: 'textOrEmpty',
  parent_patient_maiden_name: 'textOrEmpty',
  parent_no_matricule: 'flag',
  parent_birth_date: 'day',
  start_date_of_incapacity: 'day',
  end_date_of_incapacity: 'day',
  hospitalization: 'flag',
  extension: 'flag',
} as const;

type Row = Columns<typeof columns>;

export const layout = { columns, complete } as const satisfies Layout;

/** Who the record's patient is: the sick child, or the parent who takes the leave. Older rows don't say. */
export function patientTypeOf(row: Row): 'minor' | 'parent' {
  if (row.patient_type === 'minor' || row.patient_type === 'parent') return row.patient_type;
  // Any detail of a parent means that the patient is the child. A name of spaces alone doesn't
  // count, and a row that names no parent gives 'parent'.
  const namesParent =
    row.parent_patient_matricule ||
    row.parent_patient_last_name?.trim() ||
    row.parent_patient_first_name?.trim();
  return namesParent ? 'minor' : 'parent';
}

/** Each person keeps a matricule or a birth date, never both. A child who is the patient is copied from the card. */
function complete(row: Row, card?: PrintedPatient): Partial<Row> {
  const patient_type = patientTypeOf(row);
  const isMinor = patient_type === 'minor';
  // If the child is the patient and the parent has no matricule, the flag becomes 1 and the birth
  // date is kept. If the parent is the patient, this is false.
  const parentHasNone = isMinor && !!(row.parent_no_matricule || !row.parent_patient_matricule);
  const child = isMinor ? card : undefined;
  const minorHasNone = isMinor
    ? !!child?.no_matricule
    : !!(row.minor_no_matricule || !row.minor_patient_matricule);
  const minorMatricule = child ? storedValue.digits(child.matricule) : row.minor_patient_matricule;
  // Holds only the columns that were settled here. The child's names are replaced only when they
  // come from the card.
  return {
    patient_type,
    parent_no_matricule: parentHasNone ? 1 : 0,
    parent_patient_matricule: parentHasNone ? null : row.parent_patient_matricule,
    parent_birth_date: parentHasNone ? row.parent_birth_date : null,
    minor_no_matricule: minorHasNone ? 1 : 0,
    minor_patient_matricule: minorHasNone ? null : minorMatricule,
    minor_birth_date: minorHasNone ? storedValue.day(child ? child.birth_date : row.minor_birth_date) : null,
    ...(child && {
      minor_patient_last_name: child.surname ?? '',
      minor_patient_first_name: child.name ?? '',
    }),
  };
}
