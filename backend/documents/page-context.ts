/*
 * Collects what a page needs besides its row: patient, doctor, CNS details and templates.
 * `pageContext` starts from `blankContext` and replaces what depends on the patient or on the
 * author of the stored document. A missing patient or doctor is refused, so no page is built with
 * a gap in their place.
 */
import type { PageContext } from '#shared/documents/pages/context.ts';
import { type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import type { Database } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { getCnsAddresses, getCnsIdentifiers } from '../printing/printing.ts';
import { authorOf, originalIds } from '../record/record.ts';
import { printedPatient } from './store.ts';
import { shippedHtml, templateInUse } from './templates.ts';

interface StoredDocument {
  kind: RecordDocumentKind;
  id: number;
}

/** A stored document that a colleague wrote bears his name and code, and nothing of this practice. */
export function pageContext(db: Database, patientId: number, stored?: StoredDocument): PageContext {
  // Without a stored document there is no author to look up, and the page is treated as this
  // practice's own.
  const author =
    stored && authorOf(db, recordKinds[stored.kind].table, { id: stored.id, patient_id: patientId });
  const { html, isEdited } = templateInUse(db, 'ordonnance-medicale');
  const context = {
    ...blankContext(db),
    patient: printedPatient(db, patientId) ?? refuse('patient_missing'),
    originalId: stored && originalIdOf(db, stored),
  };
  // `requestTemplate` is set only if the practice has edited it.
  if (!author) return { ...context, requestTemplate: isEdited ? html : undefined };
  return {
    ...context,
    doctor: { name: author.doctorName, code_prestataire: author.doctorCode },
    letterTemplate: { html: shippedHtml('lettre'), isEdited: false },
  };
}

function originalIdOf(db: Database, { kind, id }: StoredDocument): number | undefined {
  // Returns in the first round, so only the first registered finder is asked. With none
  // registered, the result is undefined.
  for (const find of extensionsOf(originalIds)) return find(db, recordKinds[kind].table, id);
}

/** For a form without a patient. */
export const blankContext = (db: Database): PageContext => ({
  patient: {},
  doctor: getDoctorRow(db) ?? refuse('no_doctor'),
  cnsSoftwareIdentifier: getCnsIdentifiers().cnsSoftwareIdentifier,
  cnsAddresses: getCnsAddresses(),
  letterTemplate: templateInUse(db, 'lettre'),
});
