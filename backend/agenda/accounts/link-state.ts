import type { Database, DoctorData } from '../../core/database.ts';
import { isAnyWaiting } from '../../db/outbox.ts';
import { getPatientIdByBackendPatientId } from '../../patients/patients.ts';

/** A patient of the online agenda: an account of the patient app, or somebody without it. */
interface Patient {
  source: string;
  id: number;
}

/** The outbox key of a patient's links. Each has his own: a late removal must not take away his next link. */
export const linkKey = ({ source, id }: Patient) => `agenda-link ${source} ${id}`;

/** The card that stands for a patient in this database. */
export const cardOfPatient = (db: Database, { source, id }: Patient): number | null =>
  source === 'patients'
    ? getPatientIdByBackendPatientId(db, id)
    : (db.value<number>`SELECT id FROM patients WHERE remote_temp_id = ${id} AND deleted_at IS NULL` ?? null);

/** Whether the service still has a link that was removed here. */
export const isLinkLeaving = ({ db }: DoctorData, patient: Patient, cardId: number): boolean =>
  isAnyWaiting(db, linkKey(patient)) && cardOfPatient(db, patient) !== cardId;
