/*
 * Keeps the organisations that pay for patients, in each doctor's own database, and links them to
 * patients in order of precedence. All reads go through `readOrganizations`, which turns rows into
 * one shape and caps their number. The numeric id counts only within one database; the uuid
 * identifies the same organisation at colleagues, so searching, adopting and updating across
 * databases rely on it. Writes announce the change to the doctor whose data changed.
 */
import { randomUUID } from 'node:crypto';
import { fold } from '#shared/text.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { normalizeUuidHex } from '../../core/data/uuid.ts';
import { type Database, type DoctorData, insert, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { knownPatient } from '../invoices/known-patient.ts';

/**
 * The one list behind the types, the selected columns and the written values; each name must be a
 * column of `payer_organizations`.
 */
const fields = [
  'name',
  'address',
  'house_number',
  'postal_code',
  'city',
  'country',
  'phone',
  'email',
] as const;
type Field = (typeof fields)[number];
export type PayerOrganizationCard = { name: string } & Partial<Record<Field, string | null>>;

/** An employer or institution that pays for patients; the doctors of a computer share it by its uuid. */
export interface PayerOrganization extends Record<Field, string | null> {
  id: number;
  uuid: string | null;
  name: string;
  created_at: string;
  updated_at: string;
  /** Found at a colleague's: it becomes one's own by adding it with its uuid. */
  isForeign: boolean;
}

/**
 * Applies to each database read, and again to the merged search result.
 */
const MOST = 50;

/**
 * The uuid is stored as bytes and read as lower-case hex. A NULL one comes out as an empty text,
 * which `readOrganizations` turns back into null.
 */
const columns = sql`id, lower(hex(uuid)) AS uuid, ${sql.join(fields.map(sql.named), ', ')}, created_at, updated_at`;

function readOrganizations(
  db: Database,
  condition = sql`1`,
  order = sql`name COLLATE NOCASE`,
): PayerOrganization[] {
  return db.all<PayerOrganization>`
    SELECT ${columns} FROM payer_organizations WHERE ${condition} ORDER BY ${order} LIMIT ${MOST}`.map(
    (row) => ({
      ...row,
      uuid: row.uuid || null,
      isForeign: false,
    }),
  );
}

export const getPayerOrganization = (db: Database, id: number): PayerOrganization | undefined =>
  readOrganizations(db, sql`id = ${id}`)[0];

/**
 * Searches by name or town, ignoring accents and case: the doctor's own first, then the colleagues', without
 * duplicates.
 */
export function findPayerOrganizations({ db, doctor }: DoctorData, text: string): PayerOrganization[] {
  const own = search(db, text);
  const known = new Set(own.map(({ uuid }) => uuid));
  const foreign = atColleagues(doctor, 'search payer organizations', ({ db: theirs }) =>
    search(theirs, text),
  ).flat();
  for (const organization of foreign) {
    // Without a uuid a colleague's organisation can't be adopted or compared. Adding each uuid to
    // `known` also drops repeats among several colleagues.
    if (!organization.uuid || known.has(organization.uuid)) continue;
    known.add(organization.uuid);
    own.push({ ...organization, isForeign: true });
  }
  const french = new Intl.Collator('fr', { sensitivity: 'base' });
  // Sorting mixes own and foreign by name before the cut: of 40 own and 30 foreign, the last 20 by
  // name fall away, whoever has them.
  return own.sort((a, b) => french.compare(a.name, b.name)).slice(0, MOST);
}

function search(db: Database, text: string): PayerOrganization[] {
  const typed = fold(text.trim());
  return readOrganizations(
    db,
    sql`instr(lower(remove_diacritics(name || char(10) || coalesce(city, ''))), ${typed}) > 0`,
  );
}

/** A known uuid returns the existing organisation, so that adopting a colleague's never creates a duplicate. */
export function insertPayerOrganization(
  { db, doctor }: DoctorData,
  { uuid, ...card }: PayerOrganizationCard & { uuid?: string },
): PayerOrganization {
  const hex = normalizeUuidHex(uuid ?? randomUUID()) ?? refuse('invalid_input', { field: 'uuid' });
  const bytes = Buffer.from(hex, 'hex');
  const isHex = sql`uuid = ${bytes}`;
  const [known] = readOrganizations(db, isHex);
  // The existing row is returned as it is; the card that was sent is ignored.
  if (known) return known;
  const now = sql`datetime('now')`;
  insert(db, 'payer_organizations', { uuid: bytes, ...valuesOf(card), created_at: now, updated_at: now });
  announce('payers', doctor);
  return readOrganizations(db, isHex)[0]!;
}

/** Changes an organisation here and at every colleague who has it. */
export function updatePayerOrganizationEverywhere(
  { db, doctor }: DoctorData,
  id: number,
  card: PayerOrganizationCard,
): PayerOrganization {
  const update = (there: DoctorData, which: Sql) => {
    const { changes } = there.db.run`
      UPDATE payer_organizations SET ${sql.set(valuesOf(card))}, updated_at = datetime('now') WHERE ${which}`;
    if (changes) announce('payers', there.doctor);
  };
  update({ db, doctor }, sql`id = ${id}`);
  // An unknown id is refused here, before any colleague's database is touched.
  const organization = getPayerOrganization(db, id) ?? refuse('payer_not_found');
  if (organization.uuid) {
    const uuid = Buffer.from(organization.uuid, 'hex');
    atColleagues(doctor, 'update payer organization', (colleague) => update(colleague, sql`uuid = ${uuid}`));
  }
  return organization;
}

/** A failure at one colleague doesn't affect this doctor or the others. */
function atColleagues<Result>(
  doctor: DoctorCode,
  what: string,
  work: (colleague: DoctorData) => Result,
): Result[] {
  return otherDoctors(doctor).flatMap((colleague) => {
    try {
      // Wrapped in a list so that `flatMap` keeps a result that is itself a list as one entry; a
      // failure adds none.
      return [work(colleague)];
    } catch (error) {
      console.error(`Failed to ${what} of ${colleague.doctor}:`, error);
      return [];
    }
  });
}

/**
 * Returns all the fields, with null for those that are missing or blank.
 */
const valuesOf = (card: PayerOrganizationCard) =>
  Object.fromEntries(fields.map((field) => [field, card[field]?.trim() || null]));

/** Who pays for a patient, the first in line first. */
export function getPatientPayerOrganizations(db: Database, patientId: number): PayerOrganization[] {
  const position = sql`(SELECT position FROM patient_payer_organizations
    WHERE patient_id = ${patientId} AND organization_id = payer_organizations.id)`;
  // Tests for NULL, not for truth, since the first in line has position 0.
  return readOrganizations(db, sql`${position} IS NOT NULL`, position);
}

export function setPatientPayerOrganizations(
  { db, doctor }: DoctorData,
  patientId: number,
  organizationIds: readonly number[],
): void {
  db.transaction(() => {
    db.run`DELETE FROM patient_payer_organizations WHERE patient_id = ${knownPatient(db, patientId)}`;
    // Repeats count at their first place and unknown ids leave no gap: with [99, 7, 3, 7] and no
    // organisation 99, 7 gets position 0 and 3 gets 1.
    db.run`
      INSERT INTO patient_payer_organizations (patient_id, organization_id, position, created_at, updated_at)
      SELECT ${patientId}, payer_organizations.id, row_number() OVER (ORDER BY min(key)) - 1,
        datetime('now'), datetime('now')
      FROM json_each(${JSON.stringify(organizationIds)}) JOIN payer_organizations ON payer_organizations.id = value
      GROUP BY payer_organizations.id`;
  });
  announce('patients', doctor);
}
