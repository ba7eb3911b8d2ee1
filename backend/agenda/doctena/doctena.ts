/**
 * The outside booking platform of some persons. Only the online agenda talks to it, with a key that it keeps for each
 * person.
 */
import type { AppointmentStatus } from '#shared/agenda/appointment.ts';
import { hasDoctenaCalendar } from '#shared/agenda/persons.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { type PatientCard, resolveAppointmentPatientName } from '../../patients/patients.ts';
import { createWithoutKey } from '../online/create-without-key.ts';
import { Fields, readList } from '../online/fields.ts';
import { liveCardsOf } from '../online/live-cards.ts';
import { listNamesakes } from '../online/patients.ts';
import { askOnlineAgenda, hasStatus, unreadable } from '../online/request.ts';
import { getOnlinePerson } from '../online/setup.ts';

/** What an appointment at the platform is about. Times are ISO 8601 instants. */
export interface DoctenaBooking {
  /**
   * The person in the agenda, not at the platform. His record holds the platform's practice and
   * calendar ids.
   */
  personId: number;
  startDatetime: string;
  endDatetime: string;
  /**
   * Used only if `patientTempId` is missing or 0. With neither id, no patient is asked for.
   */
  patientId?: number | null;
  patientTempId?: number | null;
  /**
   * Wins over the name found for the patient, unless it is blank.
   */
  patientName?: string | null;
  visitReasonId?: number | null;
  /**
   * Sent as it stands. Missing or empty, it becomes 'CONFIRMED'.
   */
  status?: string;
}

/**
 * A change to an appointment that the platform already has. Times and status that are missing or
 * empty go out as null. The practice and calendar ids are not sent: they only take the place of
 * the person's own in the check and in the answer.
 */
export interface DoctenaChange {
  personId: number;
  doctenaAppointmentId: number;
  startDatetime?: string | null;
  endDatetime?: string | null;
  status?: string | null;
  doctenaPracticeId?: number | null;
  doctenaCalendarId?: number | null;
}

/** Books at the platform. A repeated `requestKey` answers the first booking. */
export async function createDoctenaAppointment(
  here: DoctorData,
  booking: DoctenaBooking,
  requestKey?: string,
) {
  const { doctenaAppointmentId, ...booked } = await createDoctenaStub(here, booking, requestKey);
  // The request has been answered by now, so this refusal does not mean that nothing was sent. A
  // caller that can go on without an id uses `createDoctenaStub`.
  if (!doctenaAppointmentId)
    refuse('agenda_service_refused', { error: 'Failed to create Doctena appointment' });
  return { ...booked, doctenaAppointmentId };
}

/** The same, where the platform may answer without an id. */
export async function createDoctenaStub(here: DoctorData, booking: DoctenaBooking, requestKey?: string) {
  const person = await getOnlinePerson(here, booking.personId);
  // The practice and calendar ids returned at the end are taken as present on the strength of this
  // check.
  if (!hasDoctenaCalendar(person)) refuse('doctena_not_set_up');
  const patient = await readPatient(here, booking);
  const names = resolveAppointmentPatientName(here.db, patient, patient.cardId);
  // Built before anything is sent, so a booking without a name ends here: a `patientName` of
  // blanks is trimmed to nothing, then the resolved name is tried, then the refusal follows. First
  // and last name come from the resolved names even when `patientName` is given.
  const json = {
    person_id: person.id,
    start_date: booking.startDatetime,
    end_date: booking.endDatetime,
    patient_name: booking.patientName?.trim() || names.patientName || refuse('doctena_names_missing'),
    patient_first_name: names.patientFirstName,
    patient_last_name: names.patientLastName,
    status: booking.status || 'CONFIRMED',
    visit_reason_id: booking.visitReasonId ?? null,
    doctena_patient_id: patient.doctenaPatientId,
    request_key: requestKey,
  };
  // With a key, a lost request may be sent again, since the key leads back to the first booking.
  // Without one, a second request could book twice, so the loss is told instead.
  const answer = new Fields(
    await askOnlineAgenda(here, 'POST doctena/appointments', {
      json,
      ifLost: requestKey ? 'repeat' : 'tell',
    }),
  );
  return {
    doctenaPracticeId: person.doctenaPracticeId!,
    doctenaCalendarId: person.doctenaCalendarId!,
    doctenaAppointmentId: answer.id('doctenaAppointmentId'),
    doctenaVisitReasonId: json.visit_reason_id,
  };
}

