/*
 * Answers requests about appointments, notes and patients, and adds the setup routes to its own.
 * Rows refer to each other by id, and the answer functions join persons, reasons, note types and
 * patients to them for each request. Booking and changing go through `addAppointment` and
 * `changeAppointment`, which also publish an event for each person concerned, so other callers of
 * these functions cause the same events as the routes. Patients are either rows that belong to one
 * doctor or accounts of the patient app, and both are brought to the field names of
 * `emptyPatient`.
 */
import { json } from '../harness.ts';
import { agendaSetupRoutes, idOf, ownRow } from './agenda-setup.ts';
import type { AgendaRow, AppAccount, Backend, RegisteredDoctor } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

/** Appointments, notes and their patients. Dates and names are answered in snake_case, with the patient's data beside. */
export function agendaRoutes(backend: Backend): Routes {
  const { agenda, accounts } = backend;

  const routes: Routes = {
    'GET /appointments/person/:id'({ url, params }, doctor) {
      const person = ownRow(agenda.persons, params.id, doctor!);
      const [from, to] = ['from', 'to'].map((name) => Date.parse(url.searchParams.get(name) ?? ''));
      if (!person) return refusal(404, 'Appointment person not found', 'person_not_found');
      // `Date.parse` gives NaN for a missing or unreadable date, and no comparison with NaN is
      // true. The one negated test therefore covers missing, unreadable and reversed limits.
      if (!(from! < to!)) return refusal(400, 'from and to are required');
      // Finds whatever overlaps the window and not just what starts in it. An appointment from
      // 9:00 to 9:30 is in a window that opens at 9:15, but not in one that opens at 9:30.
      // Cancelled ones are included.
      const found = agenda.appointments.filter(
        (row) =>
          row.person_ids.includes(person.id) &&
          Date.parse(row.start_at) < to! &&
          Date.parse(row.end_at) > from!,
      );
      // Appointments that start together are ordered by id, so the answer has the same order each
      // time.
      found.sort((one, other) => Date.parse(one.start_at) - Date.parse(other.start_at) || one.id - other.id);
      // The person asked for is passed on, so an appointment with several persons names this one
      // and not its first.
      return json(found.map((row) => appointmentAnswer(backend, row, person)));
    },
    'GET /appointments/patient/:source/:id'({ params }, doctor) {
      // Any source other than "patients" is taken to mean the doctor's own patients without the
      // app.
      const column = params.source === 'patients' ? 'patient_id' : 'patient_temp_id';
      const found = agenda.appointments.filter(
        (row) => row.doctorId === doctor!.id && row[column] === idOf(params.id),
      );
      return json(found.map((row) => historyAnswer(backend, row)));
    },
    'GET /appointments/:id'({ params }, doctor) {
      const row = ownRow(agenda.appointments, params.id, doctor!);
      if (!row) return refusal(404, 'Appointment not found', 'not_found');
      // All doctors opened by `openAgenda` share the first practice, so it is the one named here.
      // Without any, name and phone are null.
      const practice = agenda.practices[0];
      return json({
        ...appointmentAnswer(backend, row),
        practice: { name: practice?.name ?? null, phone: practice?.phone ?? null },
      });
    },

    /** A request key that is known books nothing more. */
    'POST /book-appointment'(request, doctor) {
      const sent = bodyOf(request);
      // This comes before all checks, so a client that lost the answer can repeat its request and
      // gets the first booking's id. A request without a key is booked each time.
      const known = sent.requestKey && agenda.appointments.find((row) => row.request_key === sent.requestKey);
      if (known) return json({ success: true, appointmentId: known.id, repeated: true });
      // A single `personId` is wrapped in a list, so the rest deals with one form only.
      const personIds: number[] = sent.personIds ?? [sent.personId];
      const isNote = sent.appointmentType === 'note';
      if (!personIds.length || personIds.some((id) => !ownRow(agenda.persons, id, doctor!)))
        return refusal(404, 'Appointment person not found', 'person_not_found');
      // Also refuses dates that are missing or can't be read, since a comparison with NaN is
      // false.
      if (!(Date.parse(sent.startDatetime) < Date.parse(sent.endDatetime)))
        return refusal(400, 'startDatetime and endDatetime are required', 'invalid_time');
      // A note needs a type and no patient. An appointment needs a patient of either kind.
      if (isNote ? !sent.noteTypeId : !sent.patientId && !sent.patientTempId)
        return refusal(400, isNote ? 'noteTypeId is required' : 'A patient is required');
      // The names are those of the stored fields, because `missingReference` looks them up by name
      // and puts them in its refusal.
      const missing = missingReference(backend, doctor!, {
        patient_temp_id: sent.patientTempId,
        patient_id: sent.patientId,
        appointment_reason_id: sent.reasonId,
        note_type_id: sent.noteTypeId,
        parent_id: sent.parentId,
      });
      if (missing) return missing;
      // Fields that weren't sent are undefined here and are dropped by `addAppointment`, so the
      // defaults stay: without a status the appointment is "approved". A note is "busy" whatever
      // was sent.
      const row = addAppointment(backend, doctor!, {
        person_ids: personIds,
        request_key: sent.requestKey,
        appointment_type: sent.appointmentType,
        appointment_status: isNote ? 'busy' : sent.appointmentStatus,
        start_at: sent.startDatetime,
        end_at: sent.endDatetime,
        appointment_reason_id: sent.reasonId,
        patient_id: sent.patientId,
        patient_temp_id: sent.patientTempId,
        doctor_note: sent.doctorNote,
        note_text: sent.noteText,
        note_type_id: sent.noteTypeId,
        parent_id: sent.parentId,
        doctena_practice_id: sent.doctenaPracticeId,
        doctena_calendar_id: sent.doctenaCalendarId,
        doctena_appointment_id: sent.doctenaAppointmentId,
        doctena_visit_reason_id: sent.doctenaVisitReasonId,
      });
      return json({ success: true, appointmentId: row.id });
    },
    'PUT /appointments/:id'(request, doctor) {
      const row = ownRow(agenda.appointments, request.params.id, doctor!);
      if (!row) return refusal(404, 'Appointment not found', 'not_found');
      // `emptyAppointment` serves as the list of fields that may be changed here. Others, such as
      // `id`, `person_ids` or `request_key`, are ignored without an error.
      const changes = Object.fromEntries(
        Object.entries(bodyOf(request)).filter(([name]) => name in emptyAppointment),
      );
      const missing = missingReference(backend, doctor!, changes);
      if (missing) return missing;
      // The stored times fill in what wasn't sent. With 10:00 to 10:30 stored, a lone `end_at` of
      // 9:45 is refused, as it would lie before the start.
      const { start_at, end_at } = { ...row, ...changes };
      if (!(Date.parse(start_at) < Date.parse(end_at)))
        return refusal(400, 'The end must be after the start', 'invalid_time');
      // Notes, and only notes, are "busy". A note can't be given another status, and an
      // appointment can't become "busy".
      if ('appointment_status' in changes && (changes.appointment_status === 'busy') !== isNote(row))
        return refusal(400, 'Invalid status');
      changeAppointment(backend, row, changes);
      return json({ success: true });
    },
    'PUT /appointments/:id/person'(request, doctor) {
      const row = ownRow(agenda.appointments, request.params.id, doctor!);
      const sent = bodyOf(request);
      const key = request.headers['x-target-doctor-secret-pubkey'];
      // The header names another doctor by his key. Without it the move stays among the doctor's
      // own persons, and an unknown key leaves no target and ends in 404 below.
      const target = key ? backend.doctors.find((each) => each.secretPublicKey === key) : doctor;
      // The optional access covers a missing row too, so from here on the row exists. A cancelled
      // or rejected one is answered as if it weren't there.
      if (!row?.person_ids.includes(sent.from_person_id) || isCancelled(row))
        return refusal(404, 'Appointment not found', 'not_found');
      if (!target || !ownRow(agenda.persons, sent.person_id, target))
        return refusal(404, 'Target person not found', 'target_person_not_found');
      if (!['approved', 'waiting', 'busy'].includes(row.appointment_status))
        return refusal(409, 'This status cannot be moved', 'status_not_movable');
      // Replacing one person by another who is listed already would put the same id into
      // `person_ids` twice.
      if (row.person_ids.includes(sent.person_id))
        return refusal(409, 'Already assigned', 'already_assigned');
      const crossDoctor = target.id !== doctor!.id;
      if (crossDoctor && isNote(row)) return refusal(409, 'Notes stay', 'note_other_doctor');
      // Parents and children must belong to the same doctor, as `missingReference` demands, so
      // moving one of them to another doctor would break the link.
      if (crossDoctor && (row.parent_id || agenda.appointments.some(({ parent_id }) => parent_id === row.id)))
        return refusal(409, 'Linked appointments stay', 'linked_appointments');
      // A reason belongs to one doctor, so it is lost on the way to another unless the request
      // names a new one. Within the same doctor it is kept, and null counts as not sent.
      const reason = sent.appointment_reason_id ?? (crossDoctor ? null : row.appointment_reason_id);
      const offered = agenda.reasons.find(({ id }) => id === reason)?.personIds;
      // Tested only if the request has the field. A reason that is merely kept isn't compared with
      // what the new person offers.
      if ('appointment_reason_id' in sent && reason && !offered?.includes(sent.person_id))
        return refusal(400, 'The person does not offer this reason', 'reason_not_available');
      // The source's windows must see the appointment leave, the target's must see it arrive.
      publish(backend, 'appointment_updated', row);
      // App accounts belong to no doctor, so `patient_id` can stay as it is. Only a patient
      // without the app needs a row at the target.
      const patient =
        crossDoctor && row.patient_temp_id ? copiedPatient(sent.patient_temp_id, row, target) : {};
      // The new person takes the old one's position: moving from 7 to 9 turns [4, 7] into [4, 9].
      // That matters because the first id stands for the appointment elsewhere. A new start must
      // come with its end, since both are written together.
      changeAppointment(backend, row, {
        doctorId: target.id,
        person_ids: row.person_ids.map((id: number) => (id === sent.from_person_id ? sent.person_id : id)),
        appointment_reason_id: reason,
        is_patient_told: sent.notify_patient,
        ...patient,
        ...(sent.start_at && { start_at: sent.start_at, end_at: sent.end_at }),
      });
      return json({ success: true, appointmentId: row.id });
    },
    'DELETE /notes/:id'({ params }, doctor) {
      // Only notes can be deleted. An appointment gets the same 404 as an unknown id.
      const row = ownRow(agenda.appointments, params.id, doctor!);
      if (!row || !isNote(row)) return refusal(404, 'Note not found', 'not_found');
      agenda.appointments.splice(agenda.appointments.indexOf(row), 1);
      // The row has left the table but still holds the doctor, persons and start that the event
      // needs. Whoever reloads on the event no longer finds the note.
      publish(backend, 'appointment_updated', row);
      return json({ success: true });
    },

    'GET /calendar/has-patients': (_, doctor) =>
      json(agenda.tempPatients.some(({ doctorId }) => doctorId === doctor!.id)),
    'GET /search/patients'({ url }, doctor) {
      // The query is folded like the text it is compared with, so case and accents don't matter.
      // Every word must occur, in any order.
      const words = fold(url.searchParams.get('q') ?? '').split(/\s+/);
      // The doctor's own patients come first, so the limit below cuts off app accounts before
      // them.
      const hits = [
        ...agenda.tempPatients
          .filter(({ doctorId }) => doctorId === doctor!.id)
          .map((row) => ({ source: 'patients_temp', ...row, has_public_key: false })),
        ...accounts.map((account) => ({
          source: 'patients',
          ...accountFields(account, doctor!.id),
          has_public_key: true,
        })),
      ].map((hit) => ({ ...hit, display_name: displayName(hit) }));
      const matches = hits.filter((hit) => {
        const { display_name, matricule, phone, email } = hit as Record<string, unknown>;
        // Joining the four fields lets one word match the name and another the phone number. Null
        // and undefined add no text to the join.
        const text = fold([display_name, matricule, phone, email].join(' '));
        return words.every((word) => text.includes(word));
      });
      // A limit that is missing, zero or not a number becomes 20.
      return json(matches.slice(0, Number(url.searchParams.get('limit')) || 20));
    },
    'GET /patients/:id'({ params }, doctor) {
      const account = accounts.find(({ id }) => id === idOf(params.id));
      // An account whose holder has left is answered exactly like one that never existed.
      if (!account || account.hasLeft) return refusal(403, 'No access to this patient');
      const fields = accountFields(account, doctor!.id);
      return json({ ...fields, display_name: displayName(fields) });
    },

    'GET /patients-temp/:id'({ params }, doctor) {
      const row = ownRow(agenda.tempPatients, params.id, doctor!);
      return row ? json({ ...row, display_name: displayName(row) }) : refusal(404, 'Patient not found');
    },
    'POST /patients-temp'(request, doctor) {
      const { id, doctena_patient_id } = addTempPatient(backend, doctor!, bodyOf(request));
      return json({ id, doctena_patient_id });
    },
    'PUT /patients-temp/:id'(request, doctor) {
      const row = ownRow(agenda.tempPatients, request.params.id, doctor!);
      if (!row) return refusal(404, 'Patient not found', 'not_found');
      // The id and the owner are written last, so the body can't move the row to another doctor.
      Object.assign(row, bodyOf(request), { id: row.id, doctorId: row.doctorId });
      return json({ success: true });
    },
    'POST /patients-temp/:id/link'(request, doctor) {
      const row = ownRow(agenda.tempPatients, request.params.id, doctor!);
      const { externalPatientId } = bodyOf(request);
      if (!row) return refusal(404, 'Patient not found', 'not_found');
      if (!externalPatientId) return refusal(400, 'externalPatientId is required');
      // Give a number here: the card lookup below compares strictly with a number and wouldn't
      // find the same digits stored as text.
      row.external_patient_id = externalPatientId;
      return json({ success: true });
    },
    /** One e-mail for each appointment, however often it is asked for. */
    'POST /patients-temp/:id/invite'(request, doctor) {
      const row = ownRow(agenda.tempPatients, request.params.id, doctor!);
      const visit = ownRow(agenda.appointments, bodyOf(request).appointmentId, doctor!);
      // The appointment must be for this very patient. The optional access makes a missing
      // appointment fail the same test.
      if (!row || visit?.patient_temp_id !== row.id)
        return refusal(404, 'Appointment not found', 'not_found');
      // A missing address is an ordinary answer with `success` false, not a refusal, so callers
      // have to look at that field.
      if (!row.email) return json({ success: false, errorMessage: 'The patient has no e-mail address' });
      // No event is published for this. The mark shows when the appointment is next answered,
      // since `appointmentAnswer` passes on fields like this one.
      visit.is_invited = true;
      return json({ success: true });
    },
    'DELETE /patients-temp/:id/link'({ params }, doctor) {
      const row = ownRow(agenda.tempPatients, params.id, doctor!);
      if (!row) return refusal(404, 'Patient not found', 'not_found');
      row.external_patient_id = null;
      return json({ success: true });
    },
    /** Everybody in the agenda who stands for a card, with or without the patient app. */
    'GET /calendar/dossier-links/:card'({ params }, doctor) {
      const card = idOf(params.card);
      const temp = agenda.tempPatients
        .filter((row) => row.doctorId === doctor!.id && row.external_patient_id === card)
        .map((row) => ({ ...row, source: 'patients_temp', blocked: false }));
      // An account holds one card for each doctor, so the accounts are mapped for this doctor
      // first and filtered by card afterwards.
      const app = accounts
        .map((account) => ({ ...accountFields(account, doctor!.id), source: 'patients', blocked: false }))
        .filter(({ external_patient_id }) => external_patient_id === card);
      return json([...app, ...temp]);
    },
  };

  /** Patients without the app belong to one doctor, so the other gets one of his own. */
  function copiedPatient(given: number | undefined, row: AgendaRow, target: RegisteredDoctor) {
    // If the request names a patient row for the target, that one is used and nothing is copied.
    if (given) return { patient_temp_id: given };
    // The id, the owner and the card stay behind, and `addTempPatient` gives the copy an id and
    // owner of its own. The patient's row must still exist, which the booking checked.
    const { id, doctorId, external_patient_id, ...fields } = agenda.tempPatients.find(
      (each) => each.id === row.patient_temp_id,
    )!;
    return { patient_temp_id: addTempPatient(backend, target, fields).id };
  }

  return { ...forSignedDoctors(routes), ...agendaSetupRoutes(backend) };
}

