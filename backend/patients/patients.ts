/*
 * The public API of patients. To react to a changed card, use `onHook('patient-changed', …)` inside the transaction,
 * or `onChange` after it.
 */
export {
  type DossierLinkRelation,
  dossierLinkFamilyRelations,
  getPatientBackendPatientId,
  getPatientIdByBackendPatientId,
  invoiceAddressees,
  pruneStalePatientRelations,
  releaseBackendPatientId,
  setPatientBackendId,
} from './cards/app-account.ts';
export {
  cardOf,
  cardOfMatricule,
  isLiveCard,
  keysOf,
  type PatientCard,
  type PatientRow,
  readCard,
  shownRow,
} from './cards/card.ts';
export {
  changeImportedPatient,
  diffMissingPatientFields,
  fillMissingPatientFields,
  insertImportedPatient,
  listActivePatientIdentities,
} from './cards/imports.ts';
export { type PatientTable, patientTables, type UsageItem } from './cards/patient-tables.ts';
export { resolvePseudoMatricule } from './cards/pseudo-number.ts';
export { addPatient, getPatient, updatePatient } from './cards/registration.ts';
export {
  beforeCardDeletion,
  cardRestorers,
  discardNewPatient,
  getDeletedPatient,
  listDeletedPatients,
  listMergedCards,
  movePatientToDeleted,
  type RestoreAnswer,
  restorePatientFromDeleted,
} from './cards/removal.ts';
export { findRemovedCard, restoreRemovedCard } from './cards/removed-card.ts';
export { addPatientRelation, relationExistsBetween } from './family/relations.ts';
export {
  findPatientByName,
  findPatientCandidatesByContacts,
  findUniquePatientByMatricule,
  matchTempPatientsToPatients,
} from './matching/appointment-match.ts';
export {
  addTempPatient,
  cardForAppointment,
  replaceRemoteTempIds,
  resolveAppointmentPatientName,
  setPatientRemoteTempId,
  updateAppointmentPatient,
} from './matching/appointments.ts';
export { findFirstVisitDates, type VisitorIdentity, visitorKeys } from './matching/first-visits.ts';
export { colleaguesCardsOf, findMatriculeOwnerInOtherDbs } from './practice/colleagues.ts';
export { judgeCards, keepAnswer, listAnsweredCards } from './practice/same-person.ts';
export { findKnownCard, takeCard } from './practice/take-card.ts';
export {
  findNamesakesOfResult,
  findNearDuplicatePatients,
  findPatientsByBirthDate,
  findPatientsByIdentity,
  lookupPatientByMatricule,
  type Sought,
} from './search/likely-cards.ts';
export { listQueueCards } from './search/lists.ts';
export {
  forgetRecentPatients,
  getCurrentPatientOfWindow,
  setCurrentPatient,
} from './search/recent-patients.ts';
export { searchPatientCards } from './search/search.ts';
export { prepareSearch } from './search/search-list.ts';
export {
  assignFileToPatient,
  patientLabelOf,
  patientOriginOfTask,
  regiboxPersonOfFile,
  taskPatientChangedByPerson,
} from './tasks/task-patients.ts';
