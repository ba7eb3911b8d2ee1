import { z } from 'zod';
import { isDay } from '#shared/dates.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { filled, flag, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import { requirePermission } from '../../core/calls/permission.ts';
import { announce } from '../../core/events.ts';
import { extensionsOf } from '../../core/feature.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { propagateCardChange } from '../practice/colleagues.ts';
import { keepAnswer } from '../practice/same-person.ts';
import { takeCard } from '../practice/take-card.ts';
import { type CardKey, cardEdit, cardOfMatricule, readCard, shownRow } from './card.ts';
import { syncPatientCard } from './imports.ts';
import { mergePatients } from './merge.ts';
import { usageCategories } from './patient-tables.ts';
import { addPatient, getPatient, holdersOf, readShownCard, updatePatient } from './registration.ts';
import {
  cardRestorers,
  countPatientInvoices,
  deletePatient,
  getDeletedPatient,
  listDeletedPatients,
  restorePatientFromDeleted,
} from './removal.ts';
import { restoreIntoHolder } from './removed-card.ts';
import { getPatientUsage, getPatientUsageDetails } from './usage.ts';

/** A text of a card: one that isn't sent stays as it is, an empty one is cleared. */
const field = shortText.nullish();

/** Other programs send a card back as they read it: the matricule as a number, and a flag as 1, 0 or null. */
const numberField = z.union([shortText, z.int().transform(String)]).nullish();
const mark = z.union([flag, z.literal([0, 1, null]).transform(Boolean)]).optional();

/** Empty, or a day of the calendar. Imported cards may carry a time after it. */
export const isBirthDate = (given: string | null | undefined) =>
  !given?.trim() || isDay(given.trim().slice(0, 10));

const patientCard = {
  title: field,
  surname: field,
  maidenName: field,
  name: field,
  matricule: numberField,
  noMatricule: mark,
  birthDate: field.refine(isBirthDate, 'Not a date'),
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
} satisfies Record<CardKey, z.ZodType>;

export const readPatient = operation('GET patients/:id', {
  needs: 'user',
  reads: 'patients',
  input: { id: rowId },
  run: ({ id }, call) => getPatient(call, id),
});

/** What a card holds includes its medical record. */
export const usageReads = ['patients', 'invoices', 'record', 'fixedData'] as const;

export const patientUsage = operation('GET patients/:id/usage', {
  needs: 'user',
  reads: usageReads,
  input: { id: rowId },
  run: ({ id }, call) => getPatientUsage(call, id),
});

/** Takes over a card of another doctor, unless the one here was changed since. */
export const syncPatient = operation('POST patients/sync', {
  needs: 'user',
  input: { ...patientCard, updatedAt: field, keepBirthDate: mark },
  run: (card, call) => syncPatientCard(call, card),
});

/** The same for the card that a user picked: he has a card here afterwards, whatever number it needs. */
export const takePatient = operation('POST patients/take', {
  needs: 'user',
  input: { ...patientCard, updatedAt: field, editedAt: field, uuid: field, isChosen: mark },
  run: (card, call) => ({ patientId: takeCard(call, card).patientId }),
});

/** With `isChangeCopied`, the colleague then gets the card's last change, which didn't reach him. */
export const keepSamePersonAnswer = operation('POST patients/:id/same-person', {
  needs: 'user',
  input: {
    id: rowId,
    uuid: filled,
    isSame: flag,
    isChangeCopied: flag.default(false),
    edit: cardEdit.optional(),
    matricule: numberField,
  },
  run({ id, uuid, isSame, isChangeCopied, edit, matricule }, call) {
    const person = personOf(readCard(call.db, id) ?? refuse('patient_missing'));
    call.db.transaction(() => {
      keepAnswer(call.db, person, { uuid }, isSame);
      const change = { doctor: call.doctor, patientId: id, userId: call.user?.userId ?? null };
      if (isSame && isChangeCopied)
        propagateCardChange(call, { ...change, oldMatricule: matricule ?? null, formerly: person, edit });
    });
    announce('patients', call.doctor);
    // The record shows the colleague's texts from now on, or no more.
    announce('fixedData', call.doctor, { patientId: id });
  },
});

