import { readFile, stat } from 'node:fs/promises';
import { invoiceNumber } from '#shared/billing/invoices/invoice-number.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { documentTitle } from '#shared/documents/pages/render.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import { fileNameFor, mediaTypeOf, normalizeExtension } from '#shared/files/file-types.ts';
import { groupLabRequests } from '#shared/letters/lab-requests.ts';
import { mailLimits, type PatientDocumentGroup, type RecordMark } from '#shared/mail/mail.ts';
import { decidePermission } from '#shared/permissions.ts';
import { groupMedications, headOf, standaloneTexts } from '#shared/prescriptions/prescription.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import {
  billingSettings,
  listBillingHistory,
  printedEstimate,
  printedInvoice,
} from '../../billing/billing.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { desktop } from '../../core/desktop.ts';
import type { Call } from '../../core/operation.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { pageContext, patientDocumentRegistry } from '../../documents/documents.ts';
import { listPatientFiles, readDocument } from '../../files/files.ts';
import { documentSignature } from '../../printing/printing.ts';
import { getPatientAggregateHistory } from '../../record/record.ts';
import type { MailFile } from '../mailboxes/mailbox.ts';

type Entry = PatientDocumentGroup['documents'][number] & { build(data: DoctorData): Promise<MailFile> };

interface Kind {
  labelKey: string;
  list(db: Database, patientId: number): Entry[];
}

/** Lists what can be attached from a patient's record, by kind. A kind that can't be read leaves the others. */
export function listPatientDocuments(db: Database, patientId: number): PatientDocumentGroup[] {
  return [...kinds].flatMap(([kind, { labelKey, list }]) => {
    try {
      const documents = list(db, patientId).map(({ build, ...document }) => document);
      return documents.length ? { kind, labelKey, count: documents.length, documents } : [];
    } catch (error) {
      console.error('Failed to list dossier documents for', kind, (error as Error).message);
      return [];
    }
  });
}

/** Any user may send invoices and estimates. The mail right alone must not be a way to medical documents. */
export const mayAttach = ({ user }: Call, kind: string): boolean =>
  kind === 'invoices' || kind === 'devis' || decidePermission('patients.profile', user);

export function requireRecordRight(call: Call, marks: RecordMark[]): void {
  if (!marks.every(({ kind }) => mayAttach(call, kind)))
    refuse('permission_denied', { requiredPermission: 'patients.profile' });
}

export const isPatientDocument = (db: Database, mark: RecordMark): boolean => Boolean(entryOf(db, mark));

export function documentNames(db: Database, mark: RecordMark): { title: string; fileName: string } | null {
  const entry = entryOf(db, mark);
  return entry ? { title: entry.title, fileName: fileNameFor(entry.title, entry.extension) } : null;
}

export async function buildPatientDocumentFile(data: DoctorData, mark: RecordMark): Promise<MailFile> {
  return (entryOf(data.db, mark) ?? refuse('document_not_found')).build(data);
}

const entryOf = (db: Database, { patientId, kind, documentId }: RecordMark) =>
  kinds
    .get(kind)
    ?.list(db, patientId)
    .find(({ id }) => id === documentId);

/** A page that fails to render refuses the call, so that no blank or half page is ever mailed. */
export async function pdfFile(
  render: () => { html: string; fileName: string } | Promise<{ html: string; fileName: string }>,
): Promise<MailFile> {
  try {
    const { html, fileName } = await render();
    const content = Buffer.from(await desktop().hidden.pdf(html));
    return { filename: fileNameFor(fileName, 'pdf'), contentType: 'application/pdf', content };
  } catch (error) {
    console.error('[mail] a document could not be rendered:', error);
    throw new Refusal('document_failed');
  }
}

const printed = (
  row: { id: number; created_at: string | null },
  title: string,
  render: () => Promise<string>,
): Entry => ({
  id: row.id,
  date: row.created_at,
  title,
  extension: 'pdf',
  build: () => pdfFile(async () => ({ html: await render(), fileName: title })),
});

const files: Kind = {
  labelKey: 'historyColumn.files',
  list: (db, patientId) =>
    listPatientFiles(db, patientId).map(({ id, created_at, type, ...file }) => {
      const title = [file.title, file.name, file.source].find((text) => text?.trim()) ?? `#${id}`;
      const build = async (data: DoctorData) => {
        const { path } = await readDocument(data, id).catch(() => refuse('document_unavailable'));
        if ((await stat(path)).size > mailLimits.attachments) refuse('attachment_too_large');
        return {
          filename: fileNameFor(title, type),
          contentType: mediaTypeOf(type),
          content: await readFile(path),
        };
      };
      return { id, date: created_at, title, extension: normalizeExtension(type), build };
    }),
};

