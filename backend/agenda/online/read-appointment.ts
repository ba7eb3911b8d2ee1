/*
 * Turns the online agenda's loosely shaped answers into the shared appointment types, and the
 * answer to a booking into its id. Fields does the lookup of single values, and the code here
 * decides what is required, what gets a default and which alternative place is tried. A record
 * that can't be identified reads as null, so a list reader can leave it out, while a booking
 * without an id is refused. Nothing is kept between calls.
 */
import {
  type Appointment,
  type AppointmentStatus,
  appointmentStatuses,
  type LinkedAppointmentSummary,
} from '#shared/agenda/appointment.ts';
import { agendaPatientName } from '#shared/agenda/patients.ts';
import { encodeReasonName } from '#shared/agenda/reasons.ts';
import { isObject } from '#shared/json.ts';
import { Fields, readList } from './fields.ts';
import { unreadable } from './request.ts';

/** Reads an appointment or a note. One without an id or a time can't be shown, and reads as null. */
export function readAppointment(answer: unknown): Appointment | null {
  const from = new Fields(answer);
  // An id of 0 counts as missing in the check below, like null.
  const id = from.id('externalId', 'id');
  const [startAt, endAt] = [from.instant('startAt'), from.instant('endAt')];
  if (!id || !startAt || !endAt) return null;

  // In a patient's history, an appointment lists its persons, and its type shows only by the reason.
  const type = from.text('appointmentType') ?? (from.text('doctenaReasonName') && 'doctena');
  // A single person wins over the list, of which only the first entry is used. If neither has one,
  // the appointment still reads, with personId 0 and an empty personFullName.
  const person = new Fields(from.value('person') ?? from.list('appointmentPersons')[0]);
  const source = from.text('patientSource');
  // Read ahead because the full name is composed from them. That needs both a surname and a first
  // name; with just one of the two, patientFullName is taken as the service sent it.
  const [surname, firstName, maidenName] = [
    from.text('patientSurname'),
    from.text('patientFirstName'),
    from.text('patientMaidenName'),
  ];
  const parent = from.value('parentAppointment');
  const children = readList(from.value('childAppointments'), readLinked);
  // The single child is looked at only if the list gave none, so a child sent in both forms
  // doesn't appear twice.
  const onlyChild = children.length ? null : readLinked(from.value('childAppointment'));
  // An entry without appointmentType but with a doctenaReasonName gets the type 'doctena'. Any
  // type other than 'note' and 'doctena', or none at all, becomes the default one.
  return {
    id,
    appointmentType: type === 'note' || type === 'doctena' ? type : 'Arvelo',
    personId: person.id('id') ?? 0,
    personFullName: person.text('fullName') ?? '',
    startAt,
    endAt,
    createdAt: from.instant('createdAt') ?? '',
    updatedAt: from.instant('updatedAt') ?? '',
    appointmentStatus: readStatus(from),
    queueNumber: from.number('queueNumber') ?? 0,
    appointmentReasonId: from.id('appointmentReasonId'),
    reasonName: readReasonName(from),
    eventColor: from.color('eventColor'),
    doctorNote: from.text('doctorNote'),
    patientNote: from.text('patientNote', 'patientNotes'),
    noteText: from.text('noteText'),
    noteTypeId: from.id('noteTypeId'),
    noteTypeName: from.text('noteTypeName'),

    patientSource: source === 'patients' || source === 'patients_temp' ? source : null,
    patientId: from.id('patientId'),
    patientTempId: from.id('patientTempId'),
    externalPatientId: from.id('externalPatientId'),
    patientFullName:
      (surname && firstName && agendaPatientName(surname, firstName, maidenName)) ||
      from.text('patientFullName'),
    patientTitle: from.text('patientTitle'),
    patientFirstName: firstName,
    patientSurname: surname,
    patientMaidenName: maidenName,
    patientMatricule: from.text('patientMatricule'),
    patientBirthDate: from.day('patientBirthDate'),
    patientPhone: from.text('patientPhone'),
    patientEmail: from.text('patientEmail'),
    patientStreet: from.text('patientStreet'),
    patientHouseNumber: from.text('patientHouseNumber'),
    patientPostalCode: from.text('patientPostalCode'),
    patientCity: from.text('patientCity'),
    patientCountry: from.text('patientCountry'),
    patientInsurance: from.text('patientInsurance'),
    patientAdditionalInsurance: from.text('patientAdditionalInsurance'),
    patientLanguage: from.text('patientLanguage'),
    patientPublicKey: from.text('patientPublicKey'),

    isInWaitingRoom: from.flag('isInWaitingRoom', 'waitingRoom'),
    doctenaPatientId: from.id('doctenaPatientId'),
    doctenaPatientNote: from.text('doctenaPatientNote', 'patientNotes'),
    doctenaReasonName: from.text('doctenaReasonName'),
    doctenaPracticeId: from.id('doctenaPracticeId'),
    doctenaCalendarId: from.id('doctenaCalendarId'),
    doctenaAppointmentId: from.id('doctenaAppointmentId'),
    doctenaVisitReasonId: from.id('doctenaVisitReasonId'),
    videoSessionStatus: from.text('videoSessionStatus'),

    parentId: from.id('parentId'),
    parentAppointment: readLinked(parent),
    childAppointments: onlyChild ? [onlyChild] : children,
  };
}

export interface Booked {
  appointmentId: number;
  /** The request key was known, and nothing more was booked. */
  repeated: boolean;
}

export function readBooked(answer: unknown): Booked {
  const from = new Fields(answer);
  // The id may stand at the top or inside a nested appointment. If it is in neither place,
  // unreadable() throws service_outcome_unknown, because the booking may have been made although
  // its answer can't be used.
  return {
    appointmentId: from.id('appointmentId', 'id') ?? from.of('appointment').id('id') ?? unreadable(),
    repeated: from.flag('repeated'),
  };
}

function readLinked(answer: unknown): LinkedAppointmentSummary | null {
  // A missing parent or child arrives here as well and simply gives null.
  if (!isObject(answer)) return null;
  const from = new Fields(answer);
  const id = from.id('externalId', 'id');
  // Only the id is required here. Unlike in readAppointment, missing times become empty strings,
  // so users of a summary must expect those.
  if (!id) return null;
  const person = from.of('person');
  return {
    id,
    personId: person.id('id') ?? 0,
    personFullName: person.text('fullName') ?? '',
    reasonName: readReasonName(from),
    startAt: from.instant('startAt') ?? '',
    endAt: from.instant('endAt') ?? '',
    status: readStatus(from),
  };
}

function readStatus(from: Fields): AppointmentStatus {
  const status = from.text('appointmentStatus', 'status');
  // A missing status, or one that isn't in appointmentStatuses, counts as 'approved'.
  return appointmentStatuses.find((known) => known === status) ?? 'approved';
}

function readReasonName(from: Fields): string | null {
  const name = from.value('reasonName');
  // A plain string is kept as it came, except that an empty one becomes null.
  if (typeof name === 'string') return name || null;
  // A name with translations is packed into one string, since the appointment types hold the
  // reason's name as text.
  return name ? encodeReasonName(from.translated('reasonName')) : null;
}
