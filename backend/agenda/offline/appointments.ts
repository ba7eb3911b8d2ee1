import type { Appointment, LinkedAppointmentSummary } from '#shared/agenda/appointment.ts';
import { agendaPatientName } from '#shared/agenda/patients.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { requirePerson } from './persons.ts';
import { addMinutesDb } from './rows.ts';

/** Returns a person's appointments and notes that overlap the range, in every status, ordered by start. */
export function listPersonAppointmentsInRange(
  db: Database,
  person: number,
  from: string,
  to: string,
): Appointment[] {
  requirePerson(db, person);
  // Nothing that overlaps can start earlier than the longest entry lasts. That keeps the years before out of the scan.
  const longestDays = db.value<number | null>`
    SELECT max(julianday(end_at) - julianday(start_at)) FROM calendar_appointments`;
  const earliest = addMinutesDb(from, -Math.ceil((longestDays ?? 0) * 1440) - 1);
  return readAppointments(
    db,
    sql`link.person_id = ${person} AND a.start_at >= ${earliest} AND a.start_at < ${to} AND a.end_at > ${from}`,
  );
}

/** `person` and `practice` are for other programs. An offline agenda has no record of its practice. */
export function getAppointmentDetails(db: Database, id: number) {
  const [appointment] = readAppointments(db, sql`a.id = ${id}`);
  if (!appointment) return null;
  return {
    ...appointment,
    patientLanguage: appointment.patientLanguage || 'fr',
    person: { id: appointment.personId, full_name: appointment.personFullName },
    practice: { name: null, phone: null },
  };
}

/** An appointment that several persons share is listed once. */
export function listPatientAppointments(db: Database, tempPatientId: number): Appointment[] {
  const all = readAppointments(db, sql`a.patient_temp_id = ${tempPatientId}`);
  return all.filter(({ id }, index) => id !== all[index - 1]?.id);
}

const iso = (column: string) => sql`replace(a.${sql.named(column)}, ' ', 'T') || '.000Z'`;

/** CROSS JOIN fixes the order: starting from the person's links would read all his appointments ever. */
const withPersonAndReason = sql`calendar_appointments AS a
  CROSS JOIN calendar_appointment_persons AS link ON link.appointment_id = a.id
  CROSS JOIN calendar_persons AS person ON person.id = link.person_id
  LEFT JOIN calendar_reasons AS reason ON reason.id = a.appointment_reason_id`;

/** Each row is read as one JSON text, which is several times faster than building it column by column. */
const asJson = sql`json_object(
  'id', a.id, 'appointmentType', a.appointment_type, 'personId', person.id, 'personFullName', person.full_name,
  'startAt', ${iso('start_at')}, 'endAt', ${iso('end_at')},
  'createdAt', ${iso('created_at')}, 'updatedAt', ${iso('updated_at')},
  'appointmentStatus', a.appointment_status, 'queueNumber', a.queue_number,
  'appointmentReasonId', a.appointment_reason_id, 'reasonName', reason.reason_name,
  'eventColor', iif(a.appointment_type = 'note', type.color, reason.color),
  'doctorNote', a.doctor_note, 'patientNote', a.patient_note,
  'noteText', a.note_text, 'noteTypeId', a.note_type_id, 'noteTypeName', type.name,
  'patientSource', iif(p.id, 'patients_temp', NULL), 'patientId', NULL, 'patientTempId', p.id,
  'externalPatientId', (SELECT id FROM patients WHERE id = p.external_patient_id AND deleted_at IS NULL),
  'patientFullName', NULL, 'patientTitle', p.title,
  'patientFirstName', p.name, 'patientSurname', p.surname, 'patientMaidenName', p.maiden_name,
  'patientMatricule', p.matricule, 'patientBirthDate', p.birth_date, 'patientPhone', p.phone,
  'patientEmail', p.email, 'patientStreet', p.street, 'patientHouseNumber', p.house_number,
  'patientPostalCode', p.postal_code, 'patientCity', p.city, 'patientCountry', p.country,
  'patientInsurance', p.insurance, 'patientAdditionalInsurance', p.additional_insurance,
  'patientLanguage', p.language, 'patientPublicKey', NULL,
  'isInWaitingRoom', json('false'), 'doctenaPatientId', NULL, 'doctenaPatientNote', NULL,
  'doctenaReasonName', NULL, 'doctenaPracticeId', NULL, 'doctenaCalendarId', NULL,
  'doctenaAppointmentId', NULL, 'doctenaVisitReasonId', NULL, 'videoSessionStatus', NULL,
  'parentId', a.parent_id, 'parentAppointment', NULL, 'childAppointments', json_array())`;

function readAppointments(db: Database, condition: Sql): Appointment[] {
  const found = db.all<{ json: string }>`
    SELECT ${asJson} AS json FROM ${withPersonAndReason}
      LEFT JOIN calendar_note_types AS type ON type.id = a.note_type_id
      LEFT JOIN calendar_temp_patients AS p ON p.id = a.patient_temp_id
    WHERE ${condition} ORDER BY a.start_at, a.id, person.id`.map(({ json }): Appointment => JSON.parse(json));

  const children = listLinked(db, sql`a.parent_id IN ${sql.list(found.map(({ id }) => id))}`);
  const parents = listLinked(db, sql`a.id IN ${sql.list(found.flatMap(({ parentId }) => parentId ?? []))}`);
  for (const each of found) {
    each.patientFullName = agendaPatientName(
      each.patientSurname,
      each.patientFirstName,
      each.patientMaidenName,
    );
    each.childAppointments = children.filter(({ parentId }) => parentId === each.id);
    each.parentAppointment = parents.find(({ id }) => id === each.parentId) ?? null;
  }
  return found;
}

const listLinked = (db: Database, condition: Sql) =>
  db.all<LinkedAppointmentSummary & { parentId: number | null }>`
    SELECT a.id, a.parent_id AS parentId, person.id AS personId, person.full_name AS personFullName,
      reason.reason_name AS reasonName, ${iso('start_at')} AS startAt, ${iso('end_at')} AS endAt,
      a.appointment_status AS status
    FROM ${withPersonAndReason} WHERE ${condition} ORDER BY a.start_at, a.id, person.id`;
