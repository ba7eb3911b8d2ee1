import { quantityOf } from '#shared/billing/act-line.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import {
  type HistoryKey,
  type InvoiceHistoryRow,
  invoiceHistoryRowKey,
} from '#shared/billing/invoices/invoice-history.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { addDays, localDay, parseMoment, printedDay, printedMoment } from '#shared/dates.ts';
import { type Cents, cents } from '#shared/money.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { between } from '../history/history-filter.ts';
import { historyKinds } from '../history/history-kinds.ts';
import { invoiceNumbers } from '../invoices/invoice-number.ts';
import type { CourseSession } from './fee-notes.ts';
import { isCounted } from './period.ts';

export interface InvoiceSummary {
  key: HistoryKey;
  patientId: number;
  kind: 'invoice' | 'pid_failed' | 'prefacture';
  status: InvoiceListStatus;
  /** The day it was written, and the days of its acts. */
  days: string[];
  /** The day of each act, or an empty text. */
  actDays: string[];
  createdAt: string;
  number: string | null;
  codes: string[];
  totalAmount: Cents;
  /** Belongs to another invoice, such as a reminder's fee, and bills no visit. */
  isLinked: boolean;
}

interface PatientSummary {
  id: number;
  surname: string | null;
  maiden_name: string | null;
  name: string | null;
  matricule: number;
  no_matricule: number | null;
  birth_date: string | null;
}

/**
 * Everybody who was seen or billed on a day, and whether an invoice is still missing. Whoever has only a draft of a visit
 * owes nothing yet: it may be another's unfinished sentence.
 */
export function getDayOverview(db: Database, day: string, sessions: readonly CourseSession[] = []) {
  const consultations = listConsultations(db, day);
  const invoices = listInvoicesOfDayOrPatient(db, { day });
  const drafts = listBegunVisits(db, day);
  const patients = db.all<PatientSummary>`
    SELECT id, surname, maiden_name, name, matricule, no_matricule, birth_date FROM patients
    WHERE deleted_at IS NULL AND id IN ${sql.list(
      [...consultations, ...invoices, ...sessions, ...drafts].map(({ patientId }) => patientId),
    )}`;
  // Without a visit on the days of its acts, it bills what was noted down this day: a house call or a hospital stay.
  const isForOtherVisits = ({ patientId, actDays }: InvoiceSummary) =>
    actDays.length > 0 && actDays.every((actDay) => actDay !== day && hasVisit(db, patientId, actDay));
  const rows = patients.map((patient) => {
    const seen = consultations.filter(({ patientId }) => patientId === patient.id);
    const billed = invoices.filter(({ patientId }) => patientId === patient.id).reverse();
    const begun = drafts.find(({ patientId }) => patientId === patient.id);
    const held = sessions.filter(({ patientId }) => patientId === patient.id);
    // A visit that is a session of a course is billed with the course.
    const standalone = seen.filter(({ id }) => !held.some(({ consultationId }) => consultationId === id));
    const isOpen = ({ memoId, privateInvoiceId }: CourseSession) => !memoId && !privateInvoiceId;
    const ofVisits = billed.filter(({ isLinked }) => !isLinked);
    const written = ofVisits.filter(({ kind }) => kind === 'invoice');
    return {
      patient,
      time: seen[0]?.time ?? begun?.time ?? (billed[0] ? printedMoment(billed[0].createdAt).slice(11) : ''),
      consultations: seen,
      /** A visit that was begun that day, or before today, is still not saved. */
      hasDraft: !!begun,
      invoices: billed,
      courseSessions: held.length
        ? held.map(({ patientId, privateInvoiceId, ...session }) => ({
            ...session,
            invoiced: !!privateInvoiceId,
          }))
        : undefined,
      toInvoice:
        held.some(isOpen) ||
        (standalone.length
          ? written.every(isForOtherVisits)
          : // A refused direct payment or a pre-invoice waits for its invoice too.
            ofVisits.length > 0 && !written.length),
    };
  });
  const begunAt = ({ patient, time }: { patient: PatientSummary; time: string }) =>
    time.includes('/') ? drafts.find(({ patientId }) => patientId === patient.id)!.begunAt : `${day} ${time}`;
  rows.sort(
    (a, b) =>
      begunAt(a).localeCompare(begunAt(b)) ||
      (a.patient.surname ?? '').localeCompare(b.patient.surname ?? ''),
  );
  return { day, rows };
}

const hasVisit = (db: Database, patientId: number, day: string): boolean =>
  !!db.value`
    SELECT 1 FROM consultation_data
    WHERE patient_id = ${patientId} AND substr(created_at, 1, 10) = ${day} AND deleted_at IS NULL`;

/** A consultation's time is local. */
function listConsultations(db: Database, day: string) {
  const types = db.all<{ id: number; name: string }>`
    SELECT id, name FROM consultation_data_types ORDER BY position, id`;
  return db.all<{ id: number; patientId: number; time: string; data: string }>`
    SELECT id, patient_id AS patientId, substr(created_at, 12, 5) AS time, data FROM consultation_data
    WHERE created_at >= ${day} AND created_at < ${addDays(day, 1)} AND deleted_at IS NULL
    ORDER BY created_at, id`.map(({ data, ...consultation }) => {
    const texts = parseConsultationData(data);
    const blocks = types.flatMap(({ id, name }) => (texts[id] ? { label: name, text: texts[id] } : []));
    return { ...consultation, blocks };
  });
}

