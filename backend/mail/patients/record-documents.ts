import { readFile, stat } from 'node:fs/promises';
import { extensionOfName, fileNameFor, mediaTypeOf } from '#shared/files/file-types.ts';
import { mailLimits, type RecordMark } from '#shared/mail/mail.ts';
import { decidePermission } from '#shared/permissions.ts';
import { requirePermission } from '../../core/calls/permission.ts';
import type { DoctorData } from '../../core/database.ts';
import type { Call } from '../../core/operation.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { type DocumentFile, findDocumentKind, findPatientDocument, pdfOf } from '../../record/record.ts';
import type { MailFile } from '../mailboxes/mailbox.ts';

/** Any user may send invoices and estimates. The mail right alone must not be a way to medical documents. */
export const mayAttach = ({ user }: Call, kind: string): boolean =>
  kind === 'invoices' || kind === 'devis' || decidePermission('patients.profile', user);

export function requireRecordRight(call: Call, marks: RecordMark[]): void {
  if (!marks.every(({ kind }) => mayAttach(call, kind))) requirePermission(call, 'patients.profile');
}

/** The title stands in the mail's text, so it names the kind of a medical document and not what it is about. */
export function documentNames(data: DoctorData, mark: RecordMark) {
  const kind = findDocumentKind(mark.kind);
  const copies = (kind?.list(data, mark.patientId) ?? []).filter(({ id }) => id === mark.documentId);
  const document = copies.find(({ addressee }) => addressee === mark.addressee);
  if (!document) return null;
  return {
    title: kind?.title ?? document.title,
    /** More than one for a letter to several colleagues and for a sick leave. */
    copies: copies.map(({ addressee, copyFor, title, extension }) => ({
      addressee,
      name: copyFor ?? title,
      fileName: fileNameFor(title, extension),
    })),
    fileName: fileNameFor(document.title, document.extension),
  };
}

export async function buildPatientDocumentFile(data: DoctorData, mark: RecordMark): Promise<MailFile> {
  const document = findPatientDocument(data, mark) ?? refuse('document_not_found');
  return mailFile(() => document.open());
}

export const pdfFile = (render: () => Promise<{ html: string; fileName: string }>): Promise<MailFile> =>
  mailFile(async () => {
    const { html, fileName } = await render();
    return pdfOf(fileName, html);
  });

/** A page that fails to render refuses the call, so that no blank or half page is ever mailed. */
async function mailFile(open: () => Promise<DocumentFile>): Promise<MailFile> {
  const { name, content } = await open().catch((error) => {
    if (error instanceof Refusal && error.code === 'Stored file is not available')
      refuse('document_unavailable');
    console.error('[mail] a document could not be rendered:', error);
    return refuse('document_failed');
  });
  if ('path' in content && (await stat(content.path)).size > mailLimits.attachments)
    refuse('attachment_too_large');
  return {
    filename: name,
    contentType: mediaTypeOf(extensionOfName(name)),
    content: 'path' in content ? await readFile(content.path) : Buffer.from(content),
  };
}
