/*
 * Turns events of the online agenda into announcements for the doctor they concern. Waiting counts
 * and video arrivals are announced as they are, while appointment events are narrowed to a person
 * and, where the date is certain, to a day.
 */
import { DAY_MINUTES, instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { localDay, parseMoment } from '#shared/dates.ts';
import { announce } from '../core/events.ts';
import { liveEventReaders } from '../online/online.ts';

/** Announces what the online agenda reports, like any other change. */
export const liveAgendaChanges = liveEventReaders.add({
  onEvent(doctor, { type, person_id: person, appointment_date: date }) {
    if (type === 'waiting_counts_updated' || type === 'practice_waiting_counts_updated')
      announce('waitingRoom', doctor);
    if (type === 'video_patient_joined') announce('videoPatientJoined', doctor);
    if (type !== 'appointment_created' && type !== 'appointment_updated') return;
    if (!Number.isInteger(person)) return announce('appointments', doctor);
    const scope = { person: person as number };
    const moment = parseMoment(String(date));
    // An update may have moved the appointment, and tells only the new date.
    if (type === 'appointment_updated' || !moment) return announce('appointments', doctor, scope);
    // An appointment created for 14:30 is announced for its whole local day, from minute 0 to
    // DAY_MINUTES, so views of other days needn't react.
    const day = localDay(moment);
    announce('appointments', doctor, { ...scope, from: instantAt(day, 0), to: instantAt(day, DAY_MINUTES) });
  },
  onConfirmed(doctor) {
    announce('appointments', doctor);
    announce('waitingRoom', doctor);
  },
});
