import { z } from 'zod';
import { isDay } from '#shared/dates.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { isRelationType, relationTypes } from '#shared/patients/relations.ts';
import { decidePermission } from '#shared/permissions.ts';
import { logActivity } from '../core/activity-log.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { extensionsOf } from '../core/feature.ts';
import { filled, flag, listOf, number, oneOf, rowId, shortText, text, whole } from '../core/fields.ts';
import { getDoctorName } from '../core/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { askWorker, rawJsonAnswer } from '../core/worker.ts';
import { whoAmI } from '../sessions/operations.ts';
import { cardOf, cardOfMatricule } from './cards/card.ts';
import { syncPatientCard } from './cards/imports.ts';
import { mergePatients } from './cards/merge.ts';
import { usageCategories } from './cards/patient-tables.ts';
import { addPatient, getPatient, updatePatient } from './cards/registration.ts';
import {
  cardRestorers,
  countPatientInvoices,
  deletePatient,
  listDeletedPatients,
  restorePatientFromDeleted,
} from './cards/removal.ts';
import { getPatientUsage, getPatientUsageDetails } from './cards/usage.ts';
import { addPatientContactRelation, createPatientContact, searchPatientContacts } from './family/contacts.ts';
import { previewPatientRelations } from './family/family-preview.ts';
import { getPatientRelations, setPatientRelations } from './family/relations.ts';
import type { comparisonTasks } from './practice/comparison.worker.ts';
import { comparisonOrders } from './practice/comparison-cache.ts';
import { getPatientsByIds, listPatientsWithCounts, patientOrders } from './search/lists.ts';
import type { listTasks } from './search/lists.worker.ts';
import { mergeFoundPatients } from './search/practice-search.ts';
import {
  addRecentPatient,
  listPinnedPatients,
  listRecentPatients,
  pinPatient,
  setCurrentPatient,
  unpinPatients,
} from './search/recent-patients.ts';
import { searchPatientCards } from './search/search.ts';
import { prepareSearch } from './search/search-list.ts';

/** A text of a card: one that isn't sent stays as it is, an empty one is cleared. */
const field = shortText.nullish();

/** Other programs send a card back as they read it: the matricule as a number, and a flag as 1, 0 or null. */
const numberField = z.union([shortText, z.int().transform(String)]).nullish();
const mark = z.union([flag, z.literal([0, 1, null]).transform(Boolean)]).optional();

/** Invalid items of a list are dropped, and the rest is accepted. */
const usableOf = <Item extends z.ZodType>(item: Item) =>
  z.preprocess(
    (given) => (Array.isArray(given) ? given.filter((each) => item.safeParse(each).success) : undefined),
    z.array(item).optional(),
  ) as unknown as z.ZodOptional<z.ZodArray<Item>>;

/** Empty, or a day of the calendar. Imported cards may carry a time after it. */
const isBirthDate = (given: string | null | undefined) => !given?.trim() || isDay(given.trim().slice(0, 10));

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
};

/** A query may repeat a field: the first value counts. */
const first = <Field extends z.ZodType>(field: Field) =>
  z.preprocess((given) => (Array.isArray(given) ? given[0] : given), field) as unknown as Field;

const searchPatients = operation('GET patients/search', {
  needs: 'user',
  reads: 'patients',
  input: { q: shortText.default('').catch(''), limit: first(number.default(25).catch(25)) },
  run: async ({ q, limit }, { db }) => {
    await prepareSearch(db);
    return searchPatientCards(db, q, limit);
  },
});

const readPatient = operation('GET patients/:id', {
  needs: 'user',
  reads: 'patients',
  input: { id: rowId },
  run: ({ id }, call) => getPatient(call, id),
});

/** What a card holds includes its medical record. */
const usageReads = ['patients', 'invoices', 'record', 'fixedData'] as const;

const patientUsage = operation('GET patients/:id/usage', {
  needs: 'user',
  reads: usageReads,
  input: { id: rowId },
  run: ({ id }, call) => getPatientUsage(call, id),
});

/** Takes over a card of another doctor, unless the one here was changed since. */
const syncPatient = operation('POST patients/sync', {
  needs: 'user',
  input: { ...patientCard, updatedAt: field, keepBirthDate: mark, spareStranger: mark },
  run: ({ spareStranger, ...card }, call) => syncPatientCard(call, card, { spareStranger }),
});

