/*
 * Declares the agenda's calls, pairing a route with its input fields and two handlers: `offline`
 * works on the doctor's own database, `online` asks the online agenda. Both handlers of a call
 * receive the same parsed input and the call context, and they mostly just rearrange these for the
 * functions that do the work. The logic that stays here concerns patients: completing them from a
 * card, linking them, and keeping both sources to the same form of answer. Groups of calls are
 * spread into one table at the end, so a key used twice would silently replace the earlier call.
 */
import { z } from 'zod';
import type { CalendarPatientCandidate, PatientHistory } from '#shared/agenda/patients.ts';
import { searchedName } from '#shared/patients/names.ts';
import { count, flag, listOf, oneOf, rowId, shortText } from '../core/calls/fields.ts';
import { type Call, type Operation, withStored } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import {
  addTempPatient,
  cardForAppointment,
  getPatient,
  setPatientRemoteTempId,
} from '../patients/patients.ts';
import { linkOnlineTempPatient } from './accounts/link.ts';
import { agendaCall } from './agenda-call.ts';
import { fieldsOfCard, fieldsOfLink, fieldsOfRow, type PatientFields } from './card-fields.ts';
import { cardMatches, firstVisitMarks, takeOverCard, withLocalCards } from './cards.ts';
import * as inputs from './inputs.ts';
import {
  getAppointmentDetails,
  listPatientAppointments,
  listPersonAppointmentsInRange,
} from './offline/appointments.ts';
import { bookAppointment, deleteNote, updateAppointment } from './offline/booking.ts';
import { deleteNoteType, listNoteTypes, saveNoteType } from './offline/note-types.ts';
import { candidateOf, listPatientsWithAppointments, searchTempPatients } from './offline/patient-search.ts';
import { createPerson, deletePerson, getPerson, listPersons, updatePerson } from './offline/persons.ts';
import {
  createReason,
  deleteReason,
  listPersonReasons,
  listReasons,
  updateReason,
} from './offline/reasons.ts';
import {
  createTempPatient,
  createTempPatientFromLocal,
  findTempPatient,
  getTempPatient,
  linkTempPatient,
  listTempPatientsOfCard,
  requireCard,
  updateTempPatient,
} from './offline/temp-patients.ts';
import {
  deleteException,
  deleteWorkingHours,
  listExceptions,
  listWorkingHours,
  replaceWorkingHours,
  saveException,
  saveWorkingHours,
} from './offline/working-hours.ts';
import { getOnlineAppointmentDetails, listOnlineAppointments } from './online/appointments.ts';
import { bookOnlineAppointment, deleteOnlineNote, updateOnlineAppointment } from './online/booking.ts';
import {
  addOnlineTempPatient,
  getOnlinePatientHistory,
  getOnlineTempPatient,
  inviteOnlineTempPatient,
  listOnlineCardLinks,
  onlinePatientOfCard,
  type PatientOfCard,
  searchOnlinePatients,
  updateOnlineTempPatient,
} from './online/patients.ts';
import { askOnlineAgenda } from './online/request.ts';
import {
  createOnlineNoteType,
  createOnlinePerson,
  createOnlineReason,
  deleteOnlineNoteType,
  deleteOnlinePerson,
  deleteOnlineReason,
  getOnlinePerson,
  listOnlineNoteTypes,
  listOnlinePersonReasons,
  listOnlinePersons,
  listOnlineReasons,
  onlineExceptions,
  onlineHours,
  updateOnlineNoteType,
  updateOnlinePerson,
  updateOnlineReason,
} from './online/setup.ts';
import { videoCalls } from './video-calls.ts';

/**
 * Handlers take a field called `id` out of their input, which hides this schema inside them; only
 * the `input` objects use it as a schema.
 */
const id = rowId;
/**
 * Named after the `:person` part of the routes, so that `{ person }` gives the input field the
 * same name as the path.
 */
const person = rowId;
/** An appointment shows the names and colours of its person, reason and note type. */
const entries = ['appointments', 'agendaSetup'] as const;
/**
 * A 0 counts as not given, and nothing above 50 gets through. With `limit(20)`, 0 becomes 20, 35
 * stays 35 and 80 becomes 50; with `limit(50)` the fallback is also the ceiling.
 */
