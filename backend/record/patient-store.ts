import { trustOfNumber } from '#shared/patients/card.ts';
import { isZeroMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { type Person, personOf, type SamePerson } from '#shared/patients/same-person.ts';
import {
  type Columns,
  type Database,
  type DoctorData,
  insert,
  listTableColumns,
  type Sql,
  sql,
} from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { cardOfMatricule, judgeCards, readCard } from '../patients/patients.ts';

export interface PatientStore<Row> {
  /** Returns the rows that aren't deleted. For a read by matricule, pass `patientIdsOf`. */
  list(db: Database, patientIds: readonly number[]): Row[];
  /** Returns the row as `list` does: it is the `stored` of an operation that edits it. */
  get(db: Database, id: number): Row | undefined;
  /** Returns the new row's id. */
  insert(here: DoctorData, patientId: number, values: Columns): number;
  /** Changes nothing if the row is missing or deleted. */
  update(here: DoctorData, id: number, values: Columns): { changes: number };
  /** Marks the row as deleted. */
  remove(here: DoctorData, id: number): { changes: number };
}

interface StoreOptions {
  /** Columns that lists leave out, where the table has them. */
  omit?: readonly string[];
  /** The default is the highest id first. */
  order?: Sql;
  /** The kind of change that writes announce. */
  change?: 'record' | 'fixedData';
}

/** The current time in UTC, as a value to write. */
export const NOW = sql`datetime('now')`;

/** The store for a table with `id`, `patient_id` and `deleted_at`. Each write announces a change of its patient. */
export function patientStore<Row>(tableName: string, options: StoreOptions = {}): PatientStore<Row> {
  const { omit = [], order = sql`id DESC`, change = 'record' } = options;
  const table = sql.named(tableName);
  // All databases have the same schema, so the first one's columns serve for all.
  let select: Sql | undefined;

  function selectOf(db: Database): Sql {
    const columns = listTableColumns(db, tableName).filter((column) => !omit.includes(column));
    if (!columns.length) throw new Error(`no such table: ${tableName}`);
    return sql`SELECT ${sql.join(columns.map(sql.named), ', ')} FROM ${table}`;
  }

  function update({ db, doctor }: DoctorData, id: number, values: Columns) {
    const patientId = db.value<number>`UPDATE ${table} SET ${sql.set(values)}
      WHERE id = ${id} AND deleted_at IS NULL RETURNING patient_id`;
    if (patientId === undefined) return { changes: 0 };
    announce(change, doctor, { patientId });
    return { changes: 1 };
  }

  return {
    list(db, patientIds) {
      select ??= selectOf(db);
      return db.all<Row>`${select} WHERE patient_id IN ${sql.list(patientIds)} AND deleted_at IS NULL
        ORDER BY ${order}`;
    },
    get(db, id) {
      select ??= selectOf(db);
      return db.get<Row>`${select} WHERE id = ${id} AND deleted_at IS NULL`;
    },
    insert({ db, doctor }, patientId, values) {
      requirePatient(db, patientId);
      const id = insert(db, tableName, { ...values, patient_id: patientId });
      announce(change, doctor, { patientId });
      return id;
    },
    update,
    remove: (here, id) => update(here, id, { deleted_at: NOW }),
  };
}

/** Text written for a card that was merged or removed meanwhile would never be seen again. */
export function requirePatient(db: Database, patientId: number): void {
  if (!db.value`SELECT 1 FROM patients WHERE id = ${patientId}`) refuse('patient_missing');
}

/** What identifies a patient in another doctor's database. */
export interface PatientIdentity {
  matricule: string;
  /** If given, a card that is or may be somebody else's doesn't match. */
  person?: Person;
}

/** Returns null for a card whose matricule was generated: another doctor may have given the same to a stranger. */
export function identityOf(db: Database, patientId: number): PatientIdentity | null {
  const card = readCard(db, patientId);
  if (!card || isZeroMatricule(card.matricule) || !trustOfNumber(card)) return null;
  return { matricule: String(card.matricule), person: personOf(card) };
}

/** Returns the id of the live card with that matricule, as a list. A generated matricule matches nobody. */
export const patientIdsOf = (db: Database, identity: PatientIdentity): number[] =>
  cardsJudged(db, identity, 'same');

/** Returns the card that may be this person's, as a list: its data aren't shown before somebody has said so. */
export const doubtfulPatientIds = (db: Database, identity: PatientIdentity): number[] =>
  cardsJudged(db, identity, 'ask');

function cardsJudged(db: Database, { matricule, person }: PatientIdentity, wanted: SamePerson): number[] {
  const card = isZeroMatricule(matricule) ? undefined : cardOfMatricule(db, normalizeMatricule(matricule));
  if (!card || card.deleted_at || !trustOfNumber(card)) return [];
  const verdict = person ? judgeCards(db, { ...person, matricule }, personOf(card)) : 'same';
  return verdict === wanted ? [card.id] : [];
}

/** For a write by matricule. */
export const requirePatientOf = (db: Database, identity: PatientIdentity): number =>
  patientIdsOf(db, identity)[0] ?? refuse('patient_missing');
