/*
 * Fills the demo with the patients of demoAccess.sharedRecords and a summary for each, then yields
 * a single step. A patient that can't be added stops the seeding.
 */
import { demoAccess } from '#shared/demo-access.ts';
import { newSummaryForm } from '#shared/esante/summary/fields.ts';
import type { DemoPractice } from '../core/data/demo-practice.ts';
import { addPatient } from '../patients/patients.ts';
import { saveAdultPatientSummary } from './summary/store.ts';

/**
 * Matched to the shared records by position; a record beyond the second would get an empty form.
 */
const contents = [
  {
    allergy1Type: 'Médicament',
    allergy1Agent: 'Pénicilline',
    allergy1Symptoms: 'Urticaire',
    active1Problem: 'Hypertension artérielle',
    treatment1Description: 'Amlodipine 5 mg, un comprimé le matin',
    flu_status: '99',
  },
  { active1Problem: 'Diabète de type 2', treatment1Description: 'Metformine 850 mg, matin et soir' },
];

/** Patients who have a shared record, one with a summary that was sent long ago. */
export function* seedSummaries({ doctors: [doctor] }: DemoPractice): Iterable<number> {
  for (const [index, { birthDate, ...card }] of demoAccess.sharedRecords.entries()) {
    const patientId = addPatient(doctor, { ...card, birthDate });
    if (typeof patientId !== 'number') throw new Error('the demo has a shared record twice');
    saveAdultPatientSummary(doctor, patientId, { ...newSummaryForm(), ...contents[index] });
    // The update has no WHERE, so it must run before the second summary is saved, which thereby
    // stays unsent.
    if (index === 0)
      doctor.db.run`UPDATE adult_patient_summary SET sent_to_esante_at = datetime('now', '-8 months')`;
  }
  yield 1;
}
