/*
 * Ties the agenda into the application: its operations, the changes it announces, its hooks on
 * patient cards, its outbox tasks, and what happens at start and stop. Events about a card run
 * through the hooks to one follower for the offline agenda and one for the online agenda. The two
 * module declarations at the end give the core the types of this feature's changes and refusal
 * codes, so the core needn't import the agenda for them.
 */
import { onHook } from '../core/data/hooks.ts';
import { announce } from '../core/events.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { cardRestorers } from '../patients/patients.ts';
import {
  cardFollowerTask,
  followCardOnline,
  followMergeOnline,
  mergeFollowerTask,
} from './accounts/followers.ts';
import { holderTask, identityTask, linkTask } from './accounts/link.ts';
import { restorePatientWithAppAccountChoice } from './accounts/restore.ts';
import { seedDemo } from './demo.ts';
import { doctenaBookingTask, doctenaChangeTask } from './doctena/mirror.ts';
import { liveAgendaChanges } from './live.ts';
import { finishMoveTask } from './offline/move.ts';
import { followCard, followMerge } from './offline/temp-patients.ts';
import { startCalendarCopyJob, stopCalendarCopyJob } from './online/copy/refresh.ts';
import { agendaOperations } from './operations.ts';
import { recoverInterruptedCalendarTransfer } from './transfer/transfer.ts';

/**
 * The names under `changes` are the same as the keys added to `Changes` below. One is a value at
 * run time and the other only a type, so a new change belongs in both.
 */
export const agenda = defineFeature({
  operations: agendaOperations,
  changes: [
    'appointments',
    'agendaSetup',
    'agendaNotes',
    'agendaPatients',
    'agendaMode',
    'workingHours',
    'waitingRoom',
    'videoSessions',
    'videoPatientJoined',
  ],
  extensions: [
    liveAgendaChanges,
    cardRestorers.add(restorePatientWithAppAccountChoice),
    ...leaveOut(
      'practice',
      'calendar_appointment_persons',
      'calendar_appointments',
      'calendar_booking_requests',
      'calendar_copy_appointments',
      'calendar_copy_responses',
      'calendar_note_types',
      'calendar_person_working_hours',
      'calendar_person_working_hours_exceptions',
      'calendar_persons',
      'calendar_reason_persons',
      'calendar_reasons',
      'calendar_temp_patients',
      'calendar_transfer_map',
    ),
  ],
  hooks: [
    onHook('patient-changed', (db, { doctor, patientId, formerly, isDeletedOrRestored }) => {
      // The appointments lead to a card, or no longer.
      if (isDeletedOrRestored) announce('appointments', doctor);
      // Both followers are called for every changed card, as the hook doesn't ask which mode the
      // agenda is in. The announcement above is made only for a deleted or restored card, and
      // without a person, since a card doesn't say whose appointments are concerned.
      followCard({ db, doctor }, patientId, formerly);
      followCardOnline({ db, doctor }, patientId, formerly);
    }),
    onHook('patients-merging', (db, { doctor, survivorId, goneId }) => {
      // The card that stays comes first and the one that goes second, here and in the online call;
      // swapped, the merge would be followed in the wrong direction.
      followMerge({ db, doctor }, survivorId, goneId);
      followMergeOnline({ db, doctor }, survivorId, goneId);
    }),
  ],
  outbox: [
    cardFollowerTask,
    mergeFollowerTask,
    linkTask,
    holderTask,
    identityTask,
    finishMoveTask,
    doctenaBookingTask,
    doctenaChangeTask,
  ],
  // Recovery of an interrupted transfer is called before the copy job starts. Neither result is
  // awaited, and `stop` ends only the copy job.
  start() {
    recoverInterruptedCalendarTransfer();
    startCalendarCopyJob();
  },
  stop: stopCalendarCopyJob,
  demo: { step: 'agenda', weight: 1, seed: seedDemo },
});

/**
 * Merged into the core's interface by the compiler. A key with `undefined` carries no details, so
 * listeners learn only that something changed.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** A person's appointments or notes, between two ISO 8601 instants if they are given. */
    appointments: { person: number; from?: string; to?: string };
    /** Persons, reasons or note types. */
    agendaSetup: undefined;
    /** The number of notes of a type. */
    agendaNotes: undefined;
    agendaPatients: undefined;
    agendaMode: undefined;
    workingHours: { person: number };
    /** Booking requests of patients, which wait for the practice's approval. */
    waitingRoom: undefined;
    /** The video consultation of the appointment with this id. */
    videoSessions: { id: number };
    /**
     * Unlike `videoSessions`, this names no appointment.
     */
    videoPatientJoined: undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    /**
     * Some codes are also compared as text: `isUnsent` in mirror.ts looks for
     * 'calendar_no_connection' in a plain list of strings. A code renamed only here would still
     * compile there but no longer match.
     */
    agenda:
      | 'DOSSIER_LINKED_TO_OTHER_ACCOUNT'
      | 'FAMILY_MEMBER_MISSING_IDENTITY'
      | 'HAS_APPOINTMENTS'
      | 'agenda_card_not_at_colleagues'
      | 'agenda_end_before_start'
      | 'agenda_agreements_missing'
      | 'agenda_is_online'
      | 'agenda_key_refused'
      | 'agenda_not_set_up'
      | 'agenda_note_type_missing'
      | 'agenda_patient_missing'
      | 'agenda_person_missing'
      | 'agenda_reason_missing'
      | 'agenda_service_refused'
      | 'appointment_attachment_unavailable'
      | 'appointment_missing'
      | 'calendar_no_connection'
      | 'doctena_booking_pending'
      | 'doctena_change_refused'
      | 'doctena_names_missing'
      | 'doctena_not_set_up'
      | 'calendar_transferring'
      | 'family_anchor_relinked'
      | 'family_member_is_patient'
      | 'family_number_of_other'
      | 'family_relink_needs_update'
      | 'guest_limit'
      | 'invalid_email'
      | 'no_email'
      | 'no_session'
      | 'video_needs_online_agenda'
      | 'waiting_request_gone';
  }
}
