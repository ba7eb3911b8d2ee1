/* What other features may use of the prescriptions. */

export { checkCertificates } from './check.ts';
export { replaceLines } from './lines.ts';
export { getMedicationsList, insertMedicationsList } from './medication-lists.ts';
export { textDocuments } from './patient-documents.ts';
export {
  draftsInput,
  headInput,
  issue,
  notUploaded,
  type PrescriptionTable,
  prescriptionStore,
} from './store.ts';
export { addTextTemplates, type ImportedTextTemplate, saveTemplate } from './templates.ts';
export { insertText, noteReceipt, texts } from './texts.ts';
