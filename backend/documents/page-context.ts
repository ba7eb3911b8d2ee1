import type { PageContext } from '#shared/documents/pages/context.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { getCnsAddresses, getCnsIdentifiers } from '../printing/printing.ts';
import { printedPatient } from './store.ts';
import { templateInUse } from './templates.ts';

export function pageContext(db: Database, patientId: number): PageContext {
  const { html, isEdited } = templateInUse(db, 'ordonnance-medicale');
  return {
    ...blankContext(db),
    patient: printedPatient(db, patientId) ?? refuse('patient_missing'),
    requestTemplate: isEdited ? html : undefined,
  };
}

/** For a form without a patient. */
export const blankContext = (db: Database): PageContext => ({
  patient: {},
  doctor: getDoctorRow(db) ?? refuse('no_doctor'),
  cnsSoftwareIdentifier: getCnsIdentifiers().cnsSoftwareIdentifier,
  cnsAddresses: getCnsAddresses(),
  letterTemplate: templateInUse(db, 'lettre'),
});