const lists = askWorker<typeof listTasks>('patients-lists');
const comparison = askWorker<typeof comparisonTasks>('patients-comparison');

const summarizePatients = operation('GET patients/summary', {
  needs: 'user',
  seconds: 60,
  run: (_, { db }) => lists.summarize(db.file),
});

async function comparePractice(call: Call) {
  const { answers, failed } = await call.ofPractice(summarizePatients, {});
  const names = Object.fromEntries(answers.map(({ doctor }) => [doctor, getDoctorName(doctor) ?? doctor]));
  return { ...(await comparison.keep(answers, names)), failed };
}

/** These span all doctors of the practice, wherever their data are. */
const practiceOperations = {
  'search-practice-patients': operation('local', {
    needs: 'delegated',
    reads: 'patients',
    input: { q: shortText.default('') },
    run: async ({ q }, call) => {
      const { answers, failed } = await call.ofPractice(searchPatients, { q });
      return { persons: mergeFoundPatients(answers, call.doctorIfAny, call.language), failed };
    },
  }),
  /** How many numbers go by several names, and names by several numbers; and the id under which to ask for the rows. */
  'compare-practice-patients': operation('local', {
    needs: 'delegated',
    reads: 'patients',
    run: (_, call) => comparePractice(call),
  }),
  /** The id is a digest of the compared cards, known only to whoever was allowed to read them. */
  'get-compared-patients': operation('local', {
    needs: 'delegated',
    input: {
      id: filled,
      tab: oneOf('all', 'conflicts', 'duplicates'),
      q: shortText.default(''),
      order: oneOf(...comparisonOrders).optional(),
      descending: flag.optional(),
      from: whole.default(0),
    },
    // A comparison that has left the cache is computed again.
    run: async ({ id, from, ...search }, call) =>
      (await comparison.read(id, search, from)) ??
      (await comparison.read((await comparePractice(call)).id, search, from))!,
  }),
  /** Cards of several doctors side by side, each with its usage. Null in place of one that can't be read. */
  'get-practice-cards': operation('local', {
    needs: 'delegated',
    reads: usageReads,
    input: { cards: listOf(z.object({ doctorCode: filled, patientId: rowId })) },
    run: ({ cards }, call) =>
      Promise.all(
        cards.map(async ({ doctorCode, patientId: id }) => {
          const doctor = DoctorCode.parse(doctorCode) ?? refuse('no_doctor');
          const asked = Promise.all([
            call.ask(readPatient, { id }, doctor),
            call.ask(patientUsage, { id }, doctor),
          ]);
          const [card, usage] = await asked.catch(() => [null, null]);
          return { doctorCode, patientId: id, card, usage };
        }),
      ),
  }),
  /** Copies the newest card of a colleague's patient to the calling doctor. Returns its id there. */
  'bring-patient': operation('local', {
    needs: 'delegated',
    // A card with another first name is overwritten only after the user has compared both.
    input: { fromDoctor: filled, patientId: rowId, isCompared: flag.default(false) },
    run: async ({ fromDoctor, patientId, isCompared }, call) => {
      const doctor = DoctorCode.parse(fromDoctor) ?? refuse('no_doctor');
      if (doctor === call.doctor) return { patientId };
      const card = (await call.ask(readPatient, { id: patientId }, doctor)) ?? refuse('patient_missing');
      const { matricule, updated_at: updatedAt } = card;
      const copy = await call.ask(syncPatient, {
        ...cardOf(card),
        birthDate: isBirthDate(card.birth_date) ? card.birth_date : undefined,
        matricule,
        updatedAt,
        spareStranger: !isCompared,
      });
      return { patientId: copy?.id ?? refuse('patient_number_taken') };
    },
  }),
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
    run: ({ q }, { db }) => searchPatientContacts(db, q),
  }),
  'create-patient-contact': operation('POST patients/contacts', {
    needs: 'user',
    status: 201,
    input: { name: text('').catch(''), email: text('').catch('') },
    run: (contact, { db }) => createPatientContact(db, contact),
  }),
  'add-patient-contact-relation': operation('POST patients/:id/contact-relations', {
    needs: 'user',
    input: { id: rowId, contactId: rowId.catch(0), relationType: text('').catch('') },
    run: ({ id, contactId, relationType }, call) =>
      isRelationType(relationType)
        ? addPatientContactRelation(call, id, contactId, relationType)
        : { created: false },
  }),
};

