import { type DocumentKind, isDocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { renderRecord } from '#shared/documents/pages/render.ts';
import type { StoredRow } from '#shared/documents/pages/row-of.ts';
import { printable } from '#shared/documents/print.ts';
import { listedKinds, recordKinds } from '#shared/records/kinds.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { documentSignature, getCnsAddresses, getCnsIdentifiers } from '../printing/printing.ts';
import { documentStore, printedPatient } from './store.ts';
import { templateInUse } from './templates.ts';

/** Lists, loads and renders a patient's documents of one kind, for callers that have no case per kind. */
export interface RegisteredKind {
  labelKey: string;
  fallbackTitle: string;
  list(db: Database, patientId: number): StoredRow<DocumentKind>[];
  /** Returns null for a document that is missing or belongs to another patient. */
  load(db: Database, id: number | string, patientId: number): StoredRow<DocumentKind> | null;
  /** Returns the complete page with the doctor's signature, ready for the printer or a PDF. */
  render(db: Database, row: StoredRow<DocumentKind>): Promise<string>;
}

/** The kinds that have a page, in the order of the attachment lists. */
export const patientDocumentRegistry: ReadonlyMap<string, RegisteredKind> = new Map(
  listedKinds.filter(isDocumentKind).map((kind) => [kind, register(kind)]),
);

function register(kind: DocumentKind): RegisteredKind {
  const store = documentStore(kind);
  return {
    labelKey: recordKinds[kind].labelKey,
    fallbackTitle: recordKinds[kind].title,
    list: (db, patientId) => store.list(db, [patientId]),
    load(db, id, patientId) {
      const row = store.get(db, Number(id));
      return row?.patient_id === patientId ? row : null;
    },
    async render(db, row) {
      const context = { ...pageContext(db, row.patient_id), signature: documentSignature(db) };
      return printable(await renderRecord(kind, row, context));
    },
  };
}

export const pageContext = (db: Database, patientId: number): PageContext => ({
  ...blankContext(db),
  patient: printedPatient(db, patientId) ?? refuse('patient_missing'),
});

/** For a form without a patient. */
export const blankContext = (db: Database): PageContext => ({
  patient: {},
  doctor: getDoctorRow(db) ?? refuse('no_doctor'),
  cnsSoftwareIdentifier: getCnsIdentifiers().cnsSoftwareIdentifier,
  cnsAddresses: getCnsAddresses(),
  letterTemplate: templateInUse(db, 'lettre'),
});
