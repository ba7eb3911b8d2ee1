import { localMoment } from '#shared/dates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { JsonRow } from '#shared/documents/pages/columns.ts';
import {
  type BodyOf,
  canDelete,
  canUpdate,
  layoutOf,
  rowOf,
  type StoredRow,
  type Transmission,
} from '#shared/documents/pages/row-of.ts';
import type { PrintedPatient } from '#shared/documents/people.ts';
import { asObject, isObject, parseJson } from '#shared/json.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { lastNumber } from '../db/numbers.ts';
import { readCard } from '../patients/patients.ts';
import { NOW, patientStore, requireOwnDocument } from '../record/record.ts';

export interface FormStore<Kind extends DocumentKind> {
  /** Highest id first, without what was exchanged with the CNS. */
  list(db: Database, patientIds: readonly number[]): StoredRow<Kind>[];
  get(db: Database, id: number): StoredRow<Kind> | null;
  /** The id that the next add will get. It reserves nothing, so it must never be printed. */
  nextId(db: Database): number;
  /** Returns the new row's id. */
  add(here: DoctorData, patientId: number, body: BodyOf<Kind> & SentBody): number;
  /** Rewrites every column. Changes nothing if the row is missing, deleted, unreadable or with the CNS. */
  update(here: DoctorData, id: number, body: BodyOf<Kind>): Changes;
  remove(here: DoctorData, id: number): Changes;
  /** Records that the CNS has cancelled a certificate. Changes nothing unless it is sent. */
  revoke(here: DoctorData, id: number, replacedById?: number | null): Changes;
  /** Never changes the identifier under which the CNS holds the certificate, or is receiving it. */
  setExternalId(here: DoctorData, id: number, identifier: string): Changes;
}

/** A certificate that was transmitted before it was ever saved is added with these. */
export type SentBody = {
  identifiantExterneDocument?: string | null;
  sentAt?: string | null;
  cnsResponse?: string | null;
};

export type Changes = { changes: number };

const unchanged = { changes: 0 };

/** The store of one kind of record document. Each write announces a change of its patient's record. */
export function formStore<Kind extends DocumentKind>(kind: Kind): FormStore<Kind> {
  const { table, storage, isSentToCns, isStamped }: RecordKind = recordKinds[kind];
  const rows = patientStore<TableRow>(table, {
    omit: ['cns_response', 'cns_send_payload', 'cns_send_response'],
  });

  function get(db: Database, id: number) {
    const row = db.get<TableRow>`SELECT * FROM ${sql.named(table)} WHERE id = ${id} AND deleted_at IS NULL`;
    return row ? readRow<Kind>(row) : null;
  }

  function valuesOf(db: Database, patientId: number, body: BodyOf<Kind>) {
    const { created_at, ...values } = rowOf(kind, body, printedPatient(db, patientId)) as JsonRow;
    return {
      ...(values as object),
      ...(storage === 'json' && { data: undefined, data_json: JSON.stringify(values.data) }),
      created_at: created_at ?? undefined,
      updated_at: NOW,
    };
  }

  /** Other programs may have stored more than the body has fields for. */
  function withRest(row: StoredRow<Kind>, values: Record<string, unknown>) {
    for (const [column, restOf] of Object.entries(layoutOf(kind)?.packed?.rest ?? {})) {
      const [stored, written] = [row as Record<string, unknown>, values].map((from) =>
        asObject(parseJson(from[column] as string)),
      );
      values[column] = JSON.stringify({ ...restOf(stored!), ...written });
    }
    return values;
  }

  /** Its JSON may still be recovered by hand, so it must not be saved over. */
  const isUnreadable = (row: object) => storage === 'json' && !(row as JsonRow).data;

  /** The check and the write share a transaction, so no transmission can begin between them. */
  const write = ({ db }: DoctorData, id: number, change: (row: StoredRow<Kind>) => Changes | false) =>
    db.transaction(() => {
      const row = get(db, id);
      return (row && change(row)) || unchanged;
    });

  return {
    list: (db, patientIds) => rows.list(db, patientIds).map(readRow<Kind>),
    get,
    nextId: (db) => lastNumber(db, table) + 1,
    add: (here, patientId, body) =>
      rows.insert(here, patientId, {
        ...valuesOf(here.db, patientId, body),
        ...((isStamped || layoutOf(kind)?.answerKey) && !body.createdAt && { created_at: localMoment() }),
        ...(isSentToCns && {
          identifiant_externe_document: body.identifiantExterneDocument || null,
          sent_at: body.sentAt || null,
          cns_response: body.cnsResponse || null,
        }),
      }),
    update: (here, id, body) =>
      write(here, id, (row) => {
        requireOwnDocument(here.db, table, row);
        return (
          canUpdate(row) &&
          !isUnreadable(row) &&
          rows.update(here, id, {
            ...withRest(row, valuesOf(here.db, row.patient_id, body)),
            ...(isStamped && { created_at: undefined, form_type: undefined }),
          })
        );
      }),
    remove: (here, id) => write(here, id, (row) => canDelete(row) && rows.remove(here, id)),
    revoke: (here, id, replacedById = null) =>
      write(
        here,
        id,
        (row) => isSent(row) && rows.update(here, id, { revoked_at: NOW, replaced_by_id: replacedById }),
      ),
    setExternalId: (here, id, identifier) =>
      write(
        here,
        id,
        (row) =>
          (row.sent_at ? !row.identifiant_externe_document : canUpdate(row)) &&
          rows.update(here, id, { identifiant_externe_document: identifier }),
      ),
  };
}

export const isSent = (row: Partial<Transmission>): boolean =>
  !!row.identifiant_externe_document && !!row.sent_at && !row.revoked_at;

export function printedPatient(db: Database, patientId: number): PrintedPatient | undefined {
  const card = readCard(db, patientId);
  return card && { ...card, ...shownIdentity(card) };
}

interface TableRow {
  data_json?: string | null;
  cns_send_state?: string | null;
  sent_at?: string | null;
}

function readRow<Kind extends DocumentKind>({ data_json, ...row }: TableRow): StoredRow<Kind> {
  return {
    ...row,
    ...(data_json !== undefined && { data: parseData(data_json) }),
    ...(row.cns_send_state !== undefined && { cns_send_status: row.sent_at ? null : row.cns_send_state }),
  } as StoredRow<Kind>;
}

/** Returns undefined for JSON that can't be read, which must not pass for an empty form. Some rows are encoded twice. */
function parseData(json: string | null): object | undefined {
  const data = parseJson(json || '{}');
  if (typeof data === 'string') return parseData(data);
  if (data === null) return {};
  return isObject(data) ? data : undefined;
}
