import type { Extension } from '#shared/extension-point.ts';
import { sql } from '../core/database.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';

const hasLeft = sql`(sent_at IS NOT NULL OR reply_at IS NOT NULL OR final_at IS NOT NULL)`;
/** A memo that is still to be sent stays with its sessions: two places would bill it. */
const isSettled = sql`(mode <> 'TP' OR file_id IN (SELECT id FROM cns_files WHERE ${hasLeft})
  OR classed = 1 OR rebilled = 1 OR billed_patient = 1)`;

export const exchangedCourses: Extension[] = [
  exchangeTables.add({
    table: 'cns_ordonnances',
    category: 'other',
    refs: { scan_file_id: 'files' },
    // The sessions that a colleague has billed stay with him, so his course would count as not begun.
    turn: { column: 'status', startedThere: { queued: 'tosend' }, ofOthers: 'done' },
  }),
  exchangeTables.add({
    table: 'cns_sessions',
    category: 'invoices',
    where: sql`private_invoice_id IS NOT NULL OR id IN (
      SELECT session_id FROM cns_memo_lines WHERE memo_id IN (
        SELECT id FROM cns_memos WHERE deleted_at IS NULL AND ${isSettled}))`,
    refs: {
      ordonnance_id: 'cns_ordonnances',
      consultation_data_id: 'consultation_data',
      private_invoice_id: 'invoices',
    },
  }),
  exchangeTables.add({
    table: 'cns_memos',
    category: 'invoices',
    where: isSettled,
    refs: {
      ordonnance_id: 'cns_ordonnances',
      file_id: 'cns_files',
      rejected_file_id: 'cns_files',
      rebill_of: 'cns_memos',
    },
    steps: [
      ...['paid_at', 'payment_method', 'rappel1_at', 'rappel2_at', 'tribunal_at'],
      ...['rebilled', 'billed_patient'],
    ],
  }),
  exchangeTables.add({
    table: 'cns_memo_lines',
    category: 'invoices',
    refs: { memo_id: 'cns_memos', session_id: 'cns_sessions' },
    ownedBy: 'memo_id',
  }),
  exchangeTables.add({
    table: 'cns_files',
    category: 'invoices',
    where: hasLeft,
    refs: { ordonnance_id: 'cns_ordonnances' },
    // The copy elsewhere is indexed again.
    skipColumns: ['indexed_at'],
  }),
  ...leaveOut('secrets', 'healthnet_connections'),
  ...leaveOut('copies', 'cns_file_memos'),
  ...leaveOut('practice', 'ics_visit_marks'),
];