const invoices: Kind = {
  labelKey: 'historyColumn.invoices',
  list(db, patientId) {
    const { invoiceNumberFormat } = billingSettings(db);
    const healthId = getDoctorRow(db)?.health_id;
    return listBillingHistory(db, { patientId }).flatMap((row) => {
      const id = row.invoice_id;
      if (
        !id ||
        row.pid_history_id ||
        row.estimation_id ||
        row.invoice_preview_id ||
        row.invoice_status === 'deleted'
      )
        return [];
      const number = invoiceNumber({ ...row, invoice_id: id }, invoiceNumberFormat, healthId);
      return {
        id,
        date: row.invoice_created_at,
        title: `Facture N° ${number}${row.invoice_type ? ` — ${row.invoice_type}` : ''}`,
        extension: 'pdf',
        build: () => pdfFile(() => printedInvoice(db, id, { isSigned: true })),
      };
    });
  },
};

const estimates: Kind = {
  labelKey: 'historyColumn.devis',
  list: (db, patientId) =>
    listBillingHistory(db, { patientId }).flatMap(
      ({ estimation_id: id, invoice_status, invoice_created_at }) => {
        if (!id || invoice_status === 'deleted') return [];
        const build = () =>
          pdfFile(async () => {
            // The request for authorisation is meant for the CNS, so it goes only if there is nothing else.
            const { fileName, html, documents } = await printedEstimate(db, id, false);
            return { fileName, html: documents.find(({ key }) => key === 'devis')?.html ?? html };
          });
        return { id, date: invoice_created_at, title: `Devis N° ${id}`, extension: 'pdf', build };
      },
    ),
};

type History = ReturnType<typeof getPatientAggregateHistory>;

/** Prescriptions, lab requests and letters are lines of the history, grouped by what was printed together. */
function grouped<Row extends { id: number; created_at: string | null }>(
  kind: 'medications' | 'prescriptions' | 'analyses' | 'letters',
  rowsOf: (history: History) => Row[],
  render: (row: Row, context: PageContext) => Promise<PrintedDocument>,
): [string, Kind] {
  const { labelKey, title } = recordKinds[kind];
  const list: Kind['list'] = (db, patientId) =>
    rowsOf(getPatientAggregateHistory(db, [patientId])).map((row) =>
      printed(row, title, async () =>
        printable(await render(row, { ...pageContext(db, patientId), signature: documentSignature(db) })),
      ),
    );
  return [kind, { labelKey, list }];
}

const pages = () => import('#shared/prescriptions/pages.ts');
const medicationsOf = (history: History) => groupMedications(history.medicationsList, history.texts);
const textsOf = (isLetter: boolean) => (history: History) =>
  standaloneTexts(history.texts, medicationsOf(history)).filter(
    (text) => Boolean(text.is_letter) === isLetter,
  );

const kinds = new Map<string, Kind>([
  ['files', files],
  ['invoices', invoices],
  ['devis', estimates],
  grouped('medications', medicationsOf, async (group, context) =>
    (await pages()).renderMedicationsPrescription(group, context),
  ),
  grouped('prescriptions', textsOf(false), async (text, context) =>
    (await pages()).renderTextPrescription(text, context),
  ),
  grouped(
    'analyses',
    (history) => groupLabRequests(history.analysesList),
    async (request, context) =>
      (await pages()).renderLabPrescription(request.id, headOf(request), request.tests, context),
  ),
  grouped('letters', textsOf(true), async (text, context) => {
    const { renderLetter, recipientsOf } = await import('#shared/letters/letter.ts');
    return renderLetter(text.list.join('\n'), headOf(text), context, [recipientsOf(text).doctors[0] ?? null]);
  }),
  ...[...patientDocumentRegistry].map(([kind, { labelKey, list, render }]): [string, Kind] => [
    kind,
    {
      labelKey,
      list: (db, patientId) =>
        list(db, patientId).map((row) =>
          printed(row, documentTitle(kind as DocumentKind, row), () => render(db, row)),
        ),
    },
  ]),
]);