const limit = (fallback: number) => count(fallback).transform((asked) => Math.min(asked || fallback, 50));

/**
 * The temp patients are searched by the normalised name, while `withLocalCards` gets the text as
 * it was typed and adds to the hits from the cards.
 */
const searchPatients = (query: string, most: number, { db }: Call) =>
  withLocalCards(db, searchTempPatients(db, searchedName(query), most), query, most);
/**
 * Typed text is normalised once, and that form serves both the online search and the cards.
 */
const searchOnline = async (typed: string, most: number, call: Call) => {
  // When nothing is left of the text, the answer is an empty list and no request is made. The
  // check belongs here and not in `searchOnlinePatients`, because
  // 'agenda-patients-with-appointments' passes that function an empty query on purpose.
  const query = searchedName(typed);
  return query ? withLocalCards(call.db, await searchOnlinePatients(call, query, most), query, most) : [];
};

/** A hit under the field names that other programs read. */
const patientRow = ({ source, id, name, surname, matricule, email, ...hit }: CalendarPatientCandidate) => ({
  ...{ source, id, name, surname, matricule, email },
  maiden_name: hit.maidenName,
  display_name: hit.displayName,
  has_public_key: hit.hasPublicKey,
  external_patient_id: hit.externalPatientId,
});

/**
 * Calls about appointments. `reads` names the kinds of data that an answer is built from, so a
 * handler that starts to use another kind needs it added there.
 */
const appointmentCalls = {
  'agenda-appointments': agendaCall('GET calendar/appointments/person/:person', {
    reads: entries,
    input: inputs.range,
    offline: ({ person, from, to }, { db }) => listPersonAppointmentsInRange(db, person, from, to),
    online: (range, call) => listOnlineAppointments(call, range),
  }),
  'agenda-first-visits': agendaCall('GET calendar/appointments/person/:person/first-visits', {
    reads: 'appointments',
    input: inputs.range,
    // The marks are worked out from the same list that 'agenda-appointments' gives for this range,
    // so both calls speak of the same appointments.
    offline: ({ person, from, to }, call) =>
      firstVisitMarks(call, listPersonAppointmentsInRange(call.db, person, from, to)),
    online: async (range, call) => firstVisitMarks(call, await listOnlineAppointments(call, range)),
  }),
  'agenda-card-matches': agendaCall('GET calendar/appointments/person/:person/card-matches', {
    reads: ['appointments', 'patients'],
    input: inputs.range,
    // Matches depend on the cards as well as on the appointments, which is why `patients` is among
    // the `reads` here and not for the first visits.
    offline: ({ person, from, to }, call) =>
      cardMatches(call, listPersonAppointmentsInRange(call.db, person, from, to)),
    online: async (range, call) => cardMatches(call, await listOnlineAppointments(call, range)),
  }),
  'agenda-appointment': agendaCall('GET calendar/appointments/:id', {
    reads: entries,
    input: { id },
    offline: ({ id }, { db }) => getAppointmentDetails(db, id),
    online: ({ id }, call) => getOnlineAppointmentDetails(call, id),
  }),
  'book-appointment': agendaCall('POST calendar/book-appointment', {
    input: inputs.booking,
    offline: (booking, call) => bookAppointment(call, booking),
    online: (booking, call) => bookOnlineAppointment(call, booking),
  }),
  'update-appointment': agendaCall('PUT calendar/appointments/:id', {
    input: { id, ...inputs.appointmentChanges },
    // The `id` only says which appointment is meant. It is split off so that it doesn't travel
    // along as one of the changed columns.
    offline: ({ id, ...changes }, call) => updateAppointment(call, id, changes),
    online: ({ id, ...changes }, call) => updateOnlineAppointment(call, id, changes),
  }),
  'store-appointment-patient': agendaCall('POST calendar/appointments/store-patient', {
    input: {
      appointmentId: id,
      patientId: id.nullish(),
      patientTempId: id.nullish(),
      doctorNote: inputs.appointmentChanges.doctor_note,
      doctenaPatientNote: inputs.appointmentChanges.patient_note,
    },
    // A patient field that was left out stays `undefined` here, whereas the online handler turns
    // it into `null`. With only `patientTempId` 7 given, this passes `patient_id: undefined` and
    // `patient_temp_id: 7`.
    offline: ({ appointmentId, patientId, patientTempId, doctorNote, doctenaPatientNote }, call) =>
      updateAppointment(call, appointmentId, {
        patient_id: patientId,
        patient_temp_id: patientTempId,
        doctor_note: doctorNote,
        patient_note: doctenaPatientNote,
      }),
    // Both patient fields are always passed with a value. With only `patientTempId` 7 given,
    // `patient_id` becomes `null`, so the appointment names one patient and the other reference is
    // explicitly emptied. The patient's note goes under a different column name than offline.
    online: ({ appointmentId, patientId, patientTempId, doctorNote, doctenaPatientNote }, call) =>
      updateOnlineAppointment(call, appointmentId, {
        patient_id: patientId ?? null,
        patient_temp_id: patientTempId ?? null,
        doctor_note: doctorNote,
        doctena_patient_note: doctenaPatientNote,
      }),
  }),
  'delete-agenda-note': agendaCall('DELETE calendar/notes/:id', {
    input: { id },
    offline: ({ id }, call) => deleteNote(call, id),
    online: ({ id }, call) => deleteOnlineNote(call, id),
  }),
};

