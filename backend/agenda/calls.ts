import { z } from 'zod';
import { count, listOf, oneOf, rowId, shortText } from '../core/fields.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { addTempPatient, getPatient } from '../patients/patients.ts';
import { agendaCall } from './agenda-call.ts';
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
  fieldsOfCard,
  findTempPatient,
  getTempPatient,
  linkTempPatient,
  listTempPatientsOfCard,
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

const id = rowId;
const person = rowId;
/** An appointment shows the names and colours of its person, reason and note type. */
const entries = ['appointments', 'agendaSetup'] as const;
const limit = (fallback: number) => count(fallback).transform((asked) => Math.min(asked || fallback, 50));

const searchPatients = (query: string, most: number, { db }: Call) =>
  withLocalCards(db, searchTempPatients(db, query.trim(), most), query, most);

const appointmentCalls = {
  'agenda-appointments': agendaCall('GET calendar/appointments/person/:person', {
    reads: entries,
    input: inputs.range,
    offline: ({ person, from, to }, { db }) => listPersonAppointmentsInRange(db, person, from, to),
  }),
  'agenda-first-visits': agendaCall('GET calendar/appointments/person/:person/first-visits', {
    reads: 'appointments',
    input: inputs.range,
    offline: ({ person, from, to }, call) =>
      firstVisitMarks(call, listPersonAppointmentsInRange(call.db, person, from, to)),
  }),
  'agenda-card-matches': agendaCall('GET calendar/appointments/person/:person/card-matches', {
    reads: ['appointments', 'patients'],
    input: inputs.range,
    offline: ({ person, from, to }, call) =>
      cardMatches(call, listPersonAppointmentsInRange(call.db, person, from, to)),
  }),
  'agenda-appointment': agendaCall('GET calendar/appointments/:id', {
    reads: entries,
    input: { id },
    offline: ({ id }, { db }) => getAppointmentDetails(db, id),
  }),
  'book-appointment': agendaCall('POST calendar/book-appointment', {
    input: inputs.booking,
    offline: (booking, call) => bookAppointment(call, booking),
  }),
  'update-appointment': agendaCall('PUT calendar/appointments/:id', {
    input: { id, ...inputs.appointmentChanges },
    offline: ({ id, ...changes }, call) => updateAppointment(call, id, changes),
  }),
  'store-appointment-patient': agendaCall('POST calendar/appointments/store-patient', {
    input: {
      appointmentId: id,
      patientId: z.null().optional(),
      patientTempId: id.nullish(),
      doctorNote: inputs.appointmentChanges.doctor_note,
      doctenaPatientNote: inputs.appointmentChanges.patient_note,
    },
    offline: ({ appointmentId, patientTempId, doctorNote, doctenaPatientNote }, call) =>
      updateAppointment(call, appointmentId, {
        patient_temp_id: patientTempId,
        doctor_note: doctorNote,
        patient_note: doctenaPatientNote,
      }),
  }),
  'delete-agenda-note': agendaCall('DELETE calendar/notes/:id', {
    input: { id },
    offline: ({ id }, call) => deleteNote(call, id),
  }),
};

