/*
 * Defines the calls that create, read, change, delete and restore estimates. Creating, changing
 * the acts and linking an invoice are left to estimates.ts. The other changes are built by two
 * helpers: `setter` writes to one estimate, and `changeOfMany` puts the same change on a list of
 * them. Both announce 'invoices', the name that the reading calls give under `reads`. Deletion has
 * two marks on a row that stays stored: `deleted_at`, which can be cleared again, and
 * `fully_deleted_at`, after which a `setter` call refuses the estimate.
 */
import { z } from 'zod';
import { estimateDocuments } from '#shared/billing/estimates.ts';
import type { Permission } from '#shared/permissions.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { editInput, mergeEdit } from '../../core/calls/edit.ts';
import { flag, listOf, moment, rowId, shortText } from '../../core/calls/fields.ts';
import { type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { operation, type Route } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { actLines } from '../invoices/invoice-fields.ts';
import { getEstimationForDocument } from '../print/invoice-document.ts';
import { printedEstimate } from '../print/on-demand.ts';
import {
  createEstimation,
  latestInvoiceOf,
  listOpenEstimates,
  markEstimationConverted,
  unbilledDataOf,
  updateEstimationCodes,
} from './estimates.ts';

/**
 * Anything but 'ortho' becomes 'dentaire', also null, a missing value or an unknown word, so the
 * column gets one of these two.
 */
const kind = shortText.nullish().transform((given) => (given === 'ortho' ? given : 'dentaire'));
/**
 * An estimate needs at least one act. An empty list fails as input, before anything is written.
 */
const someActs = actLines.refine((lines) => lines.length > 0);
/**
 * Null and an empty choice stay apart: null is stored as null, an empty list as an empty text. The
 * result follows the order of `estimateDocuments`, whatever order was sent, and unknown keys drop
 * out. A list must hold the exact key, while in a single text the key may stand anywhere, so a
 * comma-separated text works too.
 */
const documents = z
  .union([shortText, z.array(shortText)])
  .nullable()
  .transform((given) =>
    given === null ? null : estimateDocuments.filter((key) => given.includes(key)).join(','),
  );
/**
 * Shared by both deleting calls, so that they leave the same mark.
 */
const deletion = sql`deleted_at = datetime('now')`;

export const estimateOperations = {
  'add-estimation': operation('POST estimations', {
    needs: 'user',
    once: true,
    status: 201,
    input: { patientId: rowId, codesCNS: someActs, kind },
    run: (estimate, call) => call.once(() => ({ success: true, result: createEstimation(call, estimate) })),
  }),
  'get-estimation': operation('GET estimations/:id', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors'],
    input: { id: rowId },
    // The `&&` has to come first: `unbilledDataOf` takes the estimate's row for granted and would
    // throw on an id without one.
    run({ id }, { db }) {
      const estimate = getEstimationForDocument(db, id);
      return (
        estimate && {
          ...estimate,
          latest_invoice_id: latestInvoiceOf(db, id),
          unbilled_data: unbilledDataOf(db, id),
        }
      );
    },
  }),
  'get-printed-estimation': operation('GET estimations/:id/printed', {
    needs: 'user',
    reads: ['invoices', 'patients', 'doctors', 'codes', 'settings'],
    input: { id: rowId, isOnCnsForm: flag.default(false) },
    run: ({ id, isOnCnsForm }, { db }) => printedEstimate(db, id, isOnCnsForm),
  }),
  'get-not-converted-estimations': operation('GET estimations/not-converted', {
    needs: 'user',
    reads: 'invoices',
    input: { patientId: rowId },
    // The data and the total cover the acts that still wait, not the whole estimate. With 100 of
    // 300 billed already, the total here is 200.
    run: ({ patientId }, { db }) =>
      listOpenEstimates(db, patientId).map(({ id, created_at, data, total_amount }) => ({
        estimation_id: id,
        invoice_created_at: created_at,
        invoice_data: data,
        invoice_total_amount: total_amount,
      })),
  }),
  'update-estimation-codes': operation('PUT estimations/:id/codes', {
    needs: 'user',
    /** `before` is the data that the editor started from. */
    input: { id: rowId, codes: someActs, before: z.string().optional() },
    // A deleted or unknown estimate isn't refused here but answered with `changes: 0`. If `before`
    // no longer matches what is stored, the call is refused, unless the stored acts already equal
    // the new ones.
    run: ({ id, codes, before }, call) => updateEstimationCodes(call, id, codes, before),
  }),
  /** For programs that write their invoice themselves. The screens name the estimate in the invoice's own write. */
  'mark-estimation-converted': operation('PUT estimations/mark-converted', {
    needs: 'user',
    input: { estimationId: rowId, invoiceId: rowId },
    // The invoice joins a set of ids, so the same call made twice leaves one entry.
    run: ({ estimationId, invoiceId }, call) => {
      markEstimationConverted(call, estimationId, invoiceId);
      return { success: true };
    },
  }),

  'update-estimation-remarks': setter(
    'remarks',
    { remarks: z.string().max(10_000).nullable(), ...editInput },
    ({ remarks, base }, stored) => {
      // The stored remarks go in first and the merged edit over them. If the merge returns no
      // remarks, the column is written back unchanged.
      const before = { remarks: stored.remarks };
      return sql.set({ ...before, ...mergeEdit(before, { remarks, base }) });
    },
  ),
  'update-estimation-not-for-cns': setter(
    'not-for-cns',
    { notForCns: flag },
    ({ notForCns }) => sql`not_for_cns = ${notForCns}`,
  ),
  'update-estimation-kind': setter('kind', { kind }, ({ kind }) => sql`kind = ${kind}`),
  'update-estimation-prothese-provisoire': setter(
    'prothese-provisoire',
    { protheseProvisoire: flag },
    ({ protheseProvisoire }) => sql`prothese_provisoire = ${protheseProvisoire}`,
  ),
  'update-estimation-accident': setter(
    'accident',
    { accidentNumber: shortText.nullish(), accidentDate: shortText.nullish() },
    // A field that is left out stays: two people may have one each.
    ({ accidentNumber, accidentDate }, stored) =>
      sql.set({
        accident_number: accidentNumber === undefined ? stored.accident_number : accidentNumber || null,
        accident_date: accidentDate === undefined ? stored.accident_date : accidentDate || null,
      }),
  ),
  'update-estimation-documents': setter(
    'documents',
    { documents },
    ({ documents }) => sql`documents = ${documents}`,
  ),
  'change-estimation-created-at': setter(
    'change-created-at',
    { newTime: moment },
    ({ newTime }) => sql`created_at = ${newTime}`,
  ),

  'mark-estimations-as-mail-sent': changeOfMany(
    'PUT estimations/mark-mail-sent',
    'markEstimationsAsMailSent',
    sql`mail_at = coalesce(mail_at, datetime('now'))`,
  ),
  'delete-estimations': changeOfMany(
    'DELETE estimations/ids',
    'deleteEstimations',
    deletion,
    'invoice.delete',
  ),
  'delete-estimations-without-answer': {
    ...changeOfMany('DELETE estimations', 'deleteEstimations', deletion, 'invoice.delete'),
    status: 204 as const,
  },
  'mark-estimations-as-fully-deleted': changeOfMany(
    'PUT estimations/fully-delete',
    'markEstimationsAsFullyDeleted',
    sql`fully_deleted_at = datetime('now')`,
    'invoice.delete',
  ),
  'remove-deleted-at-from-estimations': changeOfMany(
    'PUT estimations/remove-deleted-at',
    'removeDeletedAtFromEstimations',
    sql`deleted_at = NULL`,
  ),
};