/**
 * Reads the patient from the online agenda and looks up his card here. `createDoctenaPatient` also
 * uses it, just to learn a namesake's id at the platform.
 */
async function readPatient(
  here: DoctorData,
  { patientId, patientTempId }: Pick<DoctenaBooking, 'patientId' | 'patientTempId'>,
) {
  // The temporary id wins: `patientId` 7 with `patientTempId` 12 reads patients-temp/12. If both
  // are null or 0, the path is falsy and no request is made.
  const path = patientTempId ? `patients-temp/${patientTempId}` : patientId && `patients/${patientId}`;
  const answer = path ? askOnlineAgenda(here, `GET ${path}`) : null;
  const from = new Fields(
    await answer?.catch((error) => {
      // After a 403 or 404 the handler returns undefined, as if no patient had been asked for, so
      // a booking can still go through under its `patientName`. Other errors stop it.
      if (!hasStatus(error, 403, 404)) throw error;
    }),
  );
  const names = {
    name: from.text('name'),
    surname: from.text('surname'),
    maidenName: from.text('maidenName'),
  };
  const holder = { ...names, matricule: from.text('matricule'), birthDate: from.day('birthDate') };
  const known = { patientId, patientTempId, externalPatientId: from.id('externalPatientId'), holder };
  // One patient goes into the card lookup, so the first entry of its result is his.
  return {
    ...names,
    cardId: (await liveCardsOf(here, [known]))[0]!,
    doctenaPatientId: from.id('doctenaPatientId'),
  };
}

export async function updateDoctenaAppointment(here: DoctorData, change: DoctenaChange) {
  const person = await getOnlinePerson(here, change.personId);
  // The ids in the change come first: with calendar 80 in the change and 72 at the person, 80 is
  // returned.
  const doctenaPracticeId = change.doctenaPracticeId ?? person.doctenaPracticeId;
  const doctenaCalendarId = change.doctenaCalendarId ?? person.doctenaCalendarId;
  // The key can come only from the person, so a disconnected person is refused even if the change
  // brings both ids.
  if (!doctenaPracticeId || !doctenaCalendarId || !person.hasDoctenaKey) refuse('doctena_not_set_up');
  const json = {
    person_id: person.id,
    start_date: change.startDatetime || null,
    end_date: change.endDatetime || null,
    status: change.status || null,
  };
  await askOnlineAgenda(here, `PATCH doctena/appointments/${change.doctenaAppointmentId}`, { json });
  return { doctenaAppointmentId: change.doctenaAppointmentId, doctenaPracticeId, doctenaCalendarId };
}

/** The platform knows no payment step, and one word for every cancellation. */
export function doctenaStatus(status: AppointmentStatus): string {
  // Statuses other than these three pass unchanged, such as 'approved' or 'finished'. The spelling
  // counts, capitals included, because the tests compare the words exactly.
  if (status === 'paying') return 'confirmed';
  return status === 'cancelled' || status === 'rejected' ? 'CANCELLED' : status;
}

