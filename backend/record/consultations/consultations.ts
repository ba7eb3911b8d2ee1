import { localMoment } from '#shared/dates.ts';
import {
  type Consultation,
  type ConsultationDataType,
  normalizeConsultationData,
} from '#shared/records/consultations.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { runHooks } from '../../core/hooks.ts';
import { NOW, patientStore } from '../patient-store.ts';

export const consultations = patientStore<Consultation>('consultation_data', {
  omit: ['deleted_at', 'batch_id'],
});

interface Visit {
  data?: unknown;
  /** Local time. The default is now. */
  createdAt?: string | null;
  accidentNr?: string | null;
  accidentDate?: string | null;
}

/** Returns the new consultation's id, or null if it holds no text. */
export function insertConsultationData(here: DoctorData, patientId: number, visit: Visit): number | null {
  const data = normalizeConsultationData(visit.data);
  if (!Object.keys(data).length) return null;
  return consultations.insert(here, patientId, {
    data: JSON.stringify(data),
    created_at: visit.createdAt ?? localMoment(),
    incident_number: visit.accidentNr,
    incident_date: visit.accidentDate,
    inserted_at: NOW,
  });
}

export function updateConsultationData(here: DoctorData, id: number, { data, createdAt }: Visit) {
  return consultations.update(here, id, {
    data: JSON.stringify(normalizeConsultationData(data)),
    created_at: createdAt ?? undefined,
  });
}

export function deleteConsultationData(here: DoctorData, id: number): { changes: number } {
  return here.db.transaction(() => {
    const result = consultations.remove(here, id);
    if (result.changes) runHooks('consultation-removed', here.db, { consultationId: id });
    return result;
  });
}

export const countConsultationData = (db: Database): number =>
  db.value<number>`SELECT count(*) FROM consultation_data WHERE deleted_at IS NULL`!;

/** Includes the types that are switched off: past visits still hold their texts. */
export const getConsultationDataTypes = (db: Database): ConsultationDataType[] =>
  db.all`SELECT * FROM consultation_data_types ORDER BY position, id`;

type Flags = Record<'is_health_parameters' | 'is_main' | 'is_active', boolean | null>;

export function updateConsultationDataTypes(
  { db, doctor }: DoctorData,
  types: readonly (Flags & Pick<ConsultationDataType, 'id' | 'name' | 'position'>)[],
): void {
  db.transaction(() => {
    for (const type of types) {
      db.run`UPDATE consultation_data_types SET is_health_parameters = ${type.is_health_parameters},
        is_main = ${type.is_main}, is_active = ${type.is_active}, position = ${type.position}, name = ${type.name}
        WHERE id = ${type.id}`;
    }
    announce('recordTypes', doctor);
  });
}
