/*
 * Binds operation names to the functions that read or change sessions, and states which input each
 * accepts. The handlers only pass the parsed input on; the refusals and transactions are in the
 * functions they call. The last three work around an invoice written elsewhere: read the newest
 * invoice id, write the invoice, then link the sessions with that id as afterInvoiceId.
 */
import { day, listOf, number, rowId, shortText, whole } from '../../core/calls/fields.ts';
import { healthNetOperation } from '../healthnet-operation.ts';
import { lastInvoiceId, linkSessions, unlinkSessions } from './invoiced-sessions.ts';
import { addIndemnitySession, addSession, deleteSession, updateSession } from './sessions.ts';

/** What was held of a course. Each answers the course. */
export const sessionOperations = {
  'add-healthnet-session': healthNetOperation('session-add', {
    once: true,
    input: { ordonnanceId: rowId, date: day },
    // An add names no session id, so its input can't tell a repeat from a second request. Changing
    // and deleting name their row and go without once.
    run: ({ ordonnanceId, date }, call) => call.once(() => addSession(call, ordonnanceId, date)),
  }),
  'update-healthnet-session': healthNetOperation('session-update', {
    input: {
      id: rowId,
      date: shortText.optional(),
      lieu: shortText.optional(),
      amount: number.optional().catch(undefined),
    },
    run: ({ id, ...typed }, call) => updateSession(call, id, typed),
  }),
  'delete-healthnet-session': healthNetOperation('session-delete', {
    input: { id: rowId },
    run: ({ id }, call) => deleteSession(call, id),
  }),
  'add-healthnet-indemnity': healthNetOperation('session-indemnity', {
    once: true,
    input: {
      ordonnanceId: rowId,
      code: shortText,
      date: shortText.optional(),
      amount: number.optional().catch(undefined),
    },
    run: (indemnity, call) => call.once(() => addIndemnitySession(call, indemnity)),
  }),

  // For programs that write the classic invoice of a session themselves.
  'get-healthnet-last-invoice': healthNetOperation('last-invoice-id', {
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => lastInvoiceId(db, patientId),
  }),
  'link-healthnet-sessions': healthNetOperation('sessions-invoiced', {
    input: { patientId: rowId, sessionIds: listOf(rowId, 200), afterInvoiceId: whole.default(0) },
    // If the id read before was 41, only an invoice numbered 42 or higher is linked, and otherwise
    // the answer is empty. The default of 0 accepts the patient's newest live invoice, however
    // old.
    run: (link, call) => linkSessions(call, link),
  }),
  'unlink-healthnet-sessions': healthNetOperation('sessions-uninvoiced', {
    input: { invoiceId: rowId },
    run: ({ invoiceId }, call) => unlinkSessions(call, invoiceId),
  }),
};
