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
import type { OutboxTask } from '../../core/outbox-task.ts';
import { Refusal } from '../../core/refusal.ts';
import { enqueue, waitingEntries } from '../../db/outbox.ts';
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

/** The first attempts that still run, by their key. Each says whether it left anything to do. */
const attempts = new Map<string, Promise<{ isSettled: boolean }>>();

const attempted = z.object({ attempt: z.string() });
type Attempted = z.output<typeof attempted>;

/** Runs `first` now, and the task only if that leaves something to do, or is cut off. */
async function settle<Entry, Answer>(
  here: DoctorData,
  task: OutboxTask<Entry & Attempted, Promise<void>>,
  entry: Entry,
  first: (leaveOpen: () => void) => Promise<Answer>,
): Promise<Answer> {
  const attempt = randomUUID();
  let isSettled = true;
  enqueue(here, task, `doctena:${attempt}`, { ...entry, attempt });
  const answer = first(() => {
    isSettled = false;
  });
  const outcome = () => ({ isSettled });
  attempts.set(attempt, answer.then(outcome, outcome));
  try {
    return await answer;
  } finally {
    attempts.delete(attempt);
  }
}

/** Waits for the first attempt. After a restart there is none. */
async function isSettledBy({ attempt }: Attempted): Promise<boolean> {
  // The entry is stored, and its task started, just before the first attempt begins.
  await null;
  return (await attempts.get(attempt))?.isSettled === true;
}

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
  return settle(here, doctenaBookingTask, { booking }, async (leaveOpen) => {
    let isAtPlatform = false;
    try {
      const platform = await bookAtPlatform(here, booking);
      isAtPlatform = true;
      const booked = await bookInAgenda(here, booking, platform);
      return { ...booked, repeated: booked.repeated || unfinished !== undefined };
    } catch (error) {
      if (isFinal(error) || (isUnsent(error) && !isAtPlatform)) throw error;
      leaveOpen();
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
  const answer = await askOnlineAgenda(here, 'POST book-appointment', { json }).catch(async (error) => {
    if (isFinal(error)) await cancel();
    throw error;
  });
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
export const doctenaBookingTask: OutboxTask<{ booking: AgendaBooking } & Attempted, Promise<void>> = {
  kind: 'doctena-booking',
  entry: attempted.extend({ booking }),
  async run({ booking, ...entry }, here) {
    if (await isSettledBy(entry)) return;
    try {
      await bookInAgenda(here, booking, await bookAtPlatform(here, booking));
      announce('appointments', here.doctor, { person: booking.personId });
    } catch (error) {
      if (!isFinal(error)) throw error;
    }
  },
};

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
  return settle(here, doctenaChangeTask, { id: before.id }, async (leaveOpen) => {
    try {
      await tellPlatform(here, before, after);
    } catch (error) {
      if (!isFinal(error) && !isUnsent(error)) leaveOpen();
      throw error;
    }
    try {
      return await changeAgenda();
    } catch (error) {
      leaveOpen();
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
export const doctenaChangeTask: OutboxTask<{ id: number } & Attempted, Promise<void>> = {
  kind: 'doctena-change',
  entry: attempted.extend({ id: z.number() }),
  finalRefusal: 'doctena_change_refused',
  async run({ id, ...entry }, here) {
    if (await isSettledBy(entry)) return;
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
};
