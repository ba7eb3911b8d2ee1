import { createHash } from 'node:crypto';
import { type Database, sql } from '../../core/database.ts';
import { DEFAULT_MINUTES } from '../offline/reasons.ts';
import { dbToIso } from '../offline/rows.ts';

/** A row of the offline agenda, as the online agenda takes it over. */
export interface TransferItem {
  kind: TransferKind;
  localId: number;
  payload: object;
}
export type TransferKind = keyof typeof transferKinds;

/** An unchanged row keeps its hash, so the order of a payload's fields matters. */
export const transferItemHash = ({ payload }: TransferItem): string =>
  createHash('sha1').update(JSON.stringify(payload)).digest('hex');

// biome-ignore lint/suspicious/noExplicitAny: a row of a calendar table
type Row = any;

interface Kind {
  /** The name of its list in the requests and answers. */
  list: string;
  table: string;
  payload(row: Row, db: Database): object;
}

/** In the order in which rows refer to each other. */
const transferKinds = {
  person: {
    list: 'persons',
    table: 'calendar_persons',
    payload: (row) => ({
      fullName: row.full_name,
      roleId: row.role_id || 1,
      isSelectableAsParent: row.is_selectable_as_parent === 1,
      isSelectableAsChild: row.is_selectable_as_child === 1,
      showSchoolHolidays: row.show_school_holidays === 1,
    }),
  },
  working_hours: {
    list: 'workingHours',
    table: 'calendar_person_working_hours',
    payload: (row) => ({
      personLocalId: row.person_id,
      dayOfWeek: row.day_of_week,
      startTime: row.start_time,
      endTime: row.end_time,
    }),
  },
  exception: {
    list: 'exceptions',
    table: 'calendar_person_working_hours_exceptions',
    payload: (row) => ({
      personLocalId: row.person_id,
      status: row.status,
      startAt: dbToIso(row.start_at),
      endAt: dbToIso(row.end_at),
    }),
  },
  reason: {
    list: 'reasons',
    table: 'calendar_reasons',
    payload: (row, db) => ({
      reasonName: row.reason_name,
      color: row.color,
      durationMinutes: row.duration_minutes || DEFAULT_MINUTES,
      isDefault: row.is_default === 1,
      persons: db.all<{ person_id: number; is_main: number }>`
        SELECT person_id, is_main FROM calendar_reason_persons WHERE reason_id = ${row.id} ORDER BY person_id`.map(
        ({ person_id, is_main }) => ({ personLocalId: person_id, isMain: is_main === 1 }),
      ),
    }),
  },
  note_type: {
    list: 'noteTypes',
    table: 'calendar_note_types',
    payload: (row) => ({ name: row.name, color: row.color, sortOrder: row.sort_order || 0 }),
  },
  temp_patient: {
    list: 'tempPatients',
    table: 'calendar_temp_patients',
    payload: ({ id, created_at, updated_at, ...columns }) => columns,
  },
  appointment: {
    list: 'appointments',
    table: 'calendar_appointments',
    payload: (row, db) => ({
      parentLocalId: row.parent_id,
      appointmentType: row.appointment_type,
      tempPatientLocalId: row.patient_temp_id,
      reasonLocalId: row.appointment_reason_id,
      startAt: dbToIso(row.start_at),
      endAt: dbToIso(row.end_at),
      status: row.appointment_status,
      doctorNote: row.doctor_note,
      patientNote: row.patient_note,
      noteText: row.note_text,
      noteTypeLocalId: row.note_type_id,
      createdAt: dbToIso(row.created_at),
      personLocalIds: db.all<{ person_id: number }>`
        SELECT person_id FROM calendar_appointment_persons WHERE appointment_id = ${row.id} ORDER BY person_id`.map(
        ({ person_id }) => person_id,
      ),
    }),
  },
} satisfies Record<string, Kind>;

export const allKinds = Object.keys(transferKinds) as TransferKind[];
/** Everything but the appointments, which refer to it. */
export const setupKinds = allKinds.filter((kind) => kind !== 'appointment');
export const listOfKind = (kind: TransferKind): string => transferKinds[kind].list;

export function readItems(db: Database, kind: TransferKind, ids: readonly number[]): TransferItem[] {
  const { table, payload }: Kind = transferKinds[kind];
  const rows = db.all<Row>`SELECT row.* FROM json_each(${JSON.stringify(ids)}) AS asked
    CROSS JOIN ${sql.named(table)} AS row ON row.id = asked.value ORDER BY asked.key`;
  return rows.map((row) => ({ kind, localId: row.id, payload: payload(row, db) }));
}

/** A parent comes before its linked appointments, which refer to it. */
function listIds(db: Database, kind: TransferKind): number[] {
  const order = kind === 'appointment' ? sql`parent_id IS NOT NULL, start_at, id` : sql`id`;
  return db.all<{ id: number }>`SELECT id FROM ${sql.named(transferKinds[kind].table)} ORDER BY ${order}`.map(
    ({ id }) => id,
  );
}

export const ROWS_AT_A_TIME = 250;

/** Finds what the service lacks, and what it has too much. With years of appointments this takes seconds. */
export const compareWithSent = (db: Database) => ({
  changed: Object.fromEntries(allKinds.map((kind) => [kind, listChangedIds(db, kind)])) as Record<
    TransferKind,
    number[]
  >,
  deleted: listDeleted(db),
});

/** Returns the ids of the rows that the service lacks in their present state. */
function listChangedIds(db: Database, kind: TransferKind): number[] {
  const ids = listIds(db, kind);
  const changed: number[] = [];
  for (let start = 0; start < ids.length; start += ROWS_AT_A_TIME)
    changed.push(...changedAmong(db, kind, ids.slice(start, start + ROWS_AT_A_TIME)));
  return changed;
}

function changedAmong(db: Database, kind: TransferKind, ids: readonly number[]): number[] {
  const sent = db.all<{ local_id: number; hash: string }>`
    SELECT local_id, hash FROM calendar_transfer_map WHERE kind = ${kind} AND local_id IN ${sql.list(ids)}`;
  const hashes = new Map(sent.map(({ local_id, hash }) => [local_id, hash]));
  return readItems(db, kind, ids)
    .filter((item) => hashes.get(item.localId) !== transferItemHash(item))
    .map(({ localId }) => localId);
}

/** A card can change while the agenda is closed for writing, and its patient in the agenda follows. */
export const hasChangedPatients = (db: Database, since: string): boolean =>
  changedAmong(
    db,
    'temp_patient',
    db.all<{ id: number }>`SELECT id FROM calendar_temp_patients WHERE updated_at >= ${since}`.map(
      ({ id }) => id,
    ),
  ).length > 0;

/** Returns what was sent in an earlier run and is gone since, as local ids by list name. */
function listDeleted(db: Database): Record<string, number[]> {
  const deleted: Record<string, number[]> = {};
  for (const [kind, { list, table }] of Object.entries(transferKinds)) {
    const gone = db.all<{ id: number }>`SELECT local_id AS id FROM calendar_transfer_map
      WHERE kind = ${kind} AND local_id NOT IN (SELECT id FROM ${sql.named(table)})`;
    if (gone.length) deleted[list] = gone.map(({ id }) => id);
  }
  return deleted;
}
