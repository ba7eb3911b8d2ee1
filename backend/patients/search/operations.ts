/*
 * Declares the calls for searching, listing and pinning patients and for the recently opened ones.
 * A call's input is checked against its fields, then `run` passes it with the database or the
 * whole call to a function of the neighbouring modules. Work that reads the whole card table goes
 * to a worker, which gets the database file instead of the open connection. The recent patients
 * and the current one are served to the desktop rather than under a route.
 */
import { z } from 'zod';
import { filled, flag, listOf, number, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { askWorker, rawJsonAnswer } from '../../core/processes/worker.ts';
import { whoAmI } from '../../sessions/operations.ts';
import { usableOf } from '../inputs.ts';
import { answersAbout } from '../practice/same-person.ts';
import { getPatientsByIds, listPatientsWithCounts, patientOrders } from './lists.ts';
import type { listTasks } from './lists.worker.ts';
import {
  addRecentPatient,
  addSearch,
  listPinnedPatients,
  listRecentPatients,
  listSearches,
  pinPatient,
  setCurrentPatient,
  unpinPatients,
} from './recent-patients.ts';
import { searchPatientCards } from './search.ts';
import { prepareSearch } from './search-list.ts';

/** A query may repeat a field: the first value counts. */
const first = <Field extends z.ZodType>(field: Field) =>
  z.preprocess((given) => (Array.isArray(given) ? given[0] : given), field) as unknown as Field;

/**
 * Unusable input doesn't refuse the search but falls back to the defaults. With
 * `limit=10&limit=50` the limit is 10; with a limit that is no number it is 25.
 */
export const searchPatients = operation('GET patients/search', {
  needs: 'user',
  reads: 'patients',
  input: { q: shortText.default('').catch(''), limit: first(number.default(25).catch(25)) },
  run: async ({ q, limit }, { db }) => {
    // The search below is synchronous and can't wait for anything itself, so the preparation has
    // to be finished first.
    await prepareSearch(db);
    // `mergeFoundPatients` needs the answers: it looks them up by the uuid of a colleague's card
    // when it works out what that card would change in the own one.
    return searchPatientCards(db, q, limit).map((card) => ({ ...card, answers: answersAbout(db, card) }));
  },
});

/**
 * The tasks are imported as a type only, so their module isn't loaded here, yet the names and
 * arguments of the calls are checked.
 */
const lists = askWorker<typeof listTasks>('patients-lists');

export const summarizePatients = operation('GET patients/summary', {
  needs: 'user',
  seconds: 60,
  run: (_, { db }) => lists.summarize(db.file),
});

export const searchOperations = {
  'search-patients': searchPatients,
  'summarize-patients': summarizePatients,
  /** "Town, postal code, street", the usual ones first. */
  'get-known-addresses': operation('GET patients/addresses', {
    needs: 'user',
    reads: 'patients',
    run: (_, { db }) => lists.addresses(db.file),
  }),
  'get-patients': operation('GET patients', {
    needs: 'user',
    reads: 'patients',
    // The worker returns finished JSON text, so the type of the answer has to be named here; it
    // must stay that of the function behind the `list` task.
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
    // The input goes on unchanged, so its fields must match what `findListedPatients` takes.
    // Columns and order are limited to `patientOrders` because they are used there as keys to
    // pieces of SQL. Without words or filters the answer is the ids of all live cards.
    run: (search, { db }) => lists.find(db.file, search),
  }),
  'has-patients': operation('GET patients/any', {
    needs: 'user',
    reads: 'patients',
    run: (_, { db }) =>
      db.value<number>`SELECT EXISTS (SELECT 1 FROM patients WHERE deleted_at IS NULL)` === 1,
  }),
  'get-patient-rows': operation('POST patients/rows', {
    needs: 'user',
    reads: 'patients',
    input: { ids: listOf(rowId) },
    // The rows come newest first, whatever the order of the ids, and removed cards are missing, so
    // match them by id and not by position. An empty list still counts as given and doesn't turn
    // into a request for all cards.
    run: ({ ids }, { db }) => listPatientsWithCounts(db, ids),
  }),
  'get-patients-by-ids': operation('POST patients/by-ids', {
    needs: 'user',
    reads: 'patients',
    input: { ids: usableOf(rowId) },
    run: ({ ids = [] }, { db }) => getPatientsByIds(db, ids),
  }),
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
    // The id sets the reach: the same function without one is what `unpin-all-patients` calls.
    run: ({ id }, call) => unpinPatients(call, id),
  }),
  'unpin-all-patients': operation('DELETE pinned-patients', {
    needs: 'user',
    run: (_, call) => unpinPatients(call),
  }),
  'get-patient-searches': operation('GET patient-searches', {
    needs: 'user',
    reads: 'recentPatients',
    run: (_, call) => listSearches(call),
  }),
  'add-patient-search': operation('POST patient-searches', {
    needs: 'user',
    input: { search: filled },
    run: ({ search }, call) => addSearch(call, search),
  }),
  /** Only of the doctors who know the person. */
  'get-recent-patients': operation('desktop', {
    needs: 'user',
    reads: 'recentPatients',
    run: async (_, call) => {
      const { answers } = await call.ofPractice(whoAmI, {});
      // `listRecentPatients` isn't told who asks, so this filter is what keeps out entries of
      // doctors who didn't answer `whoAmI`.
      return listRecentPatients().filter(({ doctorCode }) =>
        answers.some(({ doctor }) => doctor === doctorCode),
      );
    },
  }),
  'add-recent-patient': operation('desktop', {
    needs: 'user',
    input: { patientId: rowId, patientName: filled },
    // The doctor is stored with the entry, since reading the list back filters by it.
    run: ({ patientId, patientName }, { doctor }) => addRecentPatient(doctor, patientId, patientName),
  }),
  /** Which record the window shows, or null for none. */
  'set-current-patient': operation('desktop', {
    needs: 'nothing',
    input: { patientId: rowId.nullable() },
    // The call needs no signed-in user, so the doctor may be absent. A patient's id means
    // something only together with a doctor, as each doctor has cards of his own; if either is
    // missing, null is set.
    run: ({ patientId }, { doctorIfAny: doctorCode, window }) =>
      setCurrentPatient(window ?? '', doctorCode && patientId ? { doctorCode, patientId } : null),
  }),
};