/** Somebody who is new to the agenda, as a card and as the agenda's own fields. */
function newPatientOf({ language, ...typed }: inputs.Parsed<typeof inputs.newTempPatient>) {
  // Spaces inside the number are dropped, so '12 34 5' and '12345' give the same card. A missing
  // number stays `undefined`.
  const card = { ...typed, matricule: typed.matricule?.replace(/\s/g, '') };
  // One of the two names is enough. Only when both are empty is the input refused, and the surname
  // is the field that is reported.
  if (!card.surname && !card.name) refuse('invalid_input', { field: 'surname' });
  // `language` is kept apart because a card has no such field: `fieldsOfCard` would drop it, so it
  // is added to the agenda's fields afterwards.
  return { card, fields: { ...fieldsOfCard(card), language } };
}

/** Adds what his card knows, such as his birth date. */
const withCard = ({ db }: Call, fields: PatientFields, cardId: number | null): PatientFields =>
  cardId ? { ...fields, ...fieldsOfLink(fields, fieldsOfRow(requireCard(db, cardId))) } : fields;

/**
 * Calls about the agenda's patients, who exist beside the cards and may be linked to one through
 * `external_patient_id`. Most of the steps below keep that link and the fields on both sides in
 * agreement.
 */
const patientCalls = {
  'search-agenda-patients': agendaCall('GET calendar/patients/search', {
    reads: ['agendaPatients', 'patients'],
    input: { query: shortText.default(''), limit: limit(20) },
    offline: ({ query, limit }, call) => searchPatients(query, limit, call),
    online: ({ query, limit }, call) => searchOnline(query, limit, call),
  }),
  'search-agenda-patient-rows': agendaCall('GET search/patients', {
    input: { q: shortText.default(''), limit: limit(50) },
    // The same search as 'search-agenda-patients', with each hit renamed to snake case by
    // `patientRow`. The `await` also accepts a result that is not a promise.
    offline: async ({ q, limit }, call) => (await searchPatients(q, limit, call)).map(patientRow),
    online: async ({ q, limit }, call) => (await searchOnline(q, limit, call)).map(patientRow),
  }),
  'agenda-patients-with-appointments': agendaCall('GET calendar/patients/with-appointments', {
    reads: ['agendaPatients', 'appointments'],
    offline: (_, { db }) => listPatientsWithAppointments(db),
    // The empty query asks for patients without narrowing by name. The 100 is fixed here and
    // doesn't pass through `limit`, so the ceiling of 50 doesn't apply.
    online: (_, call) => searchOnlinePatients(call, '', 100),
  }),
  'agenda-has-patients': agendaCall('GET calendar/has-patients', {
    reads: 'agendaPatients',
    // One row is enough to answer, so nothing is counted; without any row the result is
    // `undefined` and the answer is `false`.
    offline: (_, { db }) => db.get`SELECT 1 FROM calendar_temp_patients` !== undefined,
    // Only a literal `true` counts as having patients; any other answer is taken as `false`.
    online: async (_, call) => (await askOnlineAgenda(call, 'GET calendar/has-patients')) === true,
  }),
  'agenda-patient-history': agendaCall('GET calendar/patients/:source/:id/appointments', {
    reads: [...entries, 'agendaPatients'],
    input: { source: oneOf('patients', 'patients_temp'), id },
    // Offline, only temp patients have a history. The source 'patients', or an id that isn't
    // found, gives an empty history and no refusal.
    offline({ source, id }, { db }): PatientHistory {
      // This is `false` for the other source, without a lookup, and otherwise the patient if he is
      // found; the next line treats both misses alike.
      const patient = source === 'patients_temp' && findTempPatient(db, id);
      if (!patient) return { patient: null, appointments: [] };
      return { patient: candidateOf(patient), appointments: listPatientAppointments(db, id) };
    },
    online: (patient, call) => getOnlinePatientHistory(call, patient),
  }),
  'get-temp-patient': agendaCall('GET patients-temp/:id', {
    reads: 'agendaPatients',
    input: { id },
    offline: ({ id }, { db }) => getTempPatient(db, id),
    online: ({ id }, call) => getOnlineTempPatient(call, id),
  }),
  /** He gets a card as soon as his names and his number are known. */
  'add-temp-patient': agendaCall('POST patients-temp', {
    once: true,
    status: 201,
    input: {
      ...inputs.newTempPatient,
      doctenaPatientId: id.nullish().catch(null),
      confirmSameNumberOwner: flag.default(false),
    },
    // First settles the card, then creates the agenda's patient, then writes his id back to the
    // card. The online patient id has no use offline and is dropped.
    offline({ doctenaPatientId: _, confirmSameNumberOwner, ...typed }, call) {
      const { card, fields } = newPatientOf(typed);
      // There are three outcomes: the id of a card, `null` for a patient without one, or an object
      // that is itself the answer.
      const cardId = cardForAppointment(call, card, { confirmSameNumberOwner });
      // An object ends the call before a patient is created. The second test is needed because
      // `typeof null` is 'object' too: without it, a patient without a card would be answered with
      // `null` and never created.
      if (typeof cardId === 'object' && cardId) return cardId;
      // With card 12, the fields are completed from that card and the patient is linked to it.
      // With `null`, `withCard` returns the typed fields unchanged and he stays unlinked.
      const id = createTempPatient(call, withCard(call, fields, cardId), cardId);
      // The card points back to the patient, so this has to wait until his id exists.
      if (cardId) setPatientRemoteTempId(call.db, cardId, id);
      return id;
    },
    // Unlike offline, the order of steps is left to `addTempPatient`, which gets the card and a
    // function that creates the online patient.
    online({ doctenaPatientId, confirmSameNumberOwner, ...typed }, call) {
      const { card, fields } = newPatientOf(typed);
      // The card's id is a parameter because it isn't known yet at this point. The fields are
      // completed only when this runs, so they include what the card says by then.
      const create = (cardId: number | null) =>
        addOnlineTempPatient(call, withCard(call, fields, cardId), cardId, doctenaPatientId);
      return addTempPatient(call, card, create, { confirmSameNumberOwner });
    },
  }),
  'add-temp-patient-from-card': agendaCall('POST search/patients/create-from-local', {
    input: { localPatientId: id },
    offline({ localPatientId }, call): PatientOfCard {
      // The result is not used. The call stands first so that an error from it ends the request
      // before a patient is created.
      getPatient(call, localPatientId);
      // Offline, a patient from a card is always a temp patient, so `patientId` is `null`; the
      // type keeps this answer in line with the online one.
      return { patientId: null, tempPatientId: createTempPatientFromLocal(call, localPatientId) };
    },
    online({ localPatientId }, call) {
      getPatient(call, localPatientId);
      return onlinePatientOfCard(call, localPatientId);
    },
  }),
  'update-temp-patient': agendaCall('PUT patients-temp/:id', {
    input: { id, ...inputs.tempPatientColumns, external_patient_id: id.nullish() },
    // The link has three cases: left out, it stays as it is; `null` removes it; an id sets it.
    // Fields and link are changed in one transaction, so if the link fails, the fields aren't
    // changed either.
    offline: ({ id, external_patient_id: cardId, ...fields }, call) =>
      call.db.transaction(() => {
        // The typed fields are written before the link, so linking starts from the patient as he
        // was just edited.
        updateTempPatient(call, id, fields);
        if (cardId !== undefined) linkTempPatient(call, id, cardId);
        // Read again after both steps, since linking may have changed his fields too.
        return { success: true, patient: getTempPatient(call.db, id) };
      }),
    // These are separate requests that no transaction spans: when the link fails, the fields have
    // already been updated.
    async online({ id, external_patient_id: cardId, ...fields }, call) {
      // A request that only changes the link skips this update. `null` counts as a change, because
      // it empties a field; only `undefined` means that the field was left out.
      if (Object.values(fields).some((value) => value !== undefined))
        await updateOnlineTempPatient(call, id, fields);
      if (cardId !== undefined) await linkOnlineTempPatient(call, id, cardId);
      return { success: true, patient: await getOnlineTempPatient(call, id) };
    },
  }),
  'link-temp-patient': agendaCall('POST calendar/patients-temp/:id/link', {
    input: inputs.link,
    // Links to the given card or, without an id, to one that `takeOverCard` provides for the
    // number in `copyFromMatricule`. The answer names the card, as the caller may not have known
    // it.
    offline: ({ id, externalPatientId, options }, call) =>
      call.db.transaction(() => {
        // Taking over a card happens within the transaction, so it is undone if the link then
        // fails.
        const cardId = externalPatientId ?? takeOverCard(call, options?.copyFromMatricule ?? '').cardId;
        linkTempPatient(call, id, cardId, options?.verified);
        return { success: true, externalPatientId: cardId };
      }),
    async online({ id, externalPatientId, options }, call) {
      // The card comes first because the link needs its id. This step is local and finished before
      // the online request begins.
      const cardId = externalPatientId ?? takeOverCard(call, options?.copyFromMatricule ?? '').cardId;
      await linkOnlineTempPatient(call, id, cardId, { verified: options?.verified });
      return { success: true, externalPatientId: cardId };
    },
  }),
  'unlink-temp-patient': agendaCall('DELETE calendar/patients-temp/:id/link', {
    input: { id },
    // `null` as the card removes the link; the patient himself stays.
    offline: ({ id }, call) => linkTempPatient(call, id, null),
    online: ({ id }, call) => linkOnlineTempPatient(call, id, null),
  }),
  /** Invites a patient without an account to the patient app, with the appointment that was just booked. */
  'invite-temp-patient': agendaCall('POST calendar/patients-temp/:id/invite', {
    input: { id, appointmentId: id },
    // Invitations exist only online, so the offline agenda refuses whatever the input is.
    offline: () => refuse('agenda_not_set_up'),
    online: ({ id, appointmentId }, call) => inviteOnlineTempPatient(call, id, appointmentId),
  }),
  'agenda-card-links': agendaCall('GET calendar/dossier-links/:patientId', {
    reads: ['agendaPatients', 'appointments', 'patients'],
    input: { patientId: id },
    // Several patients of the agenda can share one card, so the answer is a list, each with his
    // own appointments. `blocked` and `familyRelations` are fixed values here: nothing is looked
    // up for them.
    offline: ({ patientId }, { db }) =>
      listTempPatientsOfCard(db, patientId).map((patient) => ({
        ...candidateOf(patient),
        blocked: false,
        familyRelations: [],
        appointments: listPatientAppointments(db, patient.id),
      })),
    online: ({ patientId }, call) => listOnlineCardLinks(call, patientId),
  }),
};

