import { asObject, parseJson } from '../json.ts';

/** The texts of a visit by consultation type id. */
export type ConsultationData = Record<string, string>;

export interface Consultation {
  id: number;
  patient_id: number;
  /** `ConsultationData` as JSON: read it with `parseConsultationData`. */
  data: string;
  incident_date: string | null;
  incident_number: string | null;
  /** The time of the visit. It is local time, and the user may change it. */
  created_at: string | null;
  /** When the row was written, in UTC. */
  inserted_at: string | null;
}

export interface ConsultationDataType {
  id: number;
  name: string;
  position: number | null;
  is_main: number | null;
  is_health_parameters: number | null;
  is_icd10: number | null;
  /** Only 0 switches a type off. */
  is_active: number | null;
}

export interface ConsultationTemplate {
  id: number;
  consultation_data_type_id: number;
  consultation_data_type_name: string;
  name: string;
  text: string;
  created_at: string;
  updated_at: string;
}

/** A text that was typed but not yet saved or printed. Exactly one of the three type ids is set. */
export interface Draft {
  id: number;
  patient_id: number;
  consultation_data_type_id: number | null;
  fixed_data_type_id: number | null;
  prescription_type_id: number | null;
  text: string | null;
  /** Local time. Null if nobody knows it. */
  begun_at: string | null;
}

/** The `prescription_type_id` of each composer's draft. */
export const prescriptionDraftTypes = {
  text: 1,
  medications: 2,
  analyses: 3,
  /** "letter" or "analyses", for a text that isn't a plain prescription. */
  textKind: 4,
} as const;

/** Keeps the texts that aren't blank. An entry is a text, or an object with a `text` and maybe its own type id. */
export function normalizeConsultationData(input: unknown): ConsultationData {
  const data: ConsultationData = {};
  if (typeof input !== 'object' || !input) return data;
  for (const [key, entry] of Object.entries(input)) {
    const text = typeof entry === 'string' ? entry : textOf(entry);
    const ownId = entry?.consultation_data_type_id;
    const typeId = Number.isFinite(ownId) ? ownId : Number(key);
    if (text?.trim() && Number.isFinite(typeId) && typeId > 0) data[typeId] = text;
  }
  return data;
}

/** Reads a stored consultation. An entry that isn't a text, such as measures stored as an object, is read as JSON. */
export function parseConsultationData(json: string | null): ConsultationData {
  const data = asObject(parseJson(json));
  for (const [key, entry] of Object.entries(data)) {
    const isText = typeof entry === 'string' || textOf(asObject(entry)) !== undefined;
    if (!isText && entry !== null) data[key] = JSON.stringify(entry);
  }
  return normalizeConsultationData(data);
}

const textOf = (entry: { text?: unknown; value?: unknown } | null): string | undefined =>
  [entry?.text, entry?.value].find((each) => typeof each === 'string');