const patientCalls = {
  'search-agenda-patients': agendaCall('GET calendar/patients/search', {
    reads: ['agendaPatients', 'patients'],
    input: { query: shortText.default(''), limit: limit(20) },
    offline: ({ query, limit }, call) => searchPatients(query, limit, call),
  }),
  /** The same search with the field names that other programs read. */
  'search-agenda-patient-rows': agendaCall('GET search/patients', {
    input: { q: shortText.default(''), limit: limit(50) },
    offline: async ({ q, limit }, call) =>
      (await searchPatients(q, limit, call)).map(
        ({ source, id, name, surname, matricule, email, ...hit }) => ({
          ...{ source, id, name, surname, matricule, email },
          maiden_name: hit.maidenName,
          display_name: hit.displayName,
          has_public_key: hit.hasPublicKey,
          external_patient_id: hit.externalPatientId,
        }),
      ),
  }),
  'agenda-patients-with-appointments': agendaCall('GET calendar/patients/with-appointments', {
    reads: ['agendaPatients', 'appointments'],
    offline: (_, { db }) => listPatientsWithAppointments(db),
  }),
  'agenda-has-patients': agendaCall('GET calendar/has-patients', {
    reads: 'agendaPatients',
    offline: (_, { db }) => db.get`SELECT 1 FROM calendar_temp_patients` !== undefined,
  }),
  'agenda-patient-history': agendaCall('GET calendar/patients/:source/:id/appointments', {
    reads: [...entries, 'agendaPatients'],
    input: { source: oneOf('patients', 'patients_temp'), id },
    offline({ source, id }, { db }) {
      const patient = source === 'patients_temp' && findTempPatient(db, id);
      if (!patient) return { patient: null, appointments: [] };
      return { patient: candidateOf(patient), appointments: listPatientAppointments(db, id) };
    },
  }),
  'get-temp-patient': agendaCall('GET patients-temp/:id', {
    reads: 'agendaPatients',
    input: { id },
    offline: ({ id }, { db }) => getTempPatient(db, id),
  }),
  'add-temp-patient': agendaCall('POST patients-temp', {
    status: 201,
    input: inputs.newTempPatient,
    offline({ language, ...typed }, call) {
      const card = { ...typed, matricule: typed.matricule?.replace(/\s/g, '') };
      if (!card.surname && !card.name) refuse('invalid_input', { field: 'surname' });
      return addTempPatient(call, card, async (cardId) =>
        createTempPatient(call, { ...fieldsOfCard(card), language }, cardId),
      );
    },
  }),
  'add-temp-patient-from-card': agendaCall('POST search/patients/create-from-local', {
    input: { localPatientId: id },
    offline({ localPatientId }, call) {
      getPatient(call, localPatientId);
      return { tempPatientId: createTempPatientFromLocal(call, localPatientId) };
    },
  }),
  'update-temp-patient': agendaCall('PUT patients-temp/:id', {
    input: { id, ...inputs.tempPatientColumns, external_patient_id: id.nullish() },
    offline: ({ id, external_patient_id: cardId, ...fields }, call) =>
      call.db.transaction(() => {
        updateTempPatient(call, id, fields);
        if (cardId !== undefined) linkTempPatient(call, id, cardId);
        return { success: true, patient: getTempPatient(call.db, id) };
      }),
  }),
  'link-temp-patient': agendaCall('POST calendar/patients-temp/:id/link', {
    input: inputs.link,
    offline: ({ id, externalPatientId, options }, call) =>
      call.db.transaction(() => {
        const cardId = externalPatientId ?? takeOverCard(call, options?.copyFromMatricule ?? '');
        linkTempPatient(call, id, cardId);
        return { success: true, externalPatientId: cardId };
      }),
  }),
  'unlink-temp-patient': agendaCall('DELETE calendar/patients-temp/:id/link', {
    input: { id },
    offline: ({ id }, call) => linkTempPatient(call, id, null),
  }),
  'agenda-card-links': agendaCall('GET calendar/dossier-links/:patientId', {
    reads: ['agendaPatients', 'appointments'],
    input: { patientId: id },
    offline: ({ patientId }, { db }) =>
      listTempPatientsOfCard(db, patientId).map((patient) => ({
        ...candidateOf(patient),
        appointments: listPatientAppointments(db, patient.id),
      })),
  }),
};

const needs = 'settings.access';