/**
 * Serves twice: as the defaults of a new appointment and as the list of fields that the PUT route
 * accepts. A field added here becomes changeable by clients as well.
 */
export const emptyAppointment = {
  start_at: '',
  end_at: '',
  appointment_type: 'Arvelo',
  appointment_status: 'approved',
  appointment_reason_id: null,
  patient_id: null,
  patient_temp_id: null,
  doctor_note: null,
  patient_note: null,
  doctena_patient_note: null,
  note_text: null,
  note_type_id: null,
  parent_id: null,
  doctena_practice_id: null,
  doctena_calendar_id: null,
  doctena_appointment_id: null,
  doctena_visit_reason_id: null,
};
/**
 * Besides giving defaults, the names decide which patient fields `appointmentAnswer` passes on, so
 * a field added here also appears in every appointment.
 */
export const emptyPatient = {
  ...{ title: null, name: null, surname: null, maiden_name: null, matricule: null, birth_date: null },
  ...{ street: null, house_number: null, postal_code: null, city: null, country: null, language: null },
  ...{ phone: null, additional_phone: null, email: null, insurance: null, additional_insurance: null },
  ...{ sex: null, doctena_patient_id: null, external_patient_id: null },
};

/**
 * Stores an appointment and pushes it to the practice. Give its `person_ids`, `start_at` and `end_at`; a booking request
 * from the patient app has a `patient_id` and the status "waiting".
 */
