/*
 * Plays the outside booking platform with the backend's own lists and a few fixed answers. Routes
 * that act for a person go through connected first, and a person without a key or a practice gets
 * the 409 of notConnected. A booking adds a row to doctenaAppointments and a later PATCH changes
 * that row in place, so a status set there decides whether a repeated request key books again.
 */
import { json } from '../harness.ts';
import { addTempPatient } from './agenda.ts';
import { ownRow } from './agenda-setup.ts';
import type { AgendaRow, Backend, RegisteredDoctor } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

const visitReasons = [
  { id: 1, name: 'Première visite', isDefault: true },
  { id: 2, name: 'Contrôle', isDefault: false },
];

/** The outside booking platform, which the service reaches with the key that it keeps for each person. */
export function doctenaRoutes(backend: Backend): Routes {
  const { persons, doctenaAppointments } = backend.agenda;
  // Gives the person back only when both the key and the practice are set, so callers can use the
  // result as a yes or no and still read further fields from it.
  const connected = (id: number, doctor: RegisteredDoctor): AgendaRow | undefined => {
    const person = ownRow(persons, id, doctor);
    return person?.doctenaApiKey && person.doctenaPracticeId ? person : undefined;
  };
  const notConnected = () => refusal(409, 'Doctena is not configured', 'doctena_not_configured');

  return forSignedDoctors({
    'POST /doctena/patients'(request, doctor) {
      const sent = bodyOf(request);
      if (!connected(sent.person_id, doctor!)) return notConnected();
      if (!sent.first_name || !sent.last_name) return refusal(400, 'Names are required');
      const { person_id, first_name, last_name, country_code, ...fields } = sent;
      // The sent names are renamed to the columns of a temporary patient. The platform's id comes
      // last, so a value of that name in the request can't replace it.
      const { id, doctena_patient_id } = addTempPatient(backend, doctor!, {
        ...{ ...fields, name: first_name, surname: last_name, country: country_code },
        doctena_patient_id: backend.nextId(),
      });
      return json({ success: true, doctena_patient_id, temp_patient_id: id });
    },
    /** A request key that is known books nothing more, unless that booking was cancelled. */
    'POST /doctena/appointments'(request, doctor) {
      const sent = bodyOf(request);
      const person = connected(sent.person_id, doctor!);
      // Booking needs a calendar on top of the key and the practice, which the other routes don't
      // ask for.
      if (!person?.doctenaCalendarId) return notConnected();
      if (!sent.start_date || !sent.end_date || !sent.patient_name) return refusal(400, 'Fields are missing');
      // A first request with key 'k1' adds a row, and a second one gets the same id back. Once
      // that row is CANCELLED, 'k1' adds a new row. A request without a key matches nothing, so it
      // books each time.
      const known = doctenaAppointments.find(
        (row) => sent.request_key && row.request_key === sent.request_key && row.status !== 'CANCELLED',
      );
      // The id and the doctor follow the sent fields, so the request can't set them.
      const row = known ?? { ...sent, id: backend.nextId(), doctorId: doctor!.id };
      if (!known) doctenaAppointments.push(row);
      return json({ success: true, doctena_appointment_id: row.id });
    },
    'PATCH /doctena/appointments/:id'(request, doctor) {
      const row = ownRow(doctenaAppointments, request.params.id, doctor!);
      const { person_id, ...changes } = bodyOf(request);
      // The connection is judged before the missing row, so an unconnected person gets 409 even
      // when the appointment doesn't exist.
      if (!connected(person_id, doctor!)) return notConnected();
      if (!row) return refusal(404, 'Doctena appointment not found', 'not_found');
      if (row.isClosed) return refusal(422, 'This appointment can no longer be changed');
      // A null means "leave as it is": { end_date: null, status: 'CANCELLED' } changes the status
      // alone. Values such as false, 0 or an empty text are written.
      const given = Object.entries(changes).filter(([, value]) => value !== null);
      Object.assign(row, Object.fromEntries(given));
      return json({ success: true });
    },
    'GET /doctena/visit-reasons'({ url }) {
      const [practice, calendar] = ['practiceId', 'calendarId'].map((name) => url.searchParams.get(name));
      if (!practice || !calendar) return refusal(400, 'practiceId and calendarId are required');
      // Query values are texts, and the answer carries them as numbers.
      const place = { doctenaPracticeId: Number(practice), doctenaCalendarId: Number(calendar) };
      return json(visitReasons.map((reason) => ({ ...reason, doctenaVisitReasonId: reason.id, ...place })));
    },
    /** Nobody books at the platform here, so there is nothing to bring over. */
    'POST /doctena/sync/:person': ({ params }, doctor) =>
      connected(Number(params.person), doctor!)
        ? json({ success: true, processed: 0, created: 0, updated: 0, failed: 0 })
        : notConnected(),
    'POST /doctena/fetch-practices': (request) =>
      bodyOf(request).api_key ? json([{ practice_id: 71, name: 'Cabinet Exemple' }]) : refusal(400, 'No key'),
    'POST /doctena/fetch-calendars': (request) =>
      bodyOf(request).api_key ? json([{ calendar_id: 72, name: 'Agenda 1' }]) : refusal(400, 'No key'),
  });
}
