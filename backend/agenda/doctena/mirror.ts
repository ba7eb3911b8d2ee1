/**
 * Changes that concern both the agenda and the outside booking platform. Each is stored in the outbox before its first
 * request, so that whatever cuts it off, the two agree in the end.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { Appointment, AppointmentStatus } from '#shared/agenda/appointment.ts';
import { dayOf, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import { printedDay } from '#shared/dates.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { waitingEntries } from '../../db/outbox.ts';
import { settle, settlingTask } from '../../db/settle.ts';
import { getOnlineAppointmentDetails, readOnlineAppointment } from '../online/appointments.ts';
import { isConnectionFailure } from '../online/connection.ts';
import { type Booked, readBooked } from '../online/read-appointment.ts';
import { askOnlineAgenda, hasStatus } from '../online/request.ts';
import {
  createDoctenaAppointment,
  type DoctenaBooking,
  doctenaStatus,
  updateDoctenaAppointment,
} from './doctena.ts';

/** A booking as the agenda takes it, with further fields that the platform doesn't need. */
export type AgendaBooking = Omit<DoctenaBooking, 'patientName' | 'status' | 'visitReasonId'> & {
  requestKey: string;
  patientFullName?: string | null;
  doctenaVisitReasonId?: number | null;
};

/** Nothing reached the service. */
const isUnsent = (error: unknown) =>
  error instanceof Refusal && ['calendar_no_connection', 'service_not_sent'].includes(error.code);
/** The service said no, so that asking again is no use. */
const isFinal = (error: unknown) => !isUnsent(error) && !isConnectionFailure(error);

/**
 * Books at the platform and in the agenda, or at neither. While an earlier attempt is unfinished, a retry goes on
 * with what that one was to book.
 */
export function bookWithDoctena(here: DoctorData, given: AgendaBooking): Promise<Booked> {
  const unfinished = findUnfinished(here, given.requestKey);
  const booking = unfinished ?? given;
  return settle(here, doctenaBookingTask, `doctena:${randomUUID()}`, { booking }, async (attempt) => {
    let isAtPlatform = false;
    try {
      const platform = await bookAtPlatform(here, booking);
      isAtPlatform = true;
      const booked = await bookInAgenda(here, booking, platform);
      return { ...booked, repeated: booked.repeated || unfinished !== undefined };
    } catch (error) {
      if (isFinal(error) || (isUnsent(error) && !isAtPlatform)) throw error;
      attempt.leaveOpen();
      throw new Refusal('doctena_booking_pending');
    }
  });
}

const findUnfinished = ({ db }: DoctorData, requestKey: string): AgendaBooking | undefined =>
  waitingEntries(db, doctenaBookingTask).find(({ booking }) => booking.requestKey === requestKey)?.booking;

const bookAtPlatform = (
  here: DoctorData,
  { patientFullName, doctenaVisitReasonId, ...booking }: AgendaBooking,
) =>
  createDoctenaAppointment(
    here,
    { ...booking, patientName: patientFullName, visitReasonId: doctenaVisitReasonId },
    booking.requestKey,
  );

async function bookInAgenda(
  here: DoctorData,
  booking: AgendaBooking,
  platform: Awaited<ReturnType<typeof createDoctenaAppointment>>,
): Promise<Booked> {
  const { doctenaAppointmentId } = platform;
  const cancel = () =>
    updateDoctenaAppointment(here, {
      ...{ personId: booking.personId, doctenaAppointmentId },
      status: 'CANCELLED',
    });
  const json = { ...booking, ...platform };
  const answer = await askOnlineAgenda(here, 'POST book-appointment', { json, ifLost: 'repeat' }).catch(
    async (error) => {
      if (isFinal(error)) await cancel();
      throw error;
    },
  );
  const booked = readBooked(answer);
  if (booked.repeated) {
    // Another attempt may have booked it without the platform, or with another appointment there.
    const stored = await getOnlineAppointmentDetails(here, booked.appointmentId);
    if (stored?.doctenaAppointmentId !== doctenaAppointmentId) await cancel();
  }
  return booked;
}

/** The online agenda gets the further fields as they were typed. */
const booking: z.ZodType<AgendaBooking> = z.looseObject({
  requestKey: z.string(),
  personId: z.number(),
  startDatetime: z.string(),
  endDatetime: z.string(),
});

/** Both requests can be repeated with the booking's key, so it simply goes on. */
export const doctenaBookingTask = settlingTask({
  kind: 'doctena-booking',
  entry: z.object({ booking }),
  async run({ booking }, here) {
    try {
      await bookInAgenda(here, booking, await bookAtPlatform(here, booking));
      announce('appointments', here.doctor, { person: booking.personId });
    } catch (error) {
      if (!isFinal(error)) throw error;
    }
  },
});

interface NewState {
  startAt: string;
  endAt: string;
  status: AppointmentStatus;
}

/** Changes the platform's appointment, then the agenda's. If the second fails, the first goes back. */
export function changeWithDoctena<Answer>(
  here: DoctorData,
  before: Appointment,
  after: NewState,
  changeAgenda: () => Promise<Answer>,
): Promise<Answer> {
  return settle(here, doctenaChangeTask, `doctena:${before.id}`, { id: before.id }, async (attempt) => {
    await tellPlatform(here, before, after);
    try {
      return await changeAgenda();
    } catch (error) {
      attempt.leaveOpen();
      throw error;
    }
  });
}

/** What is no longer there, or can no longer be reached because the person was disconnected, holds up nothing here. */
async function tellPlatform(
  here: DoctorData,
  appointment: Appointment,
  { startAt, endAt, status }: NewState,
): Promise<void> {
  try {
    await updateDoctenaAppointment(here, {
      personId: appointment.personId,
      doctenaAppointmentId: appointment.doctenaAppointmentId!,
      doctenaPracticeId: appointment.doctenaPracticeId,
      doctenaCalendarId: appointment.doctenaCalendarId,
      startDatetime: startAt,
      endDatetime: endAt,
      status: doctenaStatus(status),
    });
  } catch (error) {
    const isDisconnected = error instanceof Refusal && error.code === 'doctena_not_set_up';
    if (!isDisconnected && !hasStatus(error, 404)) throw error;
  }
}

/** Makes the platform's appointment what the agenda's is. */
export const doctenaChangeTask = settlingTask({
  kind: 'doctena-change',
  entry: z.object({ id: z.number() }),
  finalRefusal: 'doctena_change_refused',
  async run({ id }, here) {
    const now = await readOnlineAppointment(here, id).catch((error) => {
      if (!hasStatus(error, 404)) throw error;
    });
    if (!now?.doctenaAppointmentId) return;
    await tellPlatform(here, now, { ...now, status: now.appointmentStatus }).catch((error) => {
      if (!isFinal(error)) throw error;
      const { patientFullName: patient, startAt } = now;
      const moment = `${printedDay(dayOf(startAt))} ${timeOf(startAt)}`;
      throw new Refusal('doctena_change_refused', { patient, moment });
    });
  },
});