export function addAppointment(
  backend: Backend,
  { id: doctorId }: RegisteredDoctor,
  fields: Partial<AgendaRow>,
): AgendaRow {
  const now = new Date().toISOString();
  const { appointments } = backend.agenda;
  // The first ten characters are the day, and the comparison is by text. Starts must therefore be
  // stored in one format, or appointments of one day won't be counted together.
  const day = String(fields.start_at).slice(0, 10);
  // The queue is counted for the first person and without notes: with two appointments on that
  // day, the next gets number 3. Cancelled ones keep their place in the count. `person_ids` must
  // not be empty or missing.
  const sameDay = appointments.filter(
    (row) => row.start_at.startsWith(day) && row.person_ids.includes(fields.person_ids[0]) && !isNote(row),
  );
  // Defaults come first, then the given fields, then the id, owner and times, which a caller can't
  // override.
  const row: AgendaRow = {
    ...emptyAppointment,
    ...definedFields(fields),
    ...{ id: backend.nextId(), doctorId, created_at: now, updated_at: now },
    queue_number: fields.appointment_type === 'note' ? 0 : sameDay.length + 1,
  };
  // The row is stored before the event goes out, so a listener that reloads at once finds it.
  appointments.push(row);
  publish(backend, 'appointment_created', row);
  return row;
}

