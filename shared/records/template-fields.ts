import { localDay, printedDay } from '../dates.ts';
import { addressLines, joined, type PrintedPatient } from '../documents/people.ts';
import { measures, parseMeasurements } from './measures.ts';

/** Fields such as "{surname}" in the doctor's copy template, which are replaced by a patient's data. */

type Patient = PrintedPatient & { phone?: string | null; email?: string | null };

interface DataType {
  id: number;
  is_health_parameters?: number | boolean | null;
}

/** A consultation's texts by type id. */
type Texts = Readonly<Record<string, string | undefined>>;

export interface TemplateConsultations {
  types: readonly DataType[];
  current: Texts;
  /** `created_at` is local time. */
  past: readonly { created_at: string | null; texts: Texts }[];
}

const patientFields = {
  surname: (patient) => patient.surname,
  maidenName: (patient) => patient.maiden_name,
  name: (patient) => patient.name,
  matricule: (patient) => (patient.no_matricule ? '' : patient.matricule),
  birthDate: (patient) => printedDay(patient.birth_date),
  street: (patient) => addressLines(patient)[1],
  city: (patient) => addressLines(patient)[2],
  phone: (patient) => patient.phone,
  email: (patient) => patient.email,
  currentDate: () => printedDay(localDay()),
} satisfies Record<string, (patient: Patient) => string | number | null | undefined>;

export type PatientField = keyof typeof patientFields;

export const patientToken = (field: PatientField): string => `{${field}}`;
export const consultationToken = (typeId: number): string => `{consultation:${typeId}}`;
export const historyToken = (typeId: number): string => `{history:${typeId}}`;

/** Such a template can't be filled before the patient's consultations have loaded. */
export const usesConsultations = (template: string): boolean =>
  /\{(consultation|history):\d+\}/.test(template);

/** Replaces the fields in one pass, so that braces in a patient's data stay as they are. Unknown fields stay too. */
export function fillTemplateFields(
  template: string,
  patient: Patient,
  consultations?: TemplateConsultations,
): string {
  const values = new Map<string, string>([
    ...Object.entries(patientFields).map(
      ([field, read]) => [`{${field}}`, joined('', read(patient))] as const,
    ),
    ...(consultations ? consultationFields(consultations) : []),
  ]);
  return template.replace(/\{[\w:]+\}/g, (token) => values.get(token) ?? token);
}

/** Each type's text in the current consultation, and its history: one dated line per consultation, newest first. */
function consultationFields({ types, current, past }: TemplateConsultations): [string, string][] {
  const dated = past
    .map(({ created_at, texts }) => {
      const day = printedDay(created_at?.slice(0, 10));
      return { day, time: (day && created_at) || '', texts };
    })
    .sort((one, other) => other.time.localeCompare(one.time));
  return types.flatMap((type): [string, string][] => {
    const lines = dated.flatMap(({ day, texts }) => {
      const text = textOf(type, texts);
      return text ? joined(' : ', day, text) : [];
    });
    return [
      [consultationToken(type.id), textOf(type, current)],
      [historyToken(type.id), lines.join('\n')],
    ];
  });
}

function textOf(type: DataType, texts: Texts): string {
  const text = texts[type.id]?.trim() ?? '';
  if (!type.is_health_parameters) return text;
  const values = parseMeasurements(text);
  return measures.flatMap(({ key, unit }) => (values[key] ? `${values[key]} ${unit}` : [])).join(', ');
}