export const cardOperations = {
  'get-patient': readPatient,
  'sync-patient': syncPatient,
  'take-patient': takePatient,
  'keep-same-person-answer': keepSamePersonAnswer,
  /** Returns the new card's id, or the cards that hold the number already. */
  'create-patient': operation('POST patients', {
    needs: 'user',
    once: true,
    status: 201,
    input: { ...patientCard, isNamesake: mark, confirmSameNumberOwner: mark },
    run: ({ isNamesake, confirmSameNumberOwner, ...card }, call) =>
      call.once(() => addPatient(call, card, { isNamesake, confirmSameNumberOwner })),
  }),
  /** Whose cards hold the number of somebody who is still being typed. */
  'get-number-holders': operation('POST patients/number-holders', {
    needs: 'user',
    input: { matricule: numberField, surname: field, maidenName: field, name: field },
    run: (person, call) => holdersOf(call, person),
  }),
  'update-patient': operation('PUT patients/:id', {
    needs: 'user',
    input: { id: rowId, ...patientCard, confirmSameNumberOwner: mark },
    stored: ({ id }, { db }) => readShownCard(db, id),
    run: ({ id, confirmSameNumberOwner, ...card }, call) =>
      updatePatient(call, id, card, { confirmSameNumberOwner, userId: call.user?.userId }),
  }),
  'get-patient-id-by-matricule': operation('GET patients/by-matricule/:matricule', {
    needs: 'user',
    reads: 'patients',
    input: { matricule: filled },
    run: ({ matricule }, { db }) => ({ id: cardOfMatricule(db, normalizeMatricule(matricule))?.id ?? null }),
  }),
  'get-patient-invoices-count': operation('GET patients/:id/invoices-count', {
    needs: 'user',
    reads: ['patients', 'invoices'],
    input: { id: rowId },
    run: ({ id }, { db }) => ({ count: countPatientInvoices(db, id) }),
  }),
  'get-patient-usage': patientUsage,
  /** The record itself, not only how much there is of it. */
  'get-patient-usage-details': operation('GET patients/:id/usage-details/:category', {
    reads: usageReads,
    needs: 'patients.profile',
    input: { id: rowId, category: oneOf(...usageCategories) },
    run: ({ id, category }, { db }) => getPatientUsageDetails(db, id, category),
  }),
  /** Returns `deleted: false` for a card with invoices, unless forced. */
  'delete-patient': operation('DELETE patients/:id', {
    needs: 'patient.delete',
    input: { id: rowId, force: flag.default(false).catch(false) },
    run: ({ id, force }, call) => deletePatient(call, id, force),
  }),
  /** For two cards that were written for one person. Returns the one that stays. */
  'merge-patients': operation('POST patients/:id/merge', {
    needs: 'patient.delete',
    input: { id: rowId, otherId: rowId },
    run: ({ id, otherId }, call) => {
      // Merging rewrites both medical records.
      requirePermission(call, 'patients.profile');
      const merged = mergePatients(call, id, otherId);
      logActivity(call, 'patients', 'mergePatients', { id, otherId, ...merged });
      return merged;
    },
  }),
  /** For a deleted card whose number a new one of the same person has taken. Returns the card that stays. */
  'restore-and-merge-patient': operation('POST patients/:id/restore-and-merge', {
    needs: 'patient.delete',
    input: { id: rowId, holderId: rowId },
    run: ({ id, holderId }, call) => {
      requirePermission(call, 'patients.profile');
      const merged = restoreIntoHolder(call, id, holderId);
      logActivity(call, 'patients', 'mergePatients', { id, otherId: holderId, ...merged });
      return merged;
    },
  }),
  'get-deleted-patients': operation('GET patients/deleted', {
    needs: 'user',
    reads: 'patients',
    run: (_, { db }) => listDeletedPatients(db).map(shownRow),
  }),
  'get-deleted-patient': operation('GET patients/deleted/:id', {
    needs: 'user',
    reads: 'patients',
    input: { id: rowId },
    run({ id }, { db }) {
      const removed = getDeletedPatient(db, id);
      return removed && { ...removed, card: shownRow(removed.card) };
    },
  }),
  /** `appAccount` answers the question that "appAccountHeld" asks. */
  'restore-patient': operation('POST patients/:id/restore', {
    needs: 'user',
    input: {
      id: rowId,
      appAccount: oneOf('withAccount', 'withoutAccount').optional().catch(undefined),
      holderPatientId: rowId.optional(),
    },
    run({ id, appAccount, holderPatientId }, call) {
      const [restore = restorePatientFromDeleted] = extensionsOf(cardRestorers);
      return restore(call, id, appAccount, holderPatientId);
    },
  }),
};