/**
 * The columns that `setter` reads before it writes. A callback that needs another stored value
 * needs it both here and in the SELECT below.
 */
type StoredFields = Record<'remarks' | 'accident_number' | 'accident_date', string | null>;

/**
 * Builds a PUT call that changes fields of one estimate. The callback turns the checked input, and
 * the stored values if it needs them, into the SET list. Finding the row, refusing, writing and
 * announcing are the same for every such call.
 */
function setter<Shape extends z.ZodRawShape>(
  path: string,
  input: Shape,
  set: (values: z.output<z.ZodObject<Shape>>, stored: StoredFields) => Sql,
) {
  // `id` comes after the spread, so a field of that name in `input` can't replace the row id.
  return operation(`PUT estimations/:id/${path}`, {
    needs: 'user',
    input: { ...input, id: rowId } as Shape & { id: typeof rowId },
    run: (values, { db, doctor }) => {
      const { id } = values as { id: number };
      // A row that is just marked as deleted is still found and can be changed. A fully deleted
      // one isn't.
      const stored = db.get<StoredFields>`
        SELECT remarks, accident_number, accident_date FROM dent_estimations
        WHERE id = ${id} AND fully_deleted_at IS NULL`;
      if (!stored) refuse('estimate_not_found');
      // The callback's SQL ends up before the WHERE, so it must hold assignments and nothing else.
      db.run`UPDATE dent_estimations SET ${set(values as never, stored)} WHERE id = ${id}`;
      announce('invoices', doctor);
      return { success: true };
    },
  });
}

/**
 * Builds a call that puts one fixed change on all the listed estimates. The WHERE looks at the ids
 * alone: unknown ones are passed over without a refusal, and rows already marked as deleted are
 * changed as well. Without a permission of its own, the call needs 'user'.
 */
function changeOfMany(route: Route, action: string, set: Sql, needs?: Permission) {
  return operation(route, {
    needs: needs ?? 'user',
    input: { ids: listOf(rowId) },
    run: ({ ids }, call) => {
      const { changes } = call.db.run`UPDATE dent_estimations SET ${set} WHERE id IN ${sql.list(ids)}`;
      // If no row matched, nobody has to be told. The log below is written all the same, with the
      // ids asked for and the number of rows changed.
      if (changes) announce('invoices', call.doctor);
      logActivity(call, 'invoices', action, { estimationIds: ids, rowsAffected: changes });
      return { success: true, changes };
    },
  });
}
