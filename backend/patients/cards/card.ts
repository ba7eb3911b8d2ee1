import { z } from 'zod';
import { parseMoment, utcMoment } from '#shared/dates.ts';
import { type StoredIdentity, shownIdentity } from '#shared/patients/card.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { normalizePhoneList } from '#shared/phones.ts';
import { type Database, insert, sql, update } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';

/** A card's fields: the column, its key in the exchanged records, and the group that an import may choose. */
const fields = [
  ['matricule', 'matricule', 'identity'],
  ['no_matricule', 'noMatricule', 'identity'],
  ['birth_date', 'birthDate', 'identity'],
  ['sex', 'sex', 'identity'],
  ['title', 'title', 'names'],
  ['surname', 'surname', 'names'],
  ['maiden_name', 'maidenName', 'names'],
  ['name', 'name', 'names'],
  ['address', 'address', 'address'],
  ['house_number', 'houseNumber', 'address'],
  ['postal_code', 'postalCode', 'address'],
  ['city', 'city', 'address'],
  ['country', 'country', 'address'],
  ['phone', 'phone', 'phone'],
  ['additional_phone', 'additionalPhone', 'additionalPhone'],
  ['email', 'email', 'email'],
  ['insurance', 'insurance', 'insurance'],
  ['additional_insurance', 'additionalInsurance', 'additionalInsurance'],
] as const;

type Column = (typeof fields)[number][0];
export type CardKey = (typeof fields)[number][1];
export type FieldGroup = (typeof fields)[number][2];

export const keysOf = (groups: readonly FieldGroup[]): CardKey[] =>
  fields.flatMap(([, key, group]) => (groups.includes(group) ? key : []));

/** A card as windows, other doctors and imports send it. Absent fields stay unchanged. */
export type PatientCard = { [Key in Exclude<CardKey, 'noMatricule'>]?: string | null } & {
  noMatricule?: boolean;
};

/** A card as it is stored. */
export type PatientRow = StoredIdentity & {
  [Key in Exclude<Column, 'matricule' | 'no_matricule' | keyof StoredIdentity>]: string | null;
} & {
  id: number;
  /** In hexadecimal. */
  uuid: string | null;
  /** A number, as its column has it; an empty text on old cards without one. */
  matricule: number | string;
  no_matricule: 1 | null;
  phone_clean: string | null;
  backend_patient_id: number | null;
  remote_temp_id: number | null;
  /** The card's version, which also moves with an import, a merge or an app account. */
  updated_at: string | null;
  /** When somebody last typed in the card, here or in the one that it was copied from. */
  edited_at: string | null;
  deleted_at: string | null;
};

/** A card with the birth date and sex that matricule and title tell where their columns are empty. */
export type ShownRow = Omit<PatientRow, keyof StoredIdentity> & Record<keyof StoredIdentity, string | null>;

export function shownRow(row: PatientRow): ShownRow {
  const { birth_date, sex } = shownIdentity(row);
  return { ...row, birth_date, sex: sex || null };
}

const columns = [
  ...fields.map(([column]) => column),
  ...['id', 'phone_clean', 'backend_patient_id', 'remote_temp_id', 'updated_at', 'edited_at', 'deleted_at'],
];
/** What `PatientRow` holds, to be selected. */
export const cardColumns = sql`lower(hex(uuid)) AS uuid, ${sql.join(columns.map(sql.named), ', ')}`;
/** The same as JSON: reading many cards as one text is twice as fast. */
export const cardAsJson = sql`json_object(${sql.join(
  columns.map((column) => sql`${column}, ${sql.named(column)}`),
  ', ',
)})`;

export const isLiveCard = (db: Database, id: number): boolean =>
  db.value`SELECT 1 FROM patients WHERE id = ${id} AND deleted_at IS NULL` === 1;

interface Policy {
  /** Fields that an empty value doesn't clear. */
  keep?: readonly CardKey[];
  /** Further columns, among them another moment than now as the card's version. */
  also?: Partial<
    Record<'updated_at' | 'edited_at' | 'imported_at' | 'gecamed_physician_id', string | null>
  > & {
    batch_id?: number;
  };
}

/** Writes what the card carries into the stored card of that id, or into a new one. Returns the id. */
export function writeCard(db: Database, id: number | null, card: PatientCard, policy: Policy = {}): number {
  const values = { updated_at: utcMoment(), ...columnsOf(card, policy.keep), ...policy.also };
  if (id !== null) {
    update(db, 'patients', id, values);
    return id;
  }
  const empty = { matricule: '', title: '', name: '', surname: '', address: '' };
  return insert(db, 'patients', { uuid: sql`make_uuid()`, ...empty, ...values });
}

/** The columns that a card's fields are written to. */
export function columnsOf(
  card: PatientCard,
  keep: readonly CardKey[] = [],
): Record<string, string | number | null> {
  const columns: Record<string, string | number | null> = {};
  for (const [column, key] of fields) {
    const value = card[key];
    // Text pasted from a table or a letter contains tabs and line breaks.
    const text = typeof value === 'string' ? value.replace(/[\t\r\n]+/g, ' ').trim() : '';
    if (value === undefined || (!text && keep.includes(key))) continue;
    columns[column] = text || (needed.has(column) ? '' : null);
    if (key === 'noMatricule') columns[column] = value ? 1 : null;
    if (key === 'matricule') columns[column] = storableNumber(value);
  }
  if ('phone' in columns) columns.phone_clean = normalizePhoneList(card.phone);
  return columns;
}

/** The column holds a number, which is exact up to 15 digits only. */
function storableNumber(value: unknown): string {
  const matricule = normalizeMatricule(value);
  return /^\d{14,}$/.test(matricule) ? refuse('invalid_input', { field: 'matricule' }) : matricule;
}

const needed = new Set<string>(['matricule', 'title', 'name', 'surname', 'address']);

/** Converts a stored card for a colleague: everything but its matricule. */
export function cardOf(row: PatientRow): PatientCard {
  const card = Object.fromEntries(
    fields.flatMap(([column, key]) => (key === 'matricule' ? [] : [[key, row[column]]])),
  );
  return { ...card, noMatricule: row.no_matricule === 1 };
}

/** What an edit changed in a card: the fields with their former values. An address counts as one field. */
export const cardEdit = z.partialRecord(
  z.enum(fields.map(([, key]) => key)),
  z.union([z.string(), z.boolean()]).nullable(),
);
export type CardEdit = z.output<typeof cardEdit>;

export function editOf(before: PatientRow, after: PatientRow): CardEdit {
  const [was, is] = [cardOf(before), cardOf(after)];
  const address = keysOf(['address']);
  const changed = (Object.keys(is) as CardKey[]).filter((key) => (was[key] || '') !== (is[key] || ''));
  const keys = changed.some((key) => address.includes(key)) ? [...changed, ...address] : changed;
  return Object.fromEntries(keys.map((key) => [key, was[key] ?? null]));
}

/** True when the first version is known to be earlier than the second. */
export function isOlder(version: string | null | undefined, than: string | null | undefined): boolean {
  const [one, other] = [parseMoment(version), parseMoment(than)];
  return one !== null && other !== null && one < other;
}

export function readCard(db: Database, id: number): PatientRow | undefined {
  return db.get<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id = ${id}`;
}

/** The card of that number, removed ones included: the number stays theirs. */
export function cardOfMatricule(db: Database, matricule: string | number): PatientRow | undefined {
  return db.get<PatientRow>`SELECT ${cardColumns} FROM patients WHERE matricule = ${matricule}`;
}
