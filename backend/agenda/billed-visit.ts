/*
 * After a commit, sets today's in-progress appointments of a card to `paying`, if `nextStatus`
 * names that as their next step. The calendar mode picks the path: offline goes from the card to
 * its temp patients and their visits, online from the card's links to a fresh read of each
 * appointment. In online mode without a connection, nothing is changed.
 */
import type { Appointment } from '#shared/agenda/appointment.ts';
import { dayOf } from '#shared/agenda/grid/wall-clock.ts';
import { nextStatus } from '#shared/agenda/queue.ts';
import { localDay } from '#shared/dates.ts';
import { afterCommit } from '../core/data/after-commit.ts';
import type { DoctorData } from '../core/database.ts';
import { getDoctorCalendarMode, isDoctorOnline } from './mode.ts';
import { listPatientAppointments } from './offline/appointments.ts';
import { updateAppointment } from './offline/booking.ts';
import { listTempPatientsOfCard } from './offline/temp-patients.ts';
import { readOnlineAppointment } from './online/appointments.ts';
import { updateOnlineAppointment } from './online/booking.ts';
import { listOnlineCardLinks } from './online/patients.ts';

/**
 * A patient who is billed while he is being seen goes on to payment. The invoice never depends on it: after a failure,
 * the user takes this step in the queue.
 */
export function moveBilledVisitOn(here: DoctorData, cardId: number): void {
  // The mode is read inside the callback, so it is the one that holds when the callback runs.
  afterCommit(() => {
    const isOffline = getDoctorCalendarMode(here) === 'offline';
    if (isOffline) moveOffline(here, cardId);
    else if (isDoctorOnline(here))
      moveOnline(here, cardId).catch((error) =>
        console.error('[agenda] a billed visit stays in progress:', error.message),
      );
  });
}

const toPayment = { appointment_status: 'paying' } as const;

/**
 * A visit left in progress on an earlier day does not match, so billing today leaves it as it is.
 */
const isBeingSeen = ({ appointmentStatus, startAt }: Appointment) =>
  appointmentStatus === 'in_progress' && dayOf(startAt) === localDay();

function moveOffline(here: DoctorData, cardId: number): void {
  for (const patient of listTempPatientsOfCard(here.db, cardId))
    for (const visit of listPatientAppointments(here.db, patient.id).filter(isBeingSeen))
      if (nextStatus(visit) === 'paying') updateAppointment(here, visit.id, toPayment);
}

/**
 * Visits are handled one after another, and the first failure skips the rest and reaches the
 * `catch` in `moveBilledVisitOn`.
 */
async function moveOnline(here: DoctorData, cardId: number): Promise<void> {
  // The patient's list leaves out the linked appointments.
  for (const { appointments } of await listOnlineCardLinks(here, cardId))
    for (const { id } of appointments.filter(isBeingSeen))
      if (nextStatus(await readOnlineAppointment(here, id)) === 'paying')
        await updateOnlineAppointment(here, id, toPayment);
}