const recordOperations = {
  /** "Town, postal code, street", the usual ones first. */
  'get-known-addresses': operation('GET patients/addresses', {
    needs: 'user',
    reads: 'patients',
    run: (_, { db }) => lists.addresses(db.file),
  }),
  'get-patients': operation('GET patients', {
    needs: 'user',
    reads: 'patients',
    run: async (_, { db }) =>
      rawJsonAnswer<ReturnType<typeof listPatientsWithCounts>>(await lists.list(db.file)),
  }),
  /** The filtered and sorted ids of the same cards. The screen then fetches the visible rows. */
  'find-patients': operation('POST patients/ids', {
    needs: 'user',
    reads: 'patients',
    input: {
      q: shortText.default(''),
      filters: listOf(z.object({ column: oneOf(...patientOrders), text: shortText })).default([]),
      order: oneOf(...patientOrders).default('newest'),
      descending: flag.default(true),
    },
    run: (search, { db }) => lists.find(db.file, search),
  }),
  'get-patient-rows': operation('POST patients/rows', {
    needs: 'user',
    reads: 'patients',
    input: { ids: listOf(rowId) },
    run: ({ ids }, { db }) => listPatientsWithCounts(db, ids),
  }),
  'get-patients-by-ids': operation('POST patients/by-ids', {
    needs: 'user',
    reads: 'patients',
    input: { ids: usableOf(rowId) },
    run: ({ ids = [] }, { db }) => getPatientsByIds(db, ids),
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
};

const removalOperations = {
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
      if (!decidePermission('patients.profile', call.user)) refuse('permission_denied');
      const merged = mergePatients(call, id, otherId);
      logActivity(call, 'patients', 'mergePatients', { id, otherId, ...merged });
      return merged;
    },
  }),
  'get-deleted-patients': operation('GET patients/deleted', {
    needs: 'user',
    reads: 'patients',
    run: (_, { db }) => listDeletedPatients(db),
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

const atHandOperations = {
  'get-pinned-patients': operation('GET pinned-patients', {
    needs: 'user',
    reads: ['pinnedPatients', 'patients'],
    run: (_, { db }) => listPinnedPatients(db),
  }),
  'pin-patient': operation('POST pinned-patients/:id', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => pinPatient(call, id),
  }),
  'unpin-patient': operation('DELETE pinned-patients/:id', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => unpinPatients(call, id),
  }),
  'unpin-all-patients': operation('DELETE pinned-patients', {
    needs: 'user',
    run: (_, call) => unpinPatients(call),
  }),
  /** Only of the doctors who know the person. */
  'get-recent-patients': operation('local', {
    needs: 'user',
    reads: 'recentPatients',
    run: async (_, call) => {
      const { answers } = await call.ofPractice(whoAmI, {});
      return listRecentPatients().filter(({ doctorCode }) =>
        answers.some(({ doctor }) => doctor === doctorCode),
      );
    },
  }),
  'add-recent-patient': operation('local', {
    needs: 'user',
    input: { patientId: rowId, patientName: filled },
    run: ({ patientId, patientName }, { doctor }) => addRecentPatient(doctor, patientId, patientName),
  }),
  /** Which record the window shows, or null for none. */
  'set-current-patient': operation('local', {
    needs: 'nothing',
    input: { patientId: rowId.nullable() },
    run: ({ patientId }, { doctorIfAny: doctorCode, window }) =>
      setCurrentPatient(window ?? '', doctorCode && patientId ? { doctorCode, patientId } : null),
  }),
};

export const patientOperations = {
  'search-patients': searchPatients,
  'get-patient': readPatient,
  'sync-patient': syncPatient,
  'summarize-patients': summarizePatients,
  ...practiceOperations,
  ...relationOperations,
  ...recordOperations,
  ...removalOperations,
  ...atHandOperations,
  /** Returns the new card's id, or the cards that hold the number already. */
  'create-patient': operation('POST patients', {
    needs: 'user',
    status: 201,
    input: { ...patientCard, isNamesake: mark },
    run: ({ isNamesake, ...card }, call) => addPatient(call, card, { isNamesake }),
  }),
  'update-patient': operation('PUT patients/:id', {
    needs: 'user',
    input: { id: rowId, ...patientCard, confirmSameNumberOwner: mark },
    run: ({ id, confirmSameNumberOwner, ...card }, call) =>
      updatePatient(call, id, card, { confirmSameNumberOwner, userId: call.user?.userId }),
  }),
};
