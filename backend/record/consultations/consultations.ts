import type { Fields } from '#shared/changes.ts';
import { localMoment } from '#shared/dates.ts';
import { asObject, isObject, parseJson } from '#shared/json.ts';
import {
  type Consultation,
  type ConsultationDataType,
  normalizeConsultationData,
  parseConsultationData,
} from '#shared/records/consultations.ts';
import { mergeEdit } from '../../core/calls/edit.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { NOW, patientStore } from '../patient-store.ts';
import { mergeMeasures } from './merge-measures.ts';

export const consultations = patientStore<Consultation>('consultation_data', {
  omit: ['deleted_at', 'batch_id'],
});

interface Visit {
  data?: unknown;
  /** Local time. The default is now. */
  createdAt?: string | null;
  accidentNr?: string | null;
  accidentDate?: string | null;
  /** The course of which the visit is a session. */
  cnsOrdonnanceId?: number | null;
  /** The import that brings it. */
  batchId?: number;
}

/** Returns the new consultation's id, or null if it holds no text. */
export function insertConsultationData(here: DoctorData, patientId: number, visit: Visit): number | null {
  const data = normalizeConsultationData(visit.data);
  if (!Object.keys(data).length) return null;
  const createdAt = visit.createdAt ?? localMoment();
  return here.db.transaction(() => {
    const consultationId = consultations.insert(here, patientId, {
      data: JSON.stringify(data),
      created_at: createdAt,
      incident_number: visit.accidentNr,
      incident_date: visit.accidentDate,
      inserted_at: NOW,
      batch_id: visit.batchId,
    });
    runHooks('consultation-added', here.db, {
      doctor: here.doctor,
      patientId,
      consultationId,
      day: createdAt.slice(0, 10),
      courseId: visit.cnsOrdonnanceId,
    });
    return consultationId;
  });
}

/** What isn't given stays. With a `base`, `data` holds only the changed texts. */
export function updateConsultationData(
  here: DoctorData,
  id: number,
  { base, data, createdAt }: Pick<Visit, 'data' | 'createdAt'> & { base?: Fields | null },
): { changes: number } {
  const { db } = here;
  return db.transaction(() => {
    const row = db.get<{ data: string; createdAt: string | null }>`SELECT data, created_at AS createdAt
      FROM consultation_data WHERE id = ${id} AND deleted_at IS NULL`;
    if (!row) return { changes: 0 };
    const stored = { data: parseConsultationData(row.data), createdAt: row.createdAt };
    const edit = mergeEdit(stored, { base, data, createdAt: createdAt ?? undefined }, mergeMeasures(db));
    if (!Object.keys(edit).length) return { changes: 1 };
    const texts = edit.data && normalizeConsultationData(edit.data);
    // What was written elsewhere as an object stays one until it is changed. Callers without a `base` may not know of it.
    const isKept = ([key, entry]: [string, unknown]) =>
      isObject(entry) &&
      !Object.keys(normalizeConsultationData({ [key]: entry })).length &&
      (texts?.[key] ?? (base ? undefined : stored.data[key])) === stored.data[key];
    const kept = Object.entries(asObject(parseJson(row.data))).filter(isKept);
    const result = consultations.update(here, id, {
      data: texts && JSON.stringify({ ...texts, ...Object.fromEntries(kept) }),
      created_at: edit.createdAt,
    });
    const day = edit.createdAt?.slice(0, 10);
    if (day && day !== row.createdAt?.slice(0, 10))
      runHooks('consultation-moved', db, { doctor: here.doctor, consultationId: id, day });
    return result;
  });
}

export function deleteConsultationData(here: DoctorData, id: number): { changes: number } {
  return here.db.transaction(() => {
    const result = consultations.remove(here, id);
    if (result.changes)
      runHooks('consultation-removed', here.db, { doctor: here.doctor, consultationId: id });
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
