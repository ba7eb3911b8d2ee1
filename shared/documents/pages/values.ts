import { isDay, localDay, printedDay } from '../../dates.ts';
import { isObject } from '../../json.ts';
import { formatMatricule } from '../../patients/matricule.ts';
import type { Accident } from '../form-page.ts';
import { joined, type PrintedPatient } from '../people.ts';
import type { JsonRow } from './columns.ts';

type Text = string | null | undefined;

/** The leading day of a stored date, or the empty text. A document's time is local, so it must not be converted. */
export const dayOf = (stored: Text): string =>
  isDay(stored?.slice(0, 10) ?? '') ? stored!.slice(0, 10) : '';

/** A stored date as "26/12/2026". */
export const dateText = (stored: Text): string => printedDay(dayOf(stored));

/** The accident that a document concerns, or null if it names neither its number nor its day. */
export function accidentOf(row: { incident_number?: Text; incident_date?: Text }): Accident | null {
  const accident = { number: row.incident_number ?? null, date: dayOf(row.incident_date) };
  return accident.number || accident.date ? accident : null;
}

export const dateOrToday = (stored: Text): string => printedDay(dayOf(stored) || localDay());

/** Throws if the stored JSON can't be read: the form must not print empty. */
export function dataOf({ data }: JsonRow): Record<string, unknown> {
  if (!data) throw new Error('The stored document cannot be read');
  return data;
}

/** Reads a column that holds an object as JSON text. Throws if it can't be read; an empty one is an empty object. */
export function objectOf(stored: unknown): Record<string, unknown> {
  const data: unknown = typeof stored === 'string' ? JSON.parse(stored || '{}') : (stored ?? {});
  if (!isObject(data)) throw new Error('The stored document cannot be read');
  return data;
}

/** Follows a path such as "lunettes.od.axe" into stored JSON. */
export const valueAt = (data: unknown, path: string): unknown =>
  path.split('.').reduce((parent, key) => (parent as Record<string, unknown> | undefined)?.[key], data);

/** Picks texts from stored JSON. Anything else than a text counts as empty. */
export const textsOf = <Name extends string>(data: Record<string, unknown>, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, typeof data[name] === 'string' ? data[name] : ''])) as Record<
    Name,
    string
  >;

/** A patient without matricule is identified by the birth date, under that label. */
export const patientIdentifier = (patient: PrintedPatient): [label: string, value: string] =>
  patient.no_matricule
    ? ['Date de naissance', dateText(patient.birth_date)]
    : ['Matricule', formatMatricule(patient.matricule)];

/** The surname in capitals, then the maiden name if it is another. */
export function familyName({ surname, maiden_name }: PrintedPatient): string {
  const isSame = !joined('', surname).localeCompare(joined('', maiden_name), 'fr', { sensitivity: 'base' });
  return joined(' ', surname?.toUpperCase(), isSame ? '' : maiden_name);
}

export const formalName = ({ surname, maiden_name, name }: PrintedPatient): string =>
  joined(' ', surname?.toUpperCase(), maiden_name, name);

/** A country code alone is what an untouched phone field leaves. */
export function phonesOf({ phone, additional_phone }: PrintedPatient): string {
  const numbers = `${phone ?? ''},${additional_phone ?? ''}`.split(/[,;]/).map((number) => number.trim());
  return [...new Set(numbers)].filter((number) => !['', '+352', '352'].includes(number)).join(' / ');
}
