/*
 * Reads one planned person's records again from the staged export and reduces them to dated texts
 * and invoice summaries. The plan gives the person and the doctor, and the doctor's choices decide
 * what the source hands out and whether invoices come along.
 */
import type { Cents } from '#shared/money.ts';
import { sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { ImportInvoice, ImportRecord } from '../source.ts';
import { stagedExport } from '../staging/staging.ts';
import { readPersonPlans, readPlanRequest } from './plan-store.ts';
import { choicesOf } from './request.ts';

/**
 * Applied after sorting, so the oldest entries are the ones cut off.
 */
const MOST = 500;

interface ShownRecord {
  at: string;
  text: string;
  invoice?: {
    number: string | null;
    total: Cents;
    kind: 'direct' | 'accident' | 'classic';
    paidAt: string | null;
    reminders: number;
  };
}

/** What the export has of a person, newest first, for somebody who must tell whose records they are. */
export function readPersonRecords(id: number): ShownRecord[] {
  const staged = stagedExport();
  const [plan] = readPersonPlans(staged.db, sql`id = ${id}`, 1);
  const { request } = readPlanRequest(staged.db) ?? refuse('import_not_reviewed');
  if (!plan) refuse('not_found');
  const choices = choicesOf(request, plan.doctor);
  const invoices = choices.withInvoices ? staged.source.invoices?.(staged, plan.person, choices) : null;
  return [...staged.source.records(staged, plan.person, choices), ...(invoices ?? [])]
    .flatMap((record) => (record.kind === 'left-out' ? [] : shown(record)))
    .sort((one, other) => other.at.localeCompare(one.at))
    .slice(0, MOST);
}

function shown(record: ImportRecord | ImportInvoice): ShownRecord {
  if (record.kind !== 'invoice') return { at: record.at, text: textOf(record) };
  const { number, payer, invoice } = record;
  const { totalAmount: total, paidByPatientAt, paidByCnsAt, rappel1At, rappel2At } = invoice;
  const kind = invoice.isPid ? 'direct' : payer === 'AAA' ? 'accident' : 'classic';
  // A share of zero needs no payment date: with 0 for the patient and 40 for the CNS, the CNS date
  // alone closes the invoice.
  const isOpen = (invoice.patientAmount > 0 && !paidByPatientAt) || (invoice.cnsAmount > 0 && !paidByCnsAt);
  // A settled invoice shows the later of its dates, or null if both shares are zero and no date
  // was noted.
  const paidAt = isOpen ? null : ([paidByPatientAt, paidByCnsAt].filter(Boolean).sort().at(-1) ?? null);
  const reminders = [rappel1At, rappel2At].filter(Boolean).length;
  return { at: record.at, text: '', invoice: { number, total, kind, paidAt, reminders } };
}

/**
 * Empty text is a valid result, for a chronic list without versions as for a lab result without
 * title. Of a chronic list the last version counts.
 */
function textOf(record: ImportRecord): string {
  switch (record.kind) {
    case 'visit':
      return record.texts.map(({ text }) => text).join('\n');
    case 'medicines':
      return record.lines.map(({ name, instructions }) => `${name} — ${instructions}`).join('\n');
    case 'chronic-list':
      return (record.versions.at(-1)?.lines ?? []).map(({ name }) => name).join('\n');
    case 'file':
      return record.title ?? record.file.name;
    case 'lab-result':
      return record.title ?? '';
    default:
      return record.text;
  }
}
