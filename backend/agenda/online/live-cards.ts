import type { Appointment } from '#shared/agenda/appointment.ts';
import { type Database, sql } from '../../core/database.ts';
import type { PatientRow } from '../../patients/patients.ts';

/** How the service knows a patient: by his account, or by an entry of the agenda, and the number of his card. */
type KnownPatient = Partial<Pick<Appointment, 'patientId' | 'patientTempId' | 'externalPatientId'>>;

/**
 * Returns each patient's card here, or null if he has none or it is deleted. The service keeps one card number for all
 * places of a doctor, so it may be another place's: the card that holds the account counts first, then the one that
 * holds the entry.
 */
export function liveCardsOf(db: Database, patients: readonly KnownPatient[]): (number | null)[] {
  const list = (key: keyof KnownPatient) => sql.list(patients.flatMap((patient) => patient[key] ?? []));
  // Of several cards with one account, the lowest counts.
  const cards = db.all<Pick<PatientRow, 'id' | 'backend_patient_id' | 'remote_temp_id'>>`
    SELECT id, backend_patient_id, remote_temp_id FROM patients
    WHERE deleted_at IS NULL AND (id IN ${list('externalPatientId')}
      OR backend_patient_id IN ${list('patientId')} OR remote_temp_id IN ${list('patientTempId')})
    ORDER BY id DESC`;
  const byKey = (key: keyof (typeof cards)[0]) => new Map(cards.map((card) => [card[key], card]));
  const [byNumber, byAccount, byEntry] = [byKey('id'), byKey('backend_patient_id'), byKey('remote_temp_id')];
  return patients.map(({ patientId, patientTempId, externalPatientId }) => {
    const numbered = externalPatientId ? byNumber.get(externalPatientId) : undefined;
    const account = numbered?.backend_patient_id;
    const isOthers = patientId && account && account !== patientId;
    const card =
      (patientId && byAccount.get(patientId)) ||
      (patientTempId && byEntry.get(patientTempId)) ||
      (isOthers ? null : numbered);
    return card ? card.id : null;
  });
}