/** Writes fields of an appointment and pushes the change, as when the patient cancels in the app. */
export function changeAppointment(backend: Backend, row: AgendaRow, changes: Partial<AgendaRow>): void {
  // A copy is needed because the assignment below overwrites the row itself, and with it the old
  // start.
  const before = { ...row };
  Object.assign(row, changes, { updated_at: new Date().toISOString() });
  publish(backend, 'appointment_updated', row);
  // An event names one date, so a move to another time needs two. Moved from Monday to Tuesday,
  // the appointment is announced for Tuesday and then for Monday, so whoever shows Monday learns
  // that it has gone.
  if (before.start_at !== row.start_at) publish(backend, 'appointment_updated', before);
}

export function addTempPatient(
  backend: Backend,
  { id: doctorId }: RegisteredDoctor,
  fields: Partial<AgendaRow>,
): AgendaRow {
  // Fields that weren't given are null, and the id and owner win over any that were given.
  const row = { ...emptyPatient, ...fields, id: backend.nextId(), doctorId };
  backend.agenda.tempPatients.push(row);
  return row;
}

/**
 * Sends one event for each person of the appointment. It says only whose agenda changed and where,
 * so a listener has to ask for the content.
 */
function publish(backend: Backend, type: string, row: AgendaRow): void {
  for (const person_id of row.person_ids) {
    const event = { type, doctor_id: row.doctorId, person_id, appointment_date: row.start_at };
    backend.events.emit('doctor', row.doctorId, event);
  }
}

