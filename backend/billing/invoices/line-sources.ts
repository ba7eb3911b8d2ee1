import { z } from 'zod';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { type LineSource, nameOf, sourcesOf } from '#shared/billing/line-sources.ts';
import { extensionPoint } from '#shared/extension-point.ts';
import { filled, listOf, rowId, shortText } from '../../core/calls/fields.ts';
import { type Database, sql } from '../../core/database.ts';
import { extensionsOf } from '../../core/feature.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';

/** The kinds of things from which an invoice's lines can be made. */
export const lineSourceKinds = extensionPoint<{
  kind: string;
  /** False once the thing is billed for good, deleted, or another patient's. */
  isOpen(db: Database, source: GivenSource, patientId: number): boolean;
  /** For what may be billed several times: the newest invoice made from it, or 0. */
  latestInvoice?(db: Database, source: GivenSource): number;
  settle(here: Here, source: GivenSource, invoiceId: number): void;
  /** Frees what the corrected lines no longer bill. Returns the ids of that, and of what they bill now. */
  correct?(here: Here, correction: Correction): { freed: number[]; billed: number[] };
}>();

/** The act lines of an invoice before and after somebody corrected them. */
export interface Correction {
  invoiceId: number;
  patientId: number;
  before: readonly CnsCodeLine[];
  after: readonly CnsCodeLine[];
}

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;
/** Other programs, and payments stored by earlier versions, know only the id. */
export type GivenSource = Omit<LineSource, 'created_at'> & { created_at?: string | null };

export const sourceFields = {
  sources: listOf(
    z.object({
      kind: shortText,
      id: rowId,
      created_at: filled.nullish(),
      latestInvoiceId: z.int().min(0).optional(),
    }),
  ).default([]),
  invoicePreviewId: rowId.nullish(),
  estimationId: rowId.nullish(),
};
export type NamedSources = Partial<z.output<z.ZodObject<typeof sourceFields>>>;

/** Returns the sources that a request names in either way. */
export function givenSources(db: Database, named: NamedSources): GivenSource[] {
  const { sources = [], invoicePreviewId, estimationId } = named;
  const given: GivenSource[] = [...sources];
  if (invoicePreviewId) {
    const data = db.value<string>`SELECT data FROM invoices_preview WHERE id = ${invoicePreviewId}`;
    given.push({ kind: 'preview', id: invoicePreviewId }, ...sourcesOf(readInvoiceData(data)?.lines ?? []));
  }
  if (estimationId) given.push({ kind: 'estimate', id: estimationId });
  return given;
}

/**
 * Refuses to bill what is gone, because another workstation has billed or deleted it, and what may be billed again but
 * was billed since its lines were opened. What the given invoice was made from may be gone: the invoice is being
 * corrected.
 */
export function refuseGoneSources(
  db: Database,
  patientId: number,
  sources: readonly GivenSource[],
  correctedId?: number,
): void {
  for (const source of sources) {
    const kind = kindOf(source);
    if (kind?.isOpen(db, source, patientId)) {
      const { latestInvoiceId: known = Infinity } = source;
      const invoiceId = kind.latestInvoice?.(db, source) ?? 0;
      if (invoiceId > known && !correctedId) refuse('source_gone', { source: nameOf(source), invoiceId });
      continue;
    }
    const invoiceIds = db.all<{ id: number }>`
        SELECT id FROM invoice_sources JOIN invoices ON invoices.id = invoice_id
        WHERE kind = ${source.kind} AND source_id = ${source.id} AND patient_id = ${patientId}
          AND ${source.created_at ? sql`invoice_sources.created_at IS ${source.created_at}` : sql`1`}
          AND deleted_at IS NULL AND fully_deleted_at IS NULL
        ORDER BY id DESC`.map(({ id }) => id);
    if (!correctedId || !invoiceIds.includes(correctedId)) {
      refuse('source_gone', { source: nameOf(source), invoiceId: invoiceIds[0] });
    }
  }
}

/** Settles all that an invoice was made from, in its own transaction. What is gone by now stays out of it. */
export function settleSources(
  here: Here,
  patientId: number,
  sources: readonly GivenSource[],
  invoiceId: number,
): void {
  for (const source of sources) {
    const kind = kindOf(source);
    if (!kind?.isOpen(here.db, source, patientId)) continue;
    kind.settle(here, source, invoiceId);
    here.db.run`
      INSERT OR IGNORE INTO invoice_sources (invoice_id, kind, source_id, created_at)
      VALUES (${invoiceId}, ${source.kind}, ${source.id}, ${source.created_at})`;
  }
}

/** Settles what a corrected invoice was made from, in its own transaction. */
export function correctSources(here: Here, correction: Correction): void {
  const { invoiceId, patientId } = correction;
  for (const { kind, correct } of extensionsOf(lineSourceKinds)) {
    const { freed, billed } = correct?.(here, correction) ?? { freed: [], billed: [] };
    here.db.run`
      DELETE FROM invoice_sources WHERE invoice_id = ${invoiceId} AND kind = ${kind} AND source_id IN ${sql.list(freed)}`;
    settleSources(
      here,
      patientId,
      billed.map((id) => ({ kind, id })),
      invoiceId,
    );
  }
}

const kindOf = ({ kind }: GivenSource) => extensionsOf(lineSourceKinds).find((known) => known.kind === kind);