/**
 * The right that is required for changes to persons, working hours, exceptions and reasons. The
 * calls that only read them leave it out, as booking needs those lists too.
 */
const needs = 'settings.access';

/** For `withStored`: reads an entry as screens get it, in its list. */
const entryOf =
  <Entry extends { id: number }>(list: Operation<Record<never, never>, Entry[]>) =>
  async (wanted: { id: number }, call: Call) =>
    (await list.run({}, call)).find(({ id }) => id === wanted.id);

/**
 * Kept in a constant because it is used twice: as a call of its own and by `entryOf`, which runs
 * it with an empty input and picks one person by id. `agendaMode` is among the `reads` because
 * another mode means another source for the list.
 */
const persons = agendaCall('GET calendar/appointment-persons', {
  reads: ['agendaSetup', 'agendaMode'],
  offline: (_, call) => listPersons(call),
  online: (_, call) => listOnlinePersons(call),
});

const personCalls = {
  'agenda-persons': persons,
  'agenda-person': agendaCall('GET calendar/appointment-persons/:id', {
    reads: 'agendaSetup',
    input: { id },
    offline: ({ id }, call) => getPerson(call, id),
    online: ({ id }, call) => getOnlinePerson(call, id),
  }),
  'add-agenda-person': agendaCall('POST calendar/appointment-persons', {
    once: true,
    needs,
    input: inputs.newPerson,
    offline: (fields, call) => createPerson(call, fields),
    online: (fields, call) => createOnlinePerson(call, fields),
  }),
  'update-agenda-person': withStored(
    agendaCall('PUT calendar/appointment-persons/:id', {
      needs,
      input: { id, ...inputs.personChanges },
      // `withStored` is given `entryOf(persons)`, so the stored person is looked up in the list
      // and has the form that screens know. An id that the list doesn't contain gives `undefined`.
      offline: ({ id, ...changes }, call) => updatePerson(call, id, changes),
      online: ({ id, ...changes }, call) => updateOnlinePerson(call, id, changes),
    }),
    entryOf(persons),
  ),
  'delete-agenda-person': agendaCall('DELETE calendar/appointment-persons/:id', {
    needs,
    input: { id },
    offline: ({ id }, call) => deletePerson(call, id),
    online: ({ id }, call) => deleteOnlinePerson(call, id),
  }),

  'agenda-working-hours': agendaCall('GET calendar/persons/:person/working-hours', {
    reads: 'workingHours',
    input: { person },
    offline: ({ person }, { db }) => listWorkingHours(db, person),
    online: ({ person }, call) => onlineHours.list(call, person),
  }),
  'add-working-hours': agendaCall('POST calendar/persons/:person/working-hours', {
    once: true,
    needs,
    input: { person, ...inputs.hours },
    // `saveWorkingHours` serves both adding and updating. The input of this call has no `id` of
    // its own, while 'update-working-hours' adds one.
    offline: (hours, call) => saveWorkingHours(call, hours),
    online: (hours, call) => onlineHours.save(call, hours),
  }),
  'replace-working-hours': agendaCall('PUT calendar/persons/:person/working-hours', {
    needs,
    input: { person, hours: listOf(z.object(inputs.hours), 200) },
    // The entries don't name a person; he comes from the path and applies to the whole list.
    offline: ({ person, hours }, call) => replaceWorkingHours(call, person, hours),
    online: ({ person, hours }, call) => onlineHours.replace(call, person, hours),
  }),
  'update-working-hours': agendaCall('PUT calendar/persons/:person/working-hours/:id', {
    needs,
    input: { person, id, ...inputs.hours },
    offline: (hours, call) => saveWorkingHours(call, hours),
    online: (hours, call) => onlineHours.save(call, hours),
  }),
  'delete-working-hours': agendaCall('DELETE calendar/persons/:person/working-hours/:id', {
    needs,
    input: { person, id },
    // `place` holds both the person and the id, so the function knows whose hours are meant as
    // well as which.
    offline: (place, call) => deleteWorkingHours(call, place),
    online: (place, call) => onlineHours.remove(call, place),
  }),

  'agenda-hours-exceptions': agendaCall('GET calendar/persons/:person/working-hours-exceptions', {
    reads: 'workingHours',
    input: { person },
    offline: ({ person }, { db }) => listExceptions(db, person),
    online: ({ person }, call) => onlineExceptions.list(call, person),
  }),
  'add-hours-exception': agendaCall('POST calendar/persons/:person/working-hours-exceptions', {
    once: true,
    needs,
    input: { person, ...inputs.exception },
    // Exceptions follow the pattern of the working hours: one save function for new and existing
    // ones, told apart by the `id` in the update's input.
    offline: (exception, call) => saveException(call, exception),
    online: (exception, call) => onlineExceptions.save(call, exception),
  }),
  'update-hours-exception': agendaCall('PUT calendar/persons/:person/working-hours-exceptions/:id', {
    needs,
    input: { person, id, ...inputs.exception },
    offline: (exception, call) => saveException(call, exception),
    online: (exception, call) => onlineExceptions.save(call, exception),
  }),
  'delete-hours-exception': agendaCall('DELETE calendar/persons/:person/working-hours-exceptions/:id', {
    needs,
    input: { person, id },
    offline: (place, call) => deleteException(call, place),
    online: (place, call) => onlineExceptions.remove(call, place),
  }),
};

