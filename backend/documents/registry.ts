import type { PageContext } from '#shared/documents/records/context.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { getCnsAddresses, getCnsIdentifiers } from '../printing/printing.ts';
import { printedPatient } from './store.ts';

export const pageContext = (db: Database, patientId: number): PageContext => ({
  patient: printedPatient(db, patientId) ?? refuse('patient_missing'),
  doctor: getDoctorRow(db) ?? refuse('no_doctor'),
  cnsSoftwareIdentifier: getCnsIdentifiers().cnsSoftwareIdentifier,
  cnsAddresses: getCnsAddresses(),
});
