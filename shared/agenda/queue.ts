import type { CnsCodeLine } from '../billing/act-line.ts';
import type { Appointment, AppointmentStatus } from './appointment.ts';
import { dayOf } from './grid/wall-clock.ts';

/**
 * The appointments that start on a day, in the order in which they are seen. The time decides before the queue
 * number, because the numbers start again lower every hour and a half.
 */
export const queueOfDay = <Entry extends Appointment>(entries: readonly Entry[], day: string): Entry[] =>
  entries
    .filter(({ appointmentType, startAt }) => appointmentType !== 'note' && dayOf(startAt) === day)
    .sort(
      (one, other) =>
        Date.parse(one.startAt) - Date.parse(other.startAt) ||
        one.queueNumber - other.queueNumber ||
        one.id - other.id,
    );

const missed: readonly AppointmentStatus[] = ['no_show', 'cancelled', 'rejected'];

export const isPastVisit = ({ appointmentStatus }: Appointment): boolean =>
  ['finished', 'no_show', 'cancelled'].includes(appointmentStatus);

/** The numbers of those being seen and of the next five, and how many entries have a status. */
export function queueSummary(queue: readonly Appointment[]) {
  const having = (...statuses: AppointmentStatus[]) =>
    queue.filter(({ appointmentStatus }) => statuses.includes(appointmentStatus));
  const numbers = (entries: Appointment[]) => entries.flatMap(({ queueNumber }) => queueNumber || []);
  return {
    inProgress: numbers(having('in_progress', 'paying')),
    next: numbers(having('approved')).slice(0, 5),
    count: (status: AppointmentStatus) => having(status).length,
  };
}

/** The status that a visit moves on to. A patient who goes on to a linked appointment pays there, unless it is over. */
export function nextStatus({ appointmentStatus: status, childAppointments }: Appointment) {
  if (status === 'approved') return 'in_progress';
  const goesOn = childAppointments.some(({ status }) => !missed.includes(status) && status !== 'finished');
  if (status === 'in_progress') return goesOn ? 'finished' : 'paying';
  return status === 'paying' ? 'finished' : null;
}

/** The acts of an invoice by tooth and face: "11M (C1+C2*E), C3". If none has a code, their labels. */
export function detailedCodes(
  lines: readonly Pick<CnsCodeLine, 'code' | 'desc' | 'suffixes' | 'dent' | 'face'>[],
): string {
  const groups = new Map<string, Set<string>>();
  for (const { code, suffixes, dent, face } of lines) {
    if (!code.trim()) continue;
    const place = dent.trim() + face.trim();
    const label = [code.trim().toUpperCase(), ...new Set(suffixes.filter(Boolean))].join('*');
    groups.set(place, (groups.get(place) ?? new Set<string>()).add(label));
  }
  if (!groups.size) {
    return lines
      .map(({ desc }) => desc.trim())
      .filter(Boolean)
      .join(', ');
  }
  return [...groups]
    .map(([place, labels]) => (place ? `${place} (${[...labels].join('+')})` : [...labels].join('+')))
    .join(', ');
}