/**
 * A constant for the same reason as `persons`: 'update-agenda-reason' looks up the stored reason
 * in this list.
 */
const reasons = agendaCall('GET calendar/manage/doctor/appointment-reasons', {
  reads: 'agendaSetup',
  offline: (_, { db }) => listReasons(db),
  online: (_, call) => listOnlineReasons(call),
});

/**
 * Reasons and note types. Changing a reason takes the settings right; changing a note type
 * doesn't.
 */
const reasonCalls = {
  'agenda-person-reasons': agendaCall('GET calendar/search/appointment-reasons/person/:person', {
    reads: 'agendaSetup',
    input: { person },
    offline: ({ person }, { db }) => listPersonReasons(db, person),
    online: ({ person }, call) => listOnlinePersonReasons(call, person),
  }),
  'agenda-reasons': reasons,
  'add-agenda-reason': agendaCall('POST calendar/manage/doctor/appointment-reasons', {
    once: true,
    needs,
    input: inputs.newReason,
    offline: (reason, call) => createReason(call, reason),
    online: (reason, call) => createOnlineReason(call, reason),
  }),
  'update-agenda-reason': withStored(
    agendaCall('PUT calendar/manage/doctor/appointment-reasons/:id', {
      needs,
      input: { id, ...inputs.reasonChanges },
      // As with persons, the `id` is split off from the changes, and `entryOf(reasons)` finds the
      // stored entry.
      offline: ({ id, ...changes }, call) => updateReason(call, id, changes),
      online: ({ id, ...changes }, call) => updateOnlineReason(call, id, changes),
    }),
    entryOf(reasons),
  ),
  'delete-agenda-reason': agendaCall('DELETE calendar/manage/doctor/appointment-reasons/:id', {
    needs,
    input: { id },
    offline: ({ id }, call) => deleteReason(call, id),
    online: ({ id }, call) => deleteOnlineReason(call, id),
  }),

  // Note types are managed from the appointment editor, by whoever books.
  'agenda-note-types': agendaCall('GET calendar/manage/doctor/note-types', {
    reads: ['agendaSetup', 'agendaNotes'],
    offline: (_, { db }) => listNoteTypes(db),
    online: (_, call) => listOnlineNoteTypes(call),
  }),
  'add-note-type': agendaCall('POST calendar/manage/doctor/note-types', {
    once: true,
    input: inputs.newNoteType,
    // A new type and a changed one go through the same function offline; the update passes its
    // `id` along with the fields.
    offline: (type, call) => saveNoteType(call, type),
    online: (type, call) => createOnlineNoteType(call, type),
  }),
  'update-note-type': agendaCall('PUT calendar/manage/doctor/note-types/:id', {
    input: { id, ...inputs.noteTypeChanges },
    offline: (type, call) => saveNoteType(call, type),
    // Online, creating and updating are two functions, so here the `id` has to be separated from
    // the changes.
    online: ({ id, ...changes }, call) => updateOnlineNoteType(call, id, changes),
  }),
  'delete-note-type': agendaCall('DELETE calendar/manage/doctor/note-types/:id', {
    input: { id },
    offline: ({ id }, call) => deleteNoteType(call, id),
    online: ({ id }, call) => deleteOnlineNoteType(call, id),
  }),
};

/** The table of agenda calls: everything that the source of a doctor's agenda answers. */
export const agendaCalls = {
  ...appointmentCalls,
  ...patientCalls,
  ...personCalls,
  ...reasonCalls,
  ...videoCalls,
};