/** Adds a patient at the platform and to the agenda. */
export async function createDoctenaPatient(
  here: DoctorData,
  { personId, patient }: { personId: number; patient: PatientCard & { lastName?: string | null } },
) {
  const person = await getOnlinePerson(here, personId);
  // A patient belongs to no calendar, so the practice and the key are enough here, while a change
  // to an appointment also needs the calendar.
  if (!person.doctenaPracticeId || !person.hasDoctenaKey) refuse('doctena_not_set_up');
  // Blank names become empty lists and vanish, so no stray space gets into the joined name:
  // 'Weber' with a maiden name of ' ' gives just 'Weber'.
  const family = [patient.surname, patient.maidenName].flatMap((name) => name?.trim() || []);
  // A given `lastName` wins. Otherwise surname and maiden name are joined: 'Weber' and 'Klein'
  // become 'Weber Klein'.
  const [firstName, lastName] = [patient.name?.trim(), patient.lastName?.trim() || family.join(' ')];
  if (!firstName || !lastName) refuse('doctena_names_missing');
  const json = {
    person_id: personId,
    first_name: firstName,
    last_name: lastName,
    title: patient.title || null,
    street: patient.address || null,
    postal_code: patient.postalCode || null,
    city: patient.city || null,
    country_code: patient.country || null,
    phone: patient.phone || null,
    email: patient.email || null,
    matricule: patient.matricule || null,
    birth_date: patient.birthDate || null,
    sex: patient.sex || null,
    insurance: patient.insurance || null,
  };
  // The search for namesakes is given the names under these two fields as well, since the request
  // has them only as `first_name` and `last_name`.
  const names = { surname: lastName, name: firstName };
  // The request carries no key by which a repetition could be recognised. Hence the two functions:
  // one lists patients like this one who are already there, the other creates him.
  const added = await createWithoutKey(here, json, {
    async listAlike() {
      const namesakes = await listNamesakes(here, { ...json, ...names });
      // The namesakes are read at the same time. One that answers 403 or 404 merely comes back
      // without an id, but another error fails the whole list.
      const read = namesakes.map(async ({ id }) => ({
        id,
        doctenaPatientId: (await readPatient(here, { patientTempId: id })).doctenaPatientId,
      }));
      // A namesake unknown to the platform cannot stand for the new patient, because the caller
      // needs an id there. With the check in `create`, this is why `added.doctenaPatientId` can be
      // taken as present.
      return (await Promise.all(read)).filter(({ doctenaPatientId }) => doctenaPatientId);
    },
    async create(ifLost) {
      const answer = new Fields(await askOnlineAgenda(here, 'POST doctena/patients', { json, ifLost }));
      // Announced before the ids are read, so the news goes out even if the answer turns out to
      // lack one.
      announce('agendaPatients', here.doctor);
      return {
        id: answer.id('tempPatientId') ?? unreadable(),
        doctenaPatientId: answer.id('doctenaPatientId') ?? unreadable(),
      };
    },
  });
  return {
    tempPatientId: added.id,
    doctenaPatientId: added.doctenaPatientId!,
    displayName: [...family, firstName].join(' '),
  };
}

/** Brings what was booked at the platform into the agenda. */
export async function syncDoctenaPerson(here: DoctorData, personId: number) {
  const answer = new Fields(
    await askOnlineAgenda(here, `POST doctena/sync/${personId}`, { ifLost: 'repeat' }),
  );
  // Sent before the flag and the counts are looked at, so also when `success` is false.
  announce('appointments', here.doctor, { person: personId });
  // A count that the answer leaves out is 0.
  const count = (name: string) => answer.number(name) ?? 0;
  return {
    success: answer.flag('success'),
    processed: count('processed'),
    created: count('created'),
    updated: count('updated'),
    failed: count('failed'),
  };
}

/** A place at the platform, under whichever name it comes. */
const placeReader =
  (...ids: string[]) =>
  (answer: unknown) => {
    const from = new Fields(answer);
    const id = from.id(...ids) ?? 0;
    // A place with id 71 and no name is called '#71'. Without an id either, it gets id 0 and the
    // name '#'.
    const name = from.text('name', 'title', 'practiceName', 'label') ?? (id ? `#${id}` : '#');
    return { id, name };
  };

/**
 * The key is passed in and not taken from a person, so the list can be had before a person is
 * connected.
 */
export const listDoctenaPractices = async (here: DoctorData, apiKey: string) =>
  readList(
    await askOnlineAgenda(here, 'POST doctena/fetch-practices', {
      json: { api_key: apiKey },
      ifLost: 'read',
    }),
    placeReader('id', 'practiceId', 'calendarId'),
  );

/**
 * `practiceId` is not among the accepted id names here, so that a practice's number is not
 * mistaken for its calendar's.
 */
export const listDoctenaCalendars = async (here: DoctorData, apiKey: string, practiceId: number) =>
  readList(
    await askOnlineAgenda(here, 'POST doctena/fetch-calendars', {
      json: { api_key: apiKey, practice_id: practiceId },
      ifLost: 'read',
    }),
    placeReader('id', 'calendarId'),
  );

export const listDoctenaVisitReasons = async (
  here: DoctorData,
  place: { practiceId: number; calendarId: number },
) => {
  // No key is passed, unlike in the two lists above. The place alone goes into the query, as text.
  const query = { practiceId: String(place.practiceId), calendarId: String(place.calendarId) };
  return readList(await askOnlineAgenda(here, 'GET doctena/visit-reasons', { query }), (answer) => {
    const from = new Fields(answer);
    return {
      id: from.id('id') ?? 0,
      doctenaVisitReasonId: from.id('doctenaVisitReasonId') ?? 0,
      doctenaPracticeId: from.id('doctenaPracticeId') ?? 0,
      doctenaCalendarId: from.id('doctenaCalendarId') ?? 0,
      name: from.text('name') ?? '',
      isDefault: from.flag('isDefault'),
    };
  });
};
