import { type DocumentKind, documentKinds, typesOf } from '../kinds/kinds.ts';
import type { PrintedPatient } from '../people.ts';
import {
  fieldOf,
  type JsonRow,
  type Layout,
  type LayoutBody,
  type LayoutRow,
  storedValue,
} from './columns.ts';

/**
 * Maps the body of an add or update to the row that is stored. The store and the previews both use it, so what is
 * printed is what is stored. The family-leave certificate needs the patient's card.
 */
export function rowOf<Kind extends DocumentKind>(
  kind: Kind,
  body: BodyOf<Kind>,
  patient?: PrintedPatient,
): RowOf<Kind> {
  const given = body as Record<string, unknown>;
  const layout = layoutOf(kind);
  const read = (column: string, field: string) =>
    (layout?.acceptsColumnNames && given[column]) || given[field];
  const created_at = storedValue.day(read('created_at', 'createdAt'));
  if (!layout) {
    const types = typesOf(kind);
    return {
      created_at,
      ...(types && { [types.column]: given[types.field] ?? undefined }),
      data: given.data ?? {},
    } as RowOf<Kind>;
  }
  const columns = Object.fromEntries(
    Object.entries(layout.columns).map(([column, type]) => [
      column,
      storedValue[type](read(column, fieldOf(layout, column))),
    ]),
  );
  return {
    created_at,
    ...columns,
    ...layout.packed?.pack(given),
    ...layout.complete?.(columns as never, patient),
  } as RowOf<Kind>;
}

/** Returns undefined for a kind that is stored as JSON. */
export const layoutOf = (kind: DocumentKind): Layout | undefined =>
  (documentKinds[kind] as { layout?: Layout }).layout;

/** The body of a kind's add and update. `createdAt` is local time; an update without it keeps the stored date. */
export type BodyOf<Kind extends DocumentKind> = { createdAt?: string | null } & (Kind extends unknown
  ? (typeof documentKinds)[Kind] extends { layout: infer Of extends Layout }
    ? LayoutBody<Of>
    : { data?: object | null } & ((typeof documentKinds)[Kind] extends {
        types: { field: infer Field extends string };
      }
        ? { [Name in Field]?: string }
        : unknown)
  : never);

/** What a kind's page reads of its row. */
export type RowOf<Kind extends DocumentKind> = Kind extends unknown
  ? (typeof documentKinds)[Kind] extends { layout: infer Of extends Layout }
    ? LayoutRow<Of>
    : JsonRow
  : never;

/** A row as the operations return it. Only the certificates that go to the CNS have the transmission's members. */
export type StoredRow<Kind extends DocumentKind> = RowOf<Kind> & {
  id: number;
  patient_id: number;
  updated_at: string | null;
} & Partial<Transmission>;

export type Transmission = {
  identifiant_externe_document: string | null;
  sent_at: string | null;
  revoked_at: string | null;
  replaced_by_id: number | null;
  /** A transmission that is still open. */
  cns_send_status: 'sending' | 'unknown' | 'accepted' | null;
};

/** A certificate that was sent to the CNS, or is being sent, never changes: a correction is a new one. */
export const canUpdate = (row: Partial<Transmission>): boolean => !row.sent_at && !row.cns_send_status;

/** A certificate that the CNS holds must be revoked there first. */
export const canDelete = (row: Partial<Transmission>): boolean => canUpdate(row) || !!row.revoked_at;