/**
 * Today's list also has the visits of earlier days that were never saved, with their date in place of the hour: nothing
 * else would lead back to them. Nobody knows the day of drafts from before their time was stored.
 */
const listBegunVisits = (db: Database, day: string) =>
  db.all<{ patientId: number; begunAt: string }>`
    SELECT patient_id AS patientId, min(begun_at) AS begunAt FROM auto_savings
    WHERE consultation_data_type_id IS NOT NULL AND trim(text) <> ''
      AND begun_at >= ${day === localDay() ? '' : day} AND begun_at < ${addDays(day, 1)}
    GROUP BY patient_id`.map(({ patientId, begunAt }) => ({
    patientId,
    begunAt,
    time: begunAt < day ? printedDay(begunAt.slice(0, 10)).slice(0, 5) : begunAt.slice(11, 16),
  }));

const summarised = [
  ['invoice', historyKinds.invoice, sql`item.deleted_at IS NULL`, sql`item.parent_id IS NOT NULL`],
  ['pid_failed', historyKinds.failed, sql`item.deleted_at IS NULL`, sql`0`],
  ['prefacture', historyKinds.preview, sql`1`, sql`0`],
] as const;

/** The latest first. An invoice belongs to a day if it was written then, or later for an act of that day. */
export function listInvoicesOfDayOrPatient(
  db: Database,
  selector: { day: string } | { patientId: number },
): InvoiceSummary[] {
  const created = sql`item.created_at`;
  const which: Sql =
    'day' in selector
      ? sql`${between(created, selector.day, undefined)} AND (${between(created, undefined, selector.day)}
          OR instr(item.data, ${`"dateOfService":"${selector.day}`}))`
      : sql`item.patient_id = ${selector.patientId}`;
  const numberOf = invoiceNumbers(db);
  return summarised
    .flatMap(([kind, { selectWithData, from, isListed }, isLive, isLinked]) =>
      db.all<InvoiceHistoryRow & { invoice_id: number; isLinked: number }>`
        SELECT ${selectWithData}, ${isLinked} AS isLinked FROM ${from} LEFT JOIN patients ON patients.id = item.patient_id
        WHERE ${which} AND ${isListed} AND ${isLive}`.map((row) => {
        const lines = readInvoiceData(row.invoice_data)?.lines ?? [];
        const written = parseMoment(row.invoice_created_at);
        const actDays = lines.map((line) => line.dateOfService.slice(0, 10));
        const days = [written ? localDay(written) : '', ...actDays];
        return {
          key: invoiceHistoryRowKey(row),
          patientId: row.patient_id,
          kind,
          status: row.invoice_status,
          days: [...new Set(days.filter(Boolean))],
          actDays,
          createdAt: row.invoice_created_at,
          number: kind === 'invoice' ? numberOf(row) : null,
          codes: lines.flatMap(({ code, desc }) => code || desc || []),
          totalAmount: row.invoice_total_amount,
          isLinked: !!row.isLinked,
        };
      }),
    )
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt));
}

interface CodeCount {
  code: string;
  desc: string;
  invoiceCount: number;
  quantity: number;
  totalAmount: Cents;
}

/** How often each code was billed in a period, the most frequent first. */
export function countBilledCodes(
  db: Database,
  { startDate, endDate, kind }: { startDate?: string; endDate?: string; kind?: string },
) {
  const isOfKind = kind === 'pid' ? sql`is_pid = 1` : kind === 'classic' ? sql`is_pid = 0` : sql`1`;
  const invoices = db.all<{ data: string }>`
    SELECT data FROM invoices AS item
    WHERE ${between(sql`created_at`, startDate, endDate)} AND ${isOfKind} AND ${isCounted}`;
  const counts = new Map<string, CodeCount>();
  let invoicesWithCodes = 0;
  for (const { data } of invoices) {
    const lines = readInvoiceData(data)?.lines ?? [];
    if (lines.length) invoicesWithCodes++;
    const ofInvoice = new Set<CodeCount>();
    for (const line of lines.filter(({ code }) => code)) {
      const key = line.code.toUpperCase();
      const count = counts.get(key) ?? {
        code: line.code,
        desc: '',
        invoiceCount: 0,
        quantity: 0,
        totalAmount: 0,
      };
      counts.set(key, count);
      ofInvoice.add(count);
      count.desc ||= line.desc;
      count.quantity += quantityOf(line);
      count.totalAmount += cents(line.tarif);
    }
    for (const count of ofInvoice) count.invoiceCount++;
  }
  const byCode = [...counts.values()].sort((a, b) => b.quantity - a.quantity || a.code.localeCompare(b.code));
  const totalCodes = byCode.reduce((sum, { quantity }) => sum + quantity, 0);
  return { totalInvoices: invoices.length, invoicesWithCodes, totalCodes, byCode };
}
