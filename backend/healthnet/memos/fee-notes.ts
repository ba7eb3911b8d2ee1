import type { ReportInvoice } from '#shared/billing/accounts/report.ts';
import type { ReconciliationCandidate } from '#shared/billing/bank/matching.ts';
import { isTransferName } from '#shared/billing/payments.ts';
import { cnsLines, isAnswered, memoState, patientDue, sumOf } from '#shared/healthnet/memo-state.ts';
import type { HealthNetFile, HealthNetMemo, HealthNetPatient } from '#shared/healthnet/records.ts';
import type { feeNotes } from '../../billing/billing.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { refuses } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { isResult } from '../exchange/file-memos.ts';
import { queryCnsFiles } from '../records/files.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { loadPatientsById } from '../records/people.ts';
import { listSessionsOfDay } from '../sessions/sessions-of-day.ts';
import { payMemo } from './memos.ts';

/** The memos among the practice's invoices: in its reports, and when a bank statement is read. */
export const memosAsFeeNotes: Parameters<typeof feeNotes.add>[0] = {
  sessionsOfDay: listSessionsOfDay,
  reported(db, from, to) {
    const within = (moment: Sql) => sql`substr(${moment}, 1, 10) BETWEEN ${from} AND ${to}`;
    const isReported = sql`(${within(sql`memo_date`)} OR ${within(sql`paid_at`)} OR ${within(answeredAt)})`;
    return withFiles(db, isReported).map(asInvoice);
  },
  debts(db, paidSince) {
    const accounts = accountsOf(db);
    // A memo holds only the name of its payment.
    const isByBank = (name: string | null) =>
      isTransferName(name) || accounts.some(({ short }) => !!short?.trim() && short.trim() === name?.trim());
    return withFiles(db, sql`(paid_at IS NULL OR paid_at >= ${paidSince})`)
      .filter(({ memo, file }) => memo.paidAt || memoState(memo, file).isCollectable)
      .filter(({ memo }) => patientDue(memo) > 0)
      .map((noted) => ({ ...asCandidate(noted), isPaidByBank: isByBank(noted.memo.paymentMethod) }));
  },
  pay(here, id, day, bankAccountId) {
    const account = accountsOf(here.db).find((account) => account.id === bankAccountId);
    const paymentMethod = account?.short?.trim() || 'Virement';
    return !refuses(() => payMemo(here, id, { paymentMethod, paidAt: day }));
  },
};

/** When the CNS answered a memo first. Its file's day moves with each reply, to other memos or with corrections. */
const answeredAt = sql`coalesce(
  (SELECT min(reply.reply_at) FROM cns_file_memos AS named JOIN cns_files AS reply ON reply.id = named.file_id
    JOIN cns_files AS fac ON fac.id = memo.file_id AND fac.reference = reply.reference
    WHERE named.number = memo.number AND reply.kind = 'RETFAC' AND reply.state = 'replied' AND ${isResult(sql`named`)}),
  (SELECT reply_at FROM cns_files WHERE id = memo.file_id))`;

interface Noted {
  memo: HealthNetMemo;
  file: HealthNetFile | undefined;
  answeredAt: string | null;
  patient: HealthNetPatient | undefined;
}

function withFiles(db: Database, condition: Sql): Noted[] {
  const memos = queryCnsMemos(db, condition);
  if (!memos.length) return [];
  const files = new Map(queryCnsFiles(db, sql`file.kind = 'FAC'`).map((file) => [file.id, file]));
  const patients = loadPatientsById(
    db,
    memos.map(({ patientId }) => patientId),
  );
  const answers = db.all<{ id: number; at: string | null }>`
    SELECT id, ${answeredAt} AS at FROM cns_memos AS memo WHERE id IN ${sql.list(memos.map(({ id }) => id))}`;
  const days = new Map(answers.map(({ id, at }) => [id, at]));
  return memos.map((memo) => ({
    memo,
    file: files.get(memo.fileId ?? 0),
    answeredAt: days.get(memo.id) ?? null,
    patient: patients[memo.patientId],
  }));
}

/** The CNS's part is what it has paid, once it has answered: the rest is billed again, or given up. */
function asInvoice({ memo, file, answeredAt, patient }: Noted): ReportInvoice {
  const isForCns = memo.mode === 'TP';
  const hasAnswer = isForCns && isAnswered(memo, file);
  const byCns = isForCns ? sumOf(cnsLines(memo), hasAnswer ? 'paid' : 'net') : 0;
  const byPatient = memo.classed && !memo.paidAt ? 0 : patientDue(memo);
  return {
    id: -memo.id,
    custom_invoice_number: `Mémoire ${memo.number}`,
    created_at: memo.date,
    mail_at: memo.date,
    is_pid: 1,
    total_amount: byPatient + byCns,
    patient_amount: byPatient,
    paid_by_patient_at: memo.paidAt,
    payment_method: memo.paymentMethod,
    bank_account_id: null,
    patient_amount_2: null,
    paid_by_patient_at_2: null,
    payment_method_2: null,
    bank_account_id_2: null,
    cns_amount: byCns,
    paid_by_cns_at: hasAnswer && byCns > 0 ? answeredAt : null,
    cns_bank_account_id: null,
    patient_id: memo.patientId,
    surname: patient?.surname ?? null,
    maiden_name: patient?.maidenName ?? null,
    name: patient?.name ?? null,
    matricule: Number(patient?.matricule) || null,
    insurance: patient?.insurance ?? null,
  };
}

const asCandidate = ({ memo, patient }: Noted): ReconciliationCandidate => ({
  invoiceId: -memo.id,
  part: 'patient',
  isPid: false,
  amountCents: patientDue(memo),
  linked: [],
  paidAt: memo.paidAt,
  createdAt: memo.date,
  number: String(memo.number),
  memoireId: null,
  patientId: memo.patientId,
  surname: patient?.surname ?? '',
  maidenName: patient?.maidenName ?? '',
  firstName: patient?.name ?? '',
  matricule: patient?.matricule ?? '',
});

const accountsOf = (db: Database): { id: number; short?: string | null }[] =>
  JSON.parse(getDoctorRow(db)?.bank_accounts || '[]');
