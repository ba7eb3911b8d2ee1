/*
 * Runs the video consultations of appointments: it creates them, mails the links, admits the
 * participants to the call server and removes them again. The tokens in a row's `video` are the
 * ones that the links carry. `stateOf` admits the patient and all guests again before it answers,
 * so the call server can be filled anew from the agenda. Routes that need an existing consultation
 * go through `ofSession`.
 */
import { randomBytes } from 'node:crypto';
import { json } from '../harness.ts';
import { changeAppointment } from './agenda.ts';
import { ownRow } from './agenda-setup.ts';
import type { AgendaRow, Backend, RegisteredDoctor } from './backend.ts';
import { type BackendRequest, bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

/**
 * Guests only, without the patient and the doctor. Clients get it as `maxGuests`.
 */
const MOST_GUESTS = 8;

/**
 * Twelve random bytes, written as 24 hexadecimal digits.
 */
const newToken = () => randomBytes(12).toString('hex');

interface Invited {
  /**
   * In the call the guest is known as `g` and this number, as in `g12`. Admitting, removing and
   * asking for his presence must all use that form.
   */
  id: number;
  email: string;
  name: string;
  token: string;
}

/** An address that begins so gets no mail. */
const isDead = (email: string) => email.startsWith('bounce');

/** The video consultations of appointments. What is known of one stands in its row, as `video`. */
export function videoRoutes(backend: Backend): Routes {
  const { calls, agenda } = backend;

  // For a dead address the first half is already true, so no mail is sent.
  const invite = (to: string, token: string, origin: string) =>
    isDead(to) || backend.sendMail({ to, subject: `Consultation vidéo : ${linkOf(origin, token)}` });
  const linkOf = (origin: string, token: string) => `${origin}/calls?token=${token}`;

  /** The agenda can outlive the server of the calls. */
  function seatAll({ id: room, video }: AgendaRow): void {
    calls.admit(room, { id: 'patient', role: 'patient', name: video.name }, video.token);
    for (const { id, name, token } of video.guests)
      calls.admit(room, { id: `g${id}`, role: 'guest', name }, token);
  }

  function stateOf(row: AgendaRow, { url }: BackendRequest) {
    const { video, id } = row;
    // An appointment without a consultation is a normal answer here, not a 404.
    if (!video) return json({ status: null, guests: [] });
    seatAll(row);
    // `emailSent` is worked out from the address and not recorded. Guests lose their bare token,
    // which appears only inside their link.
    return json({
      status: 'scheduled',
      patientInvited: true,
      email: video.email,
      emailSent: !isDead(video.email),
      link: linkOf(url.origin, video.token),
      patientOnline: calls.isPresent(id, 'patient'),
      maxGuests: MOST_GUESTS,
      guests: video.guests.map(({ token, ...guest }: Invited) => ({
        ...guest,
        online: calls.isPresent(id, `g${guest.id}`),
        emailSent: !isDead(guest.email),
        link: linkOf(url.origin, token),
      })),
    });
  }

  /** Runs for an appointment that has a consultation. */
  const ofSession =
    (
      answer: (row: AgendaRow, request: BackendRequest, doctor: RegisteredDoctor) => ReturnType<typeof json>,
    ) =>
    (request: BackendRequest, doctor: RegisteredDoctor | undefined) => {
      // An appointment that isn't found and one without a consultation get the same answer.
      const row = ownRow(agenda.appointments, request.params.id, doctor!);
      return row?.video ? answer(row, request, doctor!) : refusal(404, 'no_session');
    };
  const guestOf = (row: AgendaRow, { params }: BackendRequest): Invited | undefined =>
    row.video.guests.find(({ id }: Invited) => id === Number(params.guest));

  const routes: Routes = {
    'GET /appointments/:id/video-session'(request, doctor) {
      const row = ownRow(agenda.appointments, request.params.id, doctor!);
      return row ? stateOf(row, request) : refusal(404, 'Appointment not found', 'not_found');
    },
    'POST /appointments/:id/video-session'(request, doctor) {
      const row = ownRow(agenda.appointments, request.params.id, doctor!);
      if (!row) return refusal(404, 'Appointment not found', 'not_found');
      // A registered account comes first, then a temporary patient.
      const patient =
        backend.accounts.find(({ id }) => id === row.patient_id) ??
        agenda.tempPatients.find(({ id }) => id === row.patient_temp_id);
      if (!patient?.email) return refusal(409, 'no_email');
      // An existing consultation is kept with its token and guests. Posting again only repeats the
      // mail, with the same link.
      if (!row.video) {
        const name = 'firstName' in patient ? patient.firstName : patient.name;
        changeAppointment(backend, row, {
          video: { name: name ?? '', email: patient.email, token: newToken(), guests: [] },
          video_session_status: 'scheduled',
        });
      }
      // Reads the row and not the patient, so a repeated mail goes to the address stored at
      // creation.
      invite(row.video.email, row.video.token, request.url.origin);
      return stateOf(row, request);
    },
    'DELETE /appointments/:id/video-session': ofSession((row) => {
      calls.expel(row.id);
      // The tokens go with `video`, so a consultation created later has new links.
      changeAppointment(backend, row, { video: null, video_session_status: null });
      return json(null);
    }),
    'POST /appointments/:id/video-session/resend': ofSession((row, request) => {
      invite(row.video.email, row.video.token, request.url.origin);
      return stateOf(row, request);
    }),
    'POST /appointments/:id/video-session/join': ofSession((row, { url }, doctor) => {
      // The doctor gets a new token at each join, and it isn't stored in the row.
      const token = newToken();
      calls.admit(row.id, { id: 'doctor', role: 'doctor', name: doctor.name }, token);
      // Only the first match is replaced, so `http:` becomes `ws:` and `https:` becomes `wss:`.
      const signalUrls = [`${url.origin.replace('http', 'ws')}/calls`];
      const { iceServers } = calls;
      return json({ selfId: 'doctor', iceServers, signalUrls, signalToken: token, startAt: row.start_at });
    }),
    'POST /appointments/:id/video-session/guests': ofSession((row, request) => {
      const sent: Pick<Invited, 'email' | 'name'>[] = bodyOf(request).guests;
      // The whole request counts: 6 guests and 2 more are accepted, 6 and 3 more are refused.
      if (row.video.guests.length + sent.length > MOST_GUESTS) return refusal(409, 'guest_limit');
      // Checked for all before the loop, so a bad address can't leave some guests added and
      // mailed.
      if (sent.some(({ email }) => !/^\S+@\S+\.\S+$/.test(email))) return refusal(400, 'invalid_email');
      for (const { email, name } of sent) {
        const guest = { id: backend.nextId(), email, name, token: newToken() };
        row.video.guests.push(guest);
        invite(email, guest.token, request.url.origin);
      }
      return stateOf(row, request);
    }),
    'DELETE /appointments/:id/video-session/guests/:guest': ofSession((row, request) => {
      const guest = guestOf(row, request);
      if (!guest) return refusal(404, 'Guest not found');
      calls.expel(row.id, `g${guest.id}`);
      // Must happen before `stateOf`, which would otherwise admit the removed guest again.
      row.video.guests.splice(row.video.guests.indexOf(guest), 1);
      return stateOf(row, request);
    }),
    'POST /appointments/:id/video-session/guests/:guest/resend': ofSession((row, request) => {
      const guest = guestOf(row, request);
      if (!guest) return refusal(404, 'Guest not found');
      invite(guest.email, guest.token, request.url.origin);
      return stateOf(row, request);
    }),
  };

  // The room's id is the appointment's. Only the patient's arrival is reported, to the doctor of
  // that appointment.
  calls.onJoined = ({ room, role }) => {
    const row = agenda.appointments.find(({ id }) => id === room);
    if (role === 'patient' && row)
      backend.events.emit('doctor', row.doctorId, { type: 'video_patient_joined', doctor_id: row.doctorId });
  };
  // `/calls` stays outside the check for signed doctors, because patients and guests come with a
  // token and no doctor key.
  return { ...forSignedDoctors(routes), 'GET /calls': calls.handler };
}
