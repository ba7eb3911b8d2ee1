/*
 * Connects a task with the agenda while an appointment is chosen for its patient. The request
 * arrives in the router's page state. Once the patient's data is there, the agenda store receives
 * the patient, the doctor and a callback, and a banner asks for a time. The callback sends the
 * task's unsent comment, records the booking on the task and leads back to it. Leaving the page
 * takes the entry out of the store again.
 */
import { Button, Paper, Text } from '@mantine/core';
import { IconCalendarPlus } from '@tabler/icons-react';
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { chosenCard } from '../../agenda/editor/editor-values.ts';
import { type BookingFor, useAgendaView } from '../../agenda/view-store.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { useInstallation } from '../../shell/context.ts';
import { relativeTime } from '../board/times.ts';
import { boardPathOf } from '../board-state.ts';
import { commentDrafts } from '../data/comment-drafts.ts';
import classes from './task-booking.module.css';

/** The page state `taskBooking` of the agenda. */
export interface TaskBookingRequest {
  /** The task's doctor. The patient is his. */
  doctorCode: string;
  uuid: string;
  patientId: number;
  patientName: string;
}

/** Lets the user choose a time for the patient of a task, which is done with that. */
export function TaskBooking() {
  const request: TaskBookingRequest | undefined = useLocation().state?.taskBooking;
  // The key remounts the banner when another task is requested, so nothing carries over from the
  // one before.
  return request && <Booking key={request.uuid} request={request} />;
}

function Booking({ request }: { request: TaskBookingRequest }) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const navigate = useNavigate();
  const { doctorCode, uuid, patientId, patientName } = request;
  const card = usePatient(patientId, doctorCode).data;
  // Without a doctor of its own, the window shows the whole practice, whose board has its paths
  // under /practice.
  const isPractice = !useInstallation().doctor;
  // Replaces the history entry, so that going back from the task doesn't start the booking again.
  const showTask = () =>
    navigate(`${isPractice ? '/practice' : ''}${boardPathOf(request)}`, { replace: true });

  const finish: BookingFor['onBooked'] = async ({ startAt, person }) => {
    try {
      // Must come before the update that finishes the task. If it throws, the update is skipped
      // and the error is shown.
      await commentDrafts.send(request);
      const changes = [{ kind: 'booked' as const, at: startAt, with: person.name }];
      await makeRequest('update-task', { uuid, changes }, doctorCode);
      const day = relativeTime(startAt, Date.now(), t);
      notifySuccess(
        t('tasks.board.toastBooked', 'Rendez-vous pris : {{d}}, {{doctor}}', { d: day, doctor: person.name }),
      );
    } catch (error) {
      notifyError(error);
    }
    // Runs after a failure too, because the error was caught above.
    await showTask();
  };
  // Calls the finish of the latest render without being a dependency. Otherwise the effect below
  // would register anew with each render.
  const onBooked = useEffectEvent(finish);
  useEffect(() => {
    if (agenda.state.panel === 'queue') agenda.go(agenda.state.view);
  }, [agenda]);
  useEffect(() => {
    // The agenda learns of the booking only when the patient has loaded. Until then only the
    // banner shows.
    if (!card) return;
    agenda.set({
      bookingFor: { patient: chosenCard(card), doctor: doctorCode, onBooked: (booked) => onBooked(booked) },
    });
    // Also runs before the effect registers a changed card or doctor.
    return () => agenda.set({ bookingFor: null });
  }, [agenda, card, doctorCode]);
  return (
    <Paper withBorder shadow="md" role="status" className={classes.banner}>
      <IconCalendarPlus size={18} />
      <Text fw={600}>{t('tasks.board.bookTitle', 'Rendez-vous pour {{p}}', { p: patientName })}</Text>
      <Text c="dimmed">{t('tasks.board.agPick', 'Choisissez un moment dans l’agenda')}</Text>
      <Button size="compact-sm" variant="default" onClick={showTask}>
        {t('tasks.board.cancel', 'Annuler')}
      </Button>
    </Paper>
  );
}
