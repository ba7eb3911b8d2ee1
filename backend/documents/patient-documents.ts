/*
 * Turns stored form rows into the entries of a patient's document list. Listing only reads rows
 * and builds titles; the context, the signature and the page are made when an entry's `open` is
 * called, from the database as it is then. One row can give several entries, which share its id
 * and date but differ in title, addressee and the copies that are rendered.
 */
import { type DocumentKind, isDocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { CopyNumber, PageContext } from '#shared/documents/pages/context.ts';
import { documentTitle, renderRecord } from '#shared/documents/pages/render.ts';
import { joined } from '#shared/documents/people.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import { listedKinds, type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import type { DoctorData } from '../core/database.ts';
import { documentSignature } from '../printing/printing.ts';
import { authorOf, type PatientDocument, type PatientDocumentKind, pdfOf } from '../record/record.ts';
import { pageContext } from './page-context.ts';
import { formStore } from './store.ts';

interface DocumentCopy {
  name?: string;
  addressee?: number;
  copies?: readonly CopyNumber[];
}

/** What different readers get of one document. The first is the whole document. */
const copiesOf: Partial<Record<DocumentKind, DocumentCopy[]>> = {
  certTravail: [
    { name: 'Volets 1 à 3, avec le diagnostic' },
    { name: 'Volet 2, pour l’employeur', addressee: 2, copies: [2] },
  ],
};

/** The kinds that are filled in as forms. */
export const formDocuments: PatientDocumentKind[] = listedKinds.filter(isDocumentKind).map(formKind);

function formKind(kind: DocumentKind): PatientDocumentKind {
  const { labelKey, title } = recordKinds[kind];
  const { list } = formStore(kind);
  return {
    kind,
    labelKey,
    title,
    // A `certTravail` row gives two entries. Other kinds fall back to `[{}]`, which gives one
    // entry with no name, addressee or choice of copies.
    list: (here, patientId) =>
      list(here.db, [patientId]).flatMap((row) =>
        (copiesOf[kind] ?? [{}]).map(({ name, addressee, copies }) => ({
          ...printedDocument(here, kind, row, joined(' – ', documentTitle(kind, row), name), (context) =>
            renderRecord(kind, row, { ...context, copies }),
          ),
          addressee,
          copyFor: name,
        })),
      ),
  };
}

/** A document that is printed anew from its stored row. */
export const printedDocument = (
  { db }: DoctorData,
  kind: RecordDocumentKind,
  row: { id: number; patient_id: number; created_at: string | null },
  title: string,
  render: (context: PageContext) => Promise<PrintedDocument>,
): PatientDocument => ({
  id: row.id,
  date: row.created_at,
  title,
  extension: 'pdf',
  async open({ isCopy } = {}) {
    // A copy is left unsigned, and so is a document for which `authorOf` finds a colleague: this
    // doctor's signature must not stand under another's text.
    const isSigned = !isCopy && !authorOf(db, recordKinds[kind].table, row);
    const signature = isSigned ? documentSignature(db) : null;
    // Passing the kind and id lets `pageContext` find the author and the original id. The
    // signature is added last, and is null when the page goes unsigned.
    return pdfOf(
      title,
      printable(await render({ ...pageContext(db, row.patient_id, { kind, id: row.id }), signature })),
    );
  },
});
