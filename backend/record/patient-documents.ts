import { extensionPoint } from '#shared/extension-point.ts';
import { fileNameFor } from '#shared/files/file-types.ts';
import type { ListedDocument, PatientDocumentGroup } from '#shared/records/documents.ts';
import { listedKinds } from '#shared/records/kinds.ts';
import type { DoctorData } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { desktop } from '../core/processes/desktop.ts';

/** A kind of document that can be attached, exported or sent. */
export interface PatientDocumentKind {
  kind: PatientDocumentGroup['kind'];
  labelKey: string;
  /** What any document of this kind is called, in French, where its own title may say too much. */
  title?: string;
  /** Newest first. */
  list(here: DoctorData, patientId: number): PatientDocument[];
}

export interface PatientDocument extends ListedDocument {
  /** Names this copy, where a document has several. */
  copyFor?: string;
  /** Another kind whose documents print this one too, as medicines do with the text written below them. */
  printedWith?: string;
  /** What a word processor can hold of it. A form has nothing. */
  text?(): Promise<DocumentText>;
  /** A copy of a medical document has no signature, so that it doesn't pass for an original. */
  open(options?: { isCopy?: boolean }): Promise<DocumentFile>;
}

export interface DocumentText {
  body: string;
  /** Pairs of a label and its text. */
  notes: [label: string, text: string][];
}

export interface DocumentFile {
  name: string;
  /** A stored file may be too large for memory. */
  content: Uint8Array | { path: string };
}

/** Each feature adds the kinds that it stores. */
export const patientDocuments = extensionPoint<PatientDocumentKind>();

const order = ['files', 'invoices', 'devis', ...listedKinds];

export const findDocumentKind = (kind: string): PatientDocumentKind | undefined =>
  extensionsOf(patientDocuments).find((each) => each.kind === kind);

/** Lists a patient's documents by kind. A kind that can't be read leaves the others. */
export const listPatientDocuments = (here: DoctorData, patientId: number): PatientDocumentGroup[] =>
  extensionsOf(patientDocuments)
    .sort((one, other) => order.indexOf(one.kind) - order.indexOf(other.kind))
    .flatMap(({ kind, labelKey, list }) => {
      try {
        const documents = list(here, patientId)
          .filter(({ printedWith }) => !printedWith)
          .map(({ id, addressee, date, title, extension, isReplaced }) => ({
            ...{ id, addressee, date, title, extension, isReplaced },
          }));
        return documents.length ? { kind, labelKey, count: documents.length, documents } : [];
      } catch (error) {
        console.error('Failed to list dossier documents for', kind, (error as Error).message);
        return [];
      }
    });

interface DocumentReference {
  patientId: number;
  kind: string;
  documentId: number;
  addressee?: number;
}

/**
 * Returns undefined for a document that is missing or belongs to another patient. Where a document has several copies,
 * whoever names no addressee gets the patient's.
 */
export const findPatientDocument = (
  here: DoctorData,
  { patientId, kind, documentId, addressee }: DocumentReference,
): PatientDocument | undefined =>
  findDocumentKind(kind)
    ?.list(here, patientId)
    .find((each) => each.id === documentId && each.addressee === addressee);

export const pdfOf = async (name: string, html: string): Promise<DocumentFile> => ({
  name: fileNameFor(name, 'pdf'),
  content: await desktop().hidden.pdf(html),
});
