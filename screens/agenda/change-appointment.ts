import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { Observable } from '../data/observable.ts';
import { type InputOf, makeRequest, queryClient } from '../data/operations.ts';
import { refuseMove } from './move-refusals.ts';

/** The fields that can be changed, with their names in the call. */
const columns = {
  startAt: 'start_at',
  endAt: 'end_at',
  appointmentStatus: 'appointment_status',
  appointmentReasonId: 'appointment_reason_id',
  doctenaVisitReasonId: 'doctena_visit_reason_id',
  patientId: 'patient_id',
  patientTempId: 'patient_temp_id',
  doctorNote: 'doctor_note',
  patientNote: 'patient_note',
  noteText: 'note_text',
  noteTypeId: 'note_type_id',
  parentId: 'parent_id',
} as const satisfies { [Field in keyof Appointment]?: keyof InputOf<'update-appointment'> };

/** An absent field stays; null clears it. */
export type AppointmentChanges = Partial<Pick<Appointment, keyof typeof columns>>;

/**
 * Moves, resizes or edits an appointment of `person`, or changes its status. Every list shows the result at once, and
 * goes back if this rejects; the caller tells the user why. A move `to` another person takes only times and a reason, and
 * the online agenda tells the patient unless `notifyPatient` is false. `shown` is what follows from the changes, and
 * only the lists need.
 */
export async function changeAppointment(
  person: CalendarPerson,
  appointment: Appointment,
  changes: AppointmentChanges,
  {
    to = person,
    notifyPatient,
    shown,
  }: { to?: CalendarPerson; notifyPatient?: boolean; shown?: Partial<Appointment> } = {},
): Promise<void> {
  const given = Object.entries(changes).filter(([, value]) => value !== undefined);
  const change: Change = {
    before: appointment,
    fields: {
      ...shown,
      ...Object.fromEntries(given),
      ...(to.id !== person.id && { personId: to.id, personFullName: to.name }),
    },
    fromPersonId: person.id,
    toPersonId: to.id,
  };
  pendingChanges.add(change);
  try {
    const { id } = appointment;
    if (to.id === person.id) {
      const input = Object.fromEntries(
        given.map(([field, value]) => [columns[field as keyof typeof columns], value]),
      );
      await makeRequest('update-appointment', { ...input, id }, person.doctorCode);
    } else {
      const { startAt, endAt, appointmentReasonId } = changes;
      const persons = { fromPersonId: person.id, toPersonId: to.id, targetDoctorCode: to.doctorCode };
      const input = { id, startAt, endAt, appointmentReasonId, notifyPatient, ...persons };
      const result = await makeRequest('move-appointment', input, person.doctorCode);
      if (!result.ok) refuseMove(result.code);
    }
    keepUntilRefetched(change);
  } finally {
    pendingChanges.remove(change);
  }
}

interface Change {
  before: Appointment;
  fields: Partial<Appointment>;
  fromPersonId: number;
  toPersonId: number;
}

type Range = { person: number; from: string; to: string };

class PendingChanges extends Observable<{ changes: readonly Change[] }> {
  add(change: Change): void {
    this.update({ changes: [...this.state.changes, change] });
  }

  remove(change: Change): void {
    this.update({ changes: this.state.changes.filter((each) => each !== change) });
  }

  concern(appointmentId: number): boolean {
    return this.state.changes.some(({ before }) => before.id === appointmentId);
  }
}

/** The changes that are being saved. They lie over the cache, so that a refetch in between can't undo them. */
export const pendingChanges = new PendingChanges({ changes: [] });

/** Returns a person's list for a range as it will be after a change. */
export function withChange(list: Appointment[], change: Change, range: Range): Appointment[] {
  if (range.person !== change.fromPersonId && range.person !== change.toPersonId) return list;
  const listed = list.find(({ id }) => id === change.before.id);
  const isMove = change.fromPersonId !== change.toPersonId || change.fields.startAt !== undefined;
  // A colleague has moved it away since it was opened.
  if (!listed && !isMove) return list;
  const after = { ...(listed ?? change.before), ...change.fields };
  const [start, end] = [Date.parse(after.startAt), Date.parse(after.endAt)];
  const belongs =
    range.person === change.toPersonId && start < Date.parse(range.to) && end > Date.parse(range.from);
  const others = listed ? list.filter((each) => each !== listed) : list;
  if (!belongs) return others;
  return [...others, after].sort((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt) || a.id - b.id);
}

/**
 * The back end's announcement refetches the lists, perhaps a moment after its answer. Until then they hold the change,
 * so that nothing jumps back.
 */
function keepUntilRefetched(change: Change): void {
  for (const [key, list] of queryClient.getQueriesData<Appointment[]>({
    queryKey: ['agenda-appointments'],
  })) {
    const after = list && withChange(list, change, key[1] as Range);
    if (after !== list) queryClient.setQueryData(key, after);
  }
}
