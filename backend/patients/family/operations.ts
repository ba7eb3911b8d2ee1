/*
 * Declares the calls for a patient's relatives and contacts, each with its route, its input fields
 * and a short `run` that hands over to the functions of this folder. Reading, previewing and
 * creating a contact need just the database. Saving relations and relating a contact get the whole
 * call, which also carries the doctor.
 */
import { z } from 'zod';
import { isRelationType, relationTypes } from '#shared/patients/relations.ts';
import { oneOf, rowId, shortText, text } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { usableOf } from '../inputs.ts';
import { addPatientContactRelation, createPatientContact, searchPatientContacts } from './contacts.ts';
import { previewPatientRelations } from './family-preview.ts';
import { getPatientRelations, setPatientRelations } from './relations.ts';

/**
 * A relative is either a card or a contact, and the schema accepts a row with neither; the preview
 * skips rows without a card.
 */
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

export const familyOperations = {
  'get-patient-relations': operation('GET patients/:id/relations', {
    needs: 'user',
    reads: 'patients',
    input: { id: rowId },
    run: ({ id }, { db }) => getPatientRelations(db, id),
  }),
  /** `base` is what the form had loaded: relations that others changed since then stay. */
  'set-patient-relations': operation('PUT patients/:id/relations', {
    needs: 'user',
    input: {
      id: rowId,
      relations: usableOf(relation),
      accepted: usableOf(inferred),
      base: usableOf(relation),
    },
    // Missing relations count as an empty list. `family` carries `accepted` and `base` on as they
    // came.
    run: ({ id, relations = [], ...family }, call) => setPatientRelations(call, id, { relations, ...family }),
  }),
  'preview-patient-relations': operation('POST patients/:id/relations/preview', {
    needs: 'user',
    input: { id: rowId, relations: usableOf(relation) },
    run: ({ id, relations = [] }, { db }) => previewPatientRelations(db, id, relations),
  }),
  'search-patient-contacts': operation('GET patients/contacts/search', {
    needs: 'user',
    reads: 'patients',
    input: { q: shortText.default('').catch('') },
    // Unusable text becomes empty, and an empty search finds nothing instead of listing all
    // contacts.
    run: ({ q }, { db }) => searchPatientContacts(db, q),
  }),
  'create-patient-contact': operation('POST patients/contacts', {
    needs: 'user',
    status: 201,
    input: { name: text('').catch(''), email: text('').catch('') },
    // A field that fails becomes empty, so the answer is null rather than a refused call.
    run: (contact, { db }) => createPatientContact(db, contact),
  }),
  'add-patient-contact-relation': operation('POST patients/:id/contact-relations', {
    needs: 'user',
    input: { id: rowId, contactId: rowId.catch(0), relationType: text('').catch('') },
    // The type is read as plain text and checked here, so an unknown one answers `created: false`.
    // An unusable contact id becomes 0, and the insert adds a row only for a contact that exists.
    run: ({ id, contactId, relationType }, call) =>
      isRelationType(relationType)
        ? addPatientContactRelation(call, id, contactId, relationType)
        : { created: false },
  }),
};