/** An appointment as the agenda answers it, for one of its persons. */
export function appointmentAnswer({ agenda, accounts }: Backend, row: AgendaRow, person?: AgendaRow) {
  // These four are held back from the answer. All other stored fields go out as they are,
  // including any that are added later.
  const { doctorId, person_ids, request_key, video: _, ...fields } = row;
  // Looks up by id without comparing owners, since the routes checked the references when they
  // were stored. A null id finds nothing.
  const find = (table: AgendaRow[], id: number | null) => table.find((each) => each.id === id);
  const of = (entry: AgendaRow) => {
    // When nobody in particular was asked for, the first of the `person_ids` stands for the
    // appointment.
    const holder = find(agenda.persons, entry.person_ids[0]);
    return { id: holder?.id, full_name: holder?.name };
  };
  const reason = find(agenda.reasons, row.appointment_reason_id);
  const noteType = find(agenda.noteTypes, row.note_type_id);
  const account = accounts.find(({ id }) => id === row.patient_id);
  // The card in the account's fields is the one linked by the doctor who owns the appointment.
  // Without an account, the doctor's own patient row is used, if there is one.
  const patient = account ? accountFields(account, doctorId) : find(agenda.tempPatients, row.patient_temp_id);
  // A short form without further links. Parent and child refer to each other, so full answers here
  // would go round in circles.
  const linked = (entry: AgendaRow) => ({
    id: entry.id,
    person: of(entry),
    reason_name: find(agenda.reasons, entry.appointment_reason_id)?.reasonName ?? null,
    start_at: entry.start_at,
    end_at: entry.end_at,
    status: entry.appointment_status,
  });
  const parent = find(agenda.appointments, row.parent_id);
  // Starts from the empty patient, so the fields exist as null even without one. The filter
  // matters: a patient row's own `id` would otherwise become `patient_id` and overwrite the
  // appointment's. `name` turns into `patient_first_name` and `surname` into `patient_surname`,
  // while the two external ids are added below without the prefix.
  const patientFields = Object.entries({ ...emptyPatient, ...patient })
    .filter(([name]) => name in emptyPatient && !['external_patient_id', 'doctena_patient_id'].includes(name))
    .map(([name, value]) => [name === 'name' ? 'patient_first_name' : `patient_${name}`, value]);
  return {
    ...fields,
    ...Object.fromEntries(patientFields),
    person: person ? { id: person.id, full_name: person.name } : of(row),
    reason_name: reason?.reasonName ?? null,
    event_color: isNote(row) ? noteType?.color : reason?.color,
    note_type_name: noteType?.name,
    patient_source: account ? 'patients' : patient && 'patients_temp',
    patient_full_name: patient && displayName(patient),
    patient_public_key: account?.publicKey,
    external_patient_id: patient?.external_patient_id ?? null,
    doctena_patient_id: patient?.doctena_patient_id ?? null,
    is_in_waiting_room: row.appointment_status === 'waiting',
    parent_appointment: parent && linked(parent),
    child_appointments: agenda.appointments.filter((each) => each.parent_id === row.id).map(linked),
  };
}