const personCalls = {
  'agenda-persons': agendaCall('GET calendar/appointment-persons', {
    reads: ['agendaSetup', 'agendaMode'],
    offline: (_, call) => listPersons(call),
  }),
  'agenda-person': agendaCall('GET calendar/appointment-persons/:id', {
    reads: 'agendaSetup',
    input: { id },
    offline: ({ id }, call) => getPerson(call, id),
  }),
  'add-agenda-person': agendaCall('POST calendar/appointment-persons', {
    needs,
    input: inputs.newPerson,
    offline: (fields, call) => createPerson(call, fields),
  }),
  'update-agenda-person': agendaCall('PUT calendar/appointment-persons/:id', {
    needs,
    input: { id, ...inputs.personChanges },
    offline: ({ id, ...changes }, call) => updatePerson(call, id, changes),
  }),
  'delete-agenda-person': agendaCall('DELETE calendar/appointment-persons/:id', {
    needs,
    input: { id },
    offline: ({ id }, call) => deletePerson(call, id),
  }),

  'agenda-working-hours': agendaCall('GET calendar/persons/:person/working-hours', {
    reads: 'workingHours',
    input: { person },
    offline: ({ person }, { db }) => listWorkingHours(db, person),
  }),
  'add-working-hours': agendaCall('POST calendar/persons/:person/working-hours', {
    needs,
    input: { person, ...inputs.hours },
    offline: (hours, call) => saveWorkingHours(call, hours),
  }),
  'replace-working-hours': agendaCall('PUT calendar/persons/:person/working-hours', {
    needs,
    input: { person, hours: listOf(z.object(inputs.hours), 200) },
    offline: ({ person, hours }, call) => replaceWorkingHours(call, person, hours),
  }),
  'update-working-hours': agendaCall('PUT calendar/persons/:person/working-hours/:id', {
    needs,
    input: { person, id, ...inputs.hours },
    offline: (hours, call) => saveWorkingHours(call, hours),
  }),
  'delete-working-hours': agendaCall('DELETE calendar/persons/:person/working-hours/:id', {
    needs,
    input: { person, id },
    offline: (place, call) => deleteWorkingHours(call, place),
  }),

  'agenda-hours-exceptions': agendaCall('GET calendar/persons/:person/working-hours-exceptions', {
    reads: 'workingHours',
    input: { person },
    offline: ({ person }, { db }) => listExceptions(db, person),
  }),
  'add-hours-exception': agendaCall('POST calendar/persons/:person/working-hours-exceptions', {
    needs,
    input: { person, ...inputs.exception },
    offline: (exception, call) => saveException(call, exception),
  }),
  'update-hours-exception': agendaCall('PUT calendar/persons/:person/working-hours-exceptions/:id', {
    needs,
    input: { person, id, ...inputs.exception },
    offline: (exception, call) => saveException(call, exception),
  }),
  'delete-hours-exception': agendaCall('DELETE calendar/persons/:person/working-hours-exceptions/:id', {
    needs,
    input: { person, id },
    offline: (place, call) => deleteException(call, place),
  }),
};

const reasonCalls = {
  'agenda-person-reasons': agendaCall('GET calendar/search/appointment-reasons/person/:person', {
    reads: 'agendaSetup',
    input: { person },
    offline: ({ person }, { db }) => listPersonReasons(db, person),
  }),
  'agenda-reasons': agendaCall('GET calendar/manage/doctor/appointment-reasons', {
    reads: 'agendaSetup',
    offline: (_, { db }) => listReasons(db),
  }),
  'add-agenda-reason': agendaCall('POST calendar/manage/doctor/appointment-reasons', {
    needs,
    input: inputs.newReason,
    offline: (reason, call) => createReason(call, reason),
  }),
  'update-agenda-reason': agendaCall('PUT calendar/manage/doctor/appointment-reasons/:id', {
    needs,
    input: { id, ...inputs.reasonChanges },
    offline: ({ id, ...changes }, call) => updateReason(call, id, changes),
  }),
  'delete-agenda-reason': agendaCall('DELETE calendar/manage/doctor/appointment-reasons/:id', {
    needs,
    input: { id },
    offline: ({ id }, call) => deleteReason(call, id),
  }),

  // Note types are managed from the appointment editor, by whoever books.
  'agenda-note-types': agendaCall('GET calendar/manage/doctor/note-types', {
    reads: ['agendaSetup', 'agendaNotes'],
    offline: (_, { db }) => listNoteTypes(db),
  }),
  'add-note-type': agendaCall('POST calendar/manage/doctor/note-types', {
    input: inputs.newNoteType,
    offline: (type, call) => saveNoteType(call, type),
  }),
  'update-note-type': agendaCall('PUT calendar/manage/doctor/note-types/:id', {
    input: { id, ...inputs.noteTypeChanges },
    offline: (type, call) => saveNoteType(call, type),
  }),
  'delete-note-type': agendaCall('DELETE calendar/manage/doctor/note-types/:id', {
    input: { id },
    offline: ({ id }, call) => deleteNoteType(call, id),
  }),
};

/** The table of agenda calls: everything that the source of a doctor's agenda answers. */
export const agendaCalls = { ...appointmentCalls, ...patientCalls, ...personCalls, ...reasonCalls };
