/*
 * Turns four kinds of a patient's stored entries, namely consultations, fixed data, chronic
 * treatment lists and drafts, into the common `UsageItem` shape of id, date, title and text. Type
 * ids are replaced by readable names on the way, and a kind without a date or title gets null
 * there.
 */
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import type { Database } from '../core/database.ts';
import type { UsageItem } from '../patients/patients.ts';
import { consultations, getConsultationDataTypes } from './consultations/consultations.ts';
import { listChronicTreatmentLists } from './fixed-data/chronic-lists.ts';
import { listFixedData } from './fixed-data/fixed-data.ts';

/* The record's items with their texts, for the dialog that shows what a deleted card takes along. */

export function consultationItems(db: Database, patientId: number): UsageItem[] {
  // Keyed by strings, because the types in a consultation's JSON are object keys. A type without a
  // name is headed by its id.
  const names = new Map(getConsultationDataTypes(db).map(({ id, name }) => [String(id), name]));
  const textOf = (data: string) =>
    Object.entries(parseConsultationData(data))
      .map(([type, text]) => `${names.get(type) ?? type}:\n${text}`)
      .join('\n\n');
  // Newest first, comparing the dates as text; an entry without a date counts as an empty string
  // and goes last.
  return consultations
    .list(db, [patientId])
    .map(({ id, created_at, data }) => ({ id, date: created_at, title: null, text: textOf(data) }))
    .sort((one, other) => (other.date ?? '').localeCompare(one.date ?? ''));
}

export const fixedDataItems = (db: Database, patientId: number): UsageItem[] =>
  listFixedData(db, [patientId]).map(({ id, fixed_data_type_name: title, text }) => ({
    id,
    date: null,
    title,
    text,
  }));

/**
 * A list that was never updated is dated by its creation.
 */
export const chronicListItems = (db: Database, patientId: number): UsageItem[] =>
  listChronicTreatmentLists(db, [patientId]).map(({ id, name, lines, created_at, updated_at }) => ({
    id,
    date: updated_at ?? created_at,
    title: name,
    text: chronicLineTexts(lines).join('\n'),
  }));

/**
 * The left joins keep drafts that belong to neither kind of type; these get the title
 * `Prescription`.
 */
export const draftItems = (db: Database, patientId: number): UsageItem[] =>
  db.all`SELECT auto_savings.id, NULL AS date, text,
      coalesce(consultation_data_types.name, fixed_data_types.name, 'Prescription') AS title
    FROM auto_savings
    LEFT JOIN consultation_data_types ON consultation_data_types.id = consultation_data_type_id
    LEFT JOIN fixed_data_types ON fixed_data_types.id = fixed_data_type_id
    WHERE patient_id = ${patientId} ORDER BY auto_savings.id`;
