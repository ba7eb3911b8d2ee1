/*
 * What other features may use of the patients. Who only wants to know that a card changed says
 * `follow('patient-changed', …)` inside the change, or listens to what is announced after it.
 */
export { listDossierLinkRelations, releaseBackendPatientId, setPatientBackendId } from './app-account.ts';
export {
  findPatientByName,
  findPatientCandidatesByContacts,
  findUniquePatientByMatricule,
  matchTempPatientsToPatients,
} from './appointment-match.ts';
export { addTempPatient, updateAppointmentPatient } from './appointments.ts';
export { forgetRecentPatients, getCurrentPatientOfWindow, setCurrentPatient } from './at-hand.ts';
export { cardOf, cardOfMatricule, type PatientCard, type PatientRow, readCard } from './card.ts';
export { findMatriculeOwnerInOtherDbs } from './colleagues.ts';
export { addPatientContactRelation, createPatientContact } from './contacts.ts';
export { readCnsSessionsOfDay } from './course-sessions.ts';
export { buildPatientMatchIndex, matchDocumentPatient } from './document-match.ts';
export { findFirstVisitDates, visitorKeys } from './first-visits.ts';
export {
  fillMissingPatientFields,
  insertPatientIfMissing,
  listActivePatientIdentities,
  mergeImportedPatient,
  syncPatientCard,
  upsertPatientByMatricule,
} from './imports.ts';
export {
  findNearDuplicatePatients,
  findPatientsByBirthDate,
  findPatientsByIdentity,
} from './likely-cards.ts';
export { getPatientsWithUnpaidInvoices } from './lists.ts';
export { resolvePseudoMatricule } from './pseudo-number.ts';
export { addPatient, updatePatient, updatePatientFromMobileApp } from './registration.ts';
export { addPatientRelation, relationExistsBetween } from './relations.ts';
export { discardNewPatient, movePatientToDeleted } from './removal.ts';
export { searchPatientCards } from './search.ts';
export {
  consultationExists,
  consultationTypeOf,
  removeTaskConsultation,
  writeTaskConsultation,
} from './task-notes.ts';
export {
  assignFileToPatient,
  isScanPartlyFiled,
  patientChangeNotesOfTask,
  patientLabelOf,
  patientOriginOfTask,
  regiboxPersonOfFile,
  taskPatientChangedByPerson,
} from './task-patients.ts';