/** A patient's history tells less of an appointment, and lists its persons. */
function historyAnswer(backend: Backend, row: AgendaRow) {
  // Builds the full answer and then keeps only the names listed next. A listed name that the
  // answer lacks becomes null, so each entry has the same fields.
  const full: Record<string, unknown> = appointmentAnswer(backend, row);
  const told = `id patient_id appointment_reason_id start_at end_at appointment_status created_at updated_at reason_name
    doctena_reason_name doctor_note doctena_patient_note patient_note patient_full_name patient_source patient_matricule
    patient_phone patient_street patient_house_number patient_birth_date patient_title patient_insurance patient_email`;
  // The persons come in the order of the table and not in that of `person_ids`.
  const persons = backend.agenda.persons.filter(({ id }) => row.person_ids.includes(id));
  return {
    ...Object.fromEntries(told.split(/\s+/).map((name) => [name, full[name] ?? null])),
    appointment_persons: persons.map(({ id, name }) => ({ id, full_name: name })),
  };
}

/**
 * The type decides and not the status, so this still holds while a status is being changed.
 */
const isNote = (row: AgendaRow) => row.appointment_type === 'note';
const isCancelled = (row: AgendaRow) => ['cancelled', 'rejected'].includes(row.appointment_status);

/**
 * Returns the first refusal, or undefined when every reference that was given can be found. Its
 * code comes from the field's name: `note_type_id` gives "note_type_not_found".
 */
