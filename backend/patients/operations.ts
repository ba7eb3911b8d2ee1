import { z } from 'zod';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { relationTypes } from '#shared/patients/relations.ts';
import { count, filled, flag, listOf, oneOf, rowId, text } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { cardOfMatricule } from './card.ts';
import { addPatientContactRelation, createPatientContact, searchPatientContacts } from './contacts.ts';
import { previewPatientRelations } from './family-preview.ts';
import { syncPatientCard } from './imports.ts';
import { getPatientsByIds, listPatientsWithCounts } from './lists.ts';
import { addPatient, getPatient, updatePatient } from './patients.ts';
import { getPatientRelations, setPatientRelations } from './relations.ts';
import {
  countPatientInvoices,
  deletePatient,
  listDeletedPatients,
  restorePatientFromDeleted,
} from './removal.ts';
import { searchPatientCards } from './search.ts';
import { getPatientUsage, getPatientUsageDetails, usageCategories } from './usage.ts';

/** A text of a card: one that isn't sent stays as it is, an empty one is cleared. */
const field = z.string().nullish();

const patientCard = {
  title: field,
  surname: field,
  maidenName: field,
  name: field,
  matricule: field,
  noMatricule: flag.optional(),
  birthDate: field,
  sex: field,
  address: field,
  houseNumber: field,
  postalCode: field,
  city: field,
  country: field,
  phone: field,
  additionalPhone: field,
  email: field,
  insurance: field,
  additionalInsurance: field,
};

const relation = z.object({
  relatedPatientId: rowId.nullish(),
  relatedContactId: rowId.nullish(),
  relationType: oneOf(...relationTypes),
});
const inferred = z.object({
  patientId: rowId,
  relatedPatientId: rowId,
  relationType: oneOf(...relationTypes),
});

const relationOperations = {
  'get-patient-relations': operation('GET patients/:id/relations', {
    reads: 'patients',
    input: { id: rowId },
    run: ({ id }, { db }) => getPatientRelations(db, id),
  }),
  /** `base` is what the form had loaded: relations that others changed since then stay. */
  'set-patient-relations': operation('PUT patients/:id/relations', {
    input: {
      id: rowId,
      relations: listOf(relation).default([]),
      accepted: listOf(inferred).default([]),
      base: listOf(relation).nullish(),
    },
    run: ({ id, ...family }, call) => setPatientRelations(call, id, family),
  }),
  'preview-patient-relations': operation('POST patients/:id/relations/preview', {
    input: { id: rowId, relations: listOf(relation).default([]) },
    run: ({ id, relations }, { db }) => previewPatientRelations(db, id, relations),
  }),
  'search-patient-contacts': operation('GET patients/contacts/search', {
    reads: 'patients',
    input: { q: text('') },
    run: ({ q }, { db }) => searchPatientContacts(db, q),
  }),
  'create-patient-contact': operation('POST patients/contacts', {
    input: { name: text(''), email: text('') },
    run: (contact, { db }) => createPatientContact(db, contact),
  }),
  'add-patient-contact-relation': operation('POST patients/:id/contact-relations', {
    input: { id: rowId, contactId: rowId, relationType: oneOf(...relationTypes) },
    run: ({ id, contactId, relationType }, call) =>
      addPatientContactRelation(call, id, contactId, relationType),
  }),
};

const recordOperations = {
  'get-patients': operation('GET patients', {
    reads: 'patients',
    run: (_, { db }) => listPatientsWithCounts(db),
  }),
  'get-patients-by-ids': operation('POST patients/by-ids', {
    reads: 'patients',
    input: { ids: listOf(rowId).default([]) },
    run: ({ ids }, { db }) => getPatientsByIds(db, ids),
  }),
  'get-patient-id-by-matricule': operation('GET patients/by-matricule/:matricule', {
    reads: 'patients',
    input: { matricule: filled },
    run: ({ matricule }, { db }) => ({ id: cardOfMatricule(db, normalizeMatricule(matricule))?.id ?? null }),
  }),
  'get-patient-invoices-count': operation('GET patients/:id/invoices-count', {
    reads: ['patients', 'invoices'],
    input: { id: rowId },
    run: ({ id }, { db }) => ({ count: countPatientInvoices(db, id) }),
  }),
  'get-patient-usage': operation('GET patients/:id/usage', {
    reads: ['patients', 'invoices'],
    input: { id: rowId },
    run: ({ id }, call) => getPatientUsage(call, id),
  }),
  /** The record itself, not only how much there is of it. */
  'get-patient-usage-details': operation('GET patients/:id/usage-details/:category', {
    reads: ['patients', 'invoices'],
    needs: 'patients.profile',
    input: { id: rowId, category: oneOf(...usageCategories) },
    run: ({ id, category }, { db }) => getPatientUsageDetails(db, id, category),
  }),
};

const removalOperations = {
  /** Answers `deleted: false` for a card with invoices, unless forced. */
  'delete-patient': operation('DELETE patients/:id', {
    needs: 'patient.delete',
    input: { id: rowId, force: flag.default(false) },
    run: ({ id, force }, call) => deletePatient(call, id, force),
  }),
  'get-deleted-patients': operation('GET patients/deleted', {
    reads: 'patients',
    run: (_, { db }) => listDeletedPatients(db),
  }),
  /** `appAccount` answers the question that "appAccountHeld" asks. */
  'restore-patient': operation('POST patients/:id/restore', {
    input: { id: rowId, appAccount: oneOf('withAccount', 'withoutAccount').optional() },
    run: ({ id, appAccount }, call) => restorePatientFromDeleted(call, id, appAccount),
  }),
};

export const patientOperations = {
  ...relationOperations,
  ...recordOperations,
  ...removalOperations,
  'search-patients': operation('GET patients/search', {
    reads: 'patients',
    input: { q: text(''), limit: count(25) },
    run: ({ q, limit }, { db }) => searchPatientCards(db, q, limit),
  }),
  'get-patient': operation('GET patients/:id', {
    reads: 'patients',
    input: { id: rowId },
    run: ({ id }, call) => getPatient(call, id),
  }),
  /** Answers the new card's id, or the cards that hold the number already. */
  'create-patient': operation('POST patients', {
    input: patientCard,
    run: (card, call) => addPatient(call, card),
  }),
  'update-patient': operation('PUT patients/:id', {
    input: { id: rowId, ...patientCard, confirmSameNumberOwner: flag.optional() },
    run: ({ id, confirmSameNumberOwner, ...card }, call) =>
      updatePatient(call, id, card, { confirmSameNumberOwner, userId: call.user?.userId }),
  }),
  /** Takes over a card of another doctor, unless the one here was changed since. */
  'sync-patient': operation('POST patients/sync', {
    input: { ...patientCard, updatedAt: field, keepBirthDate: flag.optional() },
    run: (card, call) => syncPatientCard(call, card),
  }),
};
