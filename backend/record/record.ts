/* What other features may use of the record. */

export { deleteConsultationData, insertConsultationData } from './consultations/consultations.ts';
export { mergeIntoDraft } from './consultations/drafts.ts';
export { filedLines, noteFiled } from './consultations/filed-drafts.ts';
export { consultationExists, writeTaskConsultation } from './consultations/task-notes.ts';
export { importChronicTreatmentList, listChronicTreatmentLists } from './fixed-data/chronic-lists.ts';
export {
  getFixedDataTypes,
  listFixedData,
  listFixedDataHistory,
  updateFixedDataTypes,
} from './fixed-data/fixed-data.ts';
export { type FixedDataHome, findFixedDataHome, fixedDataSeenBy } from './fixed-data/home.ts';
export { addImportedText, homeOfImportedText } from './fixed-data/imported-texts.ts';
export { passAllTextsOn, requireColleagues } from './fixed-data/keepers.ts';
export { keepLaterTexts } from './fixed-data/later-texts.ts';
export { typesKeptHere } from './fixed-data/own-types.ts';
export {
  authorOf,
  getPatientAggregateFixedData,
  getPatientAggregateHistory,
  historyReaders,
  originalIds,
  readHistoryMembers,
  requireOwnDocument,
} from './history/aggregate.ts';
export { askColleagues } from './history/aggregate-operations.ts';
export { findSupersededResults } from './history/superseded.ts';
export { atColleague, byMatricule, byPatient, localTime, medicationBlock } from './inputs.ts';
export { ensureMedicationInstruction, medicationColumns, medicationJoins } from './medications.ts';
export { memos } from './memos.ts';
export {
  type DocumentFile,
  type DocumentText,
  findDocumentKind,
  findPatientDocument,
  listPatientDocuments,
  type PatientDocument,
  type PatientDocumentKind,
  patientDocuments,
  pdfOf,
} from './patient-documents.ts';
export { identityOf, NOW, patientIdsOf, patientStore } from './patient-store.ts';
export { writeDietitianLayout } from './settings.ts';