function missingReference({ agenda, accounts }: Backend, doctor: RegisteredDoctor, fields: object) {
  const tables = {
    patient_temp_id: agenda.tempPatients,
    appointment_reason_id: agenda.reasons,
    note_type_id: agenda.noteTypes,
    parent_id: agenda.appointments,
  };
  const sent = fields as Record<string, number | null | undefined>;
  for (const [name, table] of Object.entries(tables)) {
    // Null and undefined are passed over, so a change can clear a reference by sending null.
    if (sent[name] && !ownRow(table, sent[name], doctor))
      return refusal(404, `${name} not found`, `${name.replace('_id', '')}_not_found`);
  }
  // Accounts have no owner, so it is enough that one with this id exists.
  if (sent.patient_id && !accounts.some(({ id }) => id === sent.patient_id))
    return refusal(404, 'patient_id not found', 'patient_not_found');
}

/** An app account with the field names of a patient, and the card that this doctor linked to it. */
export const accountFields = (account: AppAccount, doctorId: number) => ({
  ...emptyPatient,
  id: account.id,
  name: account.firstName,
  surname: account.lastName,
  matricule: account.matricule ?? null,
  birth_date: account.birthDate ?? null,
  phone: account.phone ?? null,
  email: account.email ?? null,
  external_patient_id: account.cards?.[doctorId] ?? null,
});

/**
 * The surname comes first and the maiden name last, in brackets. Missing parts are filtered out,
 * so they leave no double spaces or empty brackets.
 */
const displayName = ({ surname, name, maiden_name }: Record<string, unknown>): string =>
  [surname, name, maiden_name && `(${maiden_name})`].filter(Boolean).join(' ');

/**
 * NFD splits a letter from its accent and the pattern removes the accent, so "É" becomes "e".
 */
const fold = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();
/**
 * Spreading an undefined value would overwrite a default. Null stays, because it is a value that a
 * caller may set on purpose.
 */
const definedFields = (fields: object) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
