import type { AppointmentStatus } from '#shared/agenda/appointment.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import { isPublicHoliday } from '#shared/public-holidays.ts';
import { type DemoPractice, Dice } from '../core/data/demo-practice.ts';
import type { DoctorData } from '../core/database.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { writeSetting } from '../db/settings.ts';
import { ensureOfflineDoctor } from './mode.ts';
import { type EntryRow, insertEntry } from './offline/entries.ts';
import { saveNoteType } from './offline/note-types.ts';
import { createPerson } from './offline/persons.ts';
import { recalculateQueueForPersonDay } from './offline/queue-numbers.ts';
import { createReason } from './offline/reasons.ts';
import { addMinutesDb } from './offline/rows.ts';
import { createTempPatient, createTempPatientFromLocal } from './offline/temp-patients.ts';
import { replaceWorkingHours, saveException } from './offline/working-hours.ts';

const [DAYS_BEFORE, DAYS_AFTER] = [14, 28];
/** However late the demo is opened, this many of today's patients are still to be seen. */
const STILL_WAITING = 4;

interface Column {
  shifts: [start: string, end: string][];
  /** The first is the default. */
  reasons: [name: string, minutes: number, color: string, weight: number][];
}

const doctorColumn: Column = {
  shifts: [
    ['08:00', '12:00'],
    ['14:00', '18:00'],
  ],
  reasons: [
    ['Consultation', 20, '#06b6d4', 10],
    ['Contrôle', 15, '#10b981', 5],
    ['Bilan de santé', 40, '#8b5cf6', 2],
    ['Urgence', 15, '#ef4444', 1],
  ],
};
const nurseColumn: Column = {
  shifts: [['07:30', '12:00']],
  reasons: [
    ['Prise de sang', 10, '#ec4899', 5],
    ['Vaccination', 5, '#84cc16', 2],
    ['Pansement', 20, '#f97316', 2],
    ['ECG', 15, '#3b82f6', 2],
  ],
};
const remarks = [
  'Apporte ses derniers résultats',
  'Renouvellement d’ordonnance',
  'Vient avec sa fille',
  'Rappeler la veille',
  'Certificat pour le sport',
];
/** People who booked by telephone and have no card. */
const callers = [
  { title: 'Madame', surname: 'Lentz', name: 'Noémie', phone: '621 000 141' },
  { title: 'Monsieur', surname: 'Baptista', name: 'Rui', phone: '691 000 278' },
  { title: 'Madame', surname: 'Okafor', name: 'Grace', phone: '661 000 352' },
  { title: 'Monsieur', surname: 'Thill', name: 'Gaston', phone: '621 000 467' },
];

/** Seeds six weeks around today. The first doctor has a nurse. */
export function* seedDemo({ doctors, dietitian }: DemoPractice): Iterable<number> {
  const all = [...doctors, dietitian];
  for (const [index, here] of all.entries()) {
    here.db.transaction(() => fillAgenda(here, new Dice(71 + index), index === 0));
    yield (index + 1) / all.length;
  }
}

function fillAgenda(here: DoctorData, dice: Dice, hasNurse: boolean): void {
  const patients = seedPatients(here);
  const name = doctorDisplayName(here.db) ?? here.doctor;
  const doctor = createPerson(here, { name, isSelectableAsParent: true, showSchoolHolidays: true }).id;
  const visits = fillColumn(here, dice, doctor, doctorColumn, patients);
  seedNotes(here, doctor);
  if (hasNurse) {
    const nurse = createPerson(here, { name: 'Léa Hoffmann', role: 2, isSelectableAsChild: true }).id;
    const treatments = fillColumn(here, dice, nurse, nurseColumn, patients);
    linkCheckUps(here, visits, treatments);
  }
  ensureOfflineDoctor(here);
  // The demo also has an external feed, which would otherwise hide this agenda.
  writeSetting(here.db, here.doctor, 'calendar-ics-lite-and-full', 'full');
  // The default, a direct payment, needs the CNS.
  for (const mode of ['Doctor', 'Practice'])
    writeSetting(here.db, here.doctor, `calendar${mode}QueueViewFastInvoiceType`, 'Classicv2');
}

/** Most are linked to a card. Every tenth gave only a name and a number, by which his card can be found. */
function seedPatients(here: DoctorData): number[] {
  const cards = here.db.all<{ id: number; title: string; surname: string; name: string; phone: string }>`
    SELECT id, title, surname, name, phone FROM patients
    WHERE phone IS NOT NULL AND deleted_at IS NULL ORDER BY id * 37 % 101 LIMIT 150`;
  const patients = cards.map(({ id, ...known }, index) =>
    index % 10 === 9 ? createTempPatient(here, known, null) : createTempPatientFromLocal(here, id),
  );
  for (const [index, caller] of callers.entries())
    patients.splice(5 + index * 23, 0, createTempPatient(here, caller, null));
  return patients;
}

type Booked = Pick<EntryRow, 'id' | 'start_at' | 'end_at' | 'patient_temp_id'> & {
  reason: AppointmentReason;
};

/** Returns the appointments of the coming days. */
function fillColumn(
  here: DoctorData,
  dice: Dice,
  person: number,
  column: Column,
  patients: number[],
): Booked[] {
  const reasons = column.reasons.map(([reasonName, durationMinutes, color, weight], index) => {
    const fields = { reasonName, durationMinutes, color, isDefault: index === 0, personIds: [person] };
    return [weight, createReason(here, fields)] as const;
  });
  const week = [1, 2, 3, 4, 5].flatMap((dayOfWeek) =>
    column.shifts.map(([start, end]) => ({ dayOfWeek, startTime: `${start}:00`, endTime: `${end}:00` })),
  );
  replaceWorkingHours(here, person, week);

  const coming: Booked[] = [];
  let turn = dice.between(0, patients.length);
  for (let offset = -DAYS_BEFORE; offset <= DAYS_AFTER; offset++) {
    const day = addDays(localDay(), offset);
    if (!isWorkday(day) && offset !== 0) continue;
    const shifts = column.shifts.map(([start, end]) => ({ startAt: at(day, start), endAt: at(day, end) }));
    // Somebody who tries the demo on a weekend finds the practice on duty.
    if (!isWorkday(day))
      for (const shift of shifts) saveException(here, { person, status: 'available', ...shift });

    const fullness = (column === nurseColumn ? 0.5 : 0.85) * Math.min(1, 1.2 - offset / DAYS_AFTER);
    const slots = shifts.flatMap((shift) => planShift(dice, shift, reasons, fullness));
    const ended = slots.filter(({ end_at }) => end_at < utcMoment()).length;
    const current = Math.min(ended, slots.length - 1 - STILL_WAITING);
    for (const [index, { reason, ...times }] of slots.entries()) {
      const row = {
        ...times,
        patient_temp_id: patients[turn++ % patients.length]!,
        appointment_reason_id: reason.id,
        appointment_status: offset === 0 ? statusToday(index, current) : statusOn(dice, offset),
        doctor_note: dice.chance(0.12) ? dice.oneOf(remarks) : null,
      };
      const id = insertEntry(here.db, row, [person]);
      if (offset > 0 && row.appointment_status === 'approved') coming.push({ ...row, id, reason });
    }
    for (const moment of shifts.flatMap(Object.values)) recalculateQueueForPersonDay(here.db, person, moment);
  }
  return coming;
}

function planShift(
  dice: Dice,
  { startAt, endAt }: { startAt: string; endAt: string },
  reasons: (readonly [number, AppointmentReason])[],
  fullness: number,
) {
  const slots = [];
  for (let start_at = startAt; ; ) {
    const reason = dice.weighted(reasons);
    const end_at = addMinutesDb(start_at, reason.durationMinutes);
    if (end_at > endAt) return slots;
    if (dice.chance(fullness)) slots.push({ start_at, end_at, reason });
    // An emergency is squeezed in beside the next patient.
    if (reason.reasonName.fr !== 'Urgence') start_at = end_at;
  }
}

function statusToday(index: number, current: number): AppointmentStatus {
  if (index > current || current <= 0) return 'approved';
  if (index === current) return 'in_progress';
  return index === current - 1 ? 'paying' : 'finished';
}

const statusOn = (dice: Dice, offset: number): AppointmentStatus =>
  dice.weighted<AppointmentStatus>([
    [40, offset < 0 ? 'finished' : 'approved'],
    [offset < 0 ? 2 : 0, 'no_show'],
    [1, 'rejected'],
  ]);

/** A morning's check-up goes on with the nurse's next appointment. */
function linkCheckUps({ db }: DoctorData, visits: Booked[], treatments: Booked[]): void {
  for (const visit of visits.filter(({ reason }) => reason.reasonName.fr === 'Bilan de santé')) {
    const next = treatments.find(({ start_at }) => start_at >= visit.end_at);
    if (!next || next.start_at > addMinutesDb(visit.end_at, 20)) continue;
    db.run`UPDATE calendar_appointments SET parent_id = ${visit.id}, patient_temp_id = ${visit.patient_temp_id}
      WHERE id = ${next.id}`;
  }
}

function seedNotes(here: DoctorData, person: number): void {
  const meeting = saveNoteType(here, { name: 'Réunion', color: '#64748b' }).id;
  const visit = saveNoteType(here, { name: 'Visite à domicile', color: '#eab308', sortOrder: 1 }).id;
  const notes: Record<number, [type: number, text: string, start: string, end: string]> = {
    2: [meeting, 'Réunion d’équipe', '12:30', '13:30'],
    4: [visit, 'Tournée à la maison de soins', '12:15', '13:45'],
  };
  for (let offset = -DAYS_BEFORE; offset <= DAYS_AFTER; offset++) {
    const day = addDays(localDay(), offset);
    const note = isWorkday(day) && notes[weekdayOf(day)];
    if (!note) continue;
    const [note_type_id, note_text, start, end] = note;
    const row = { note_type_id, note_text, start_at: at(day, start), end_at: at(day, end) };
    insertEntry(here.db, { ...row, appointment_type: 'note', appointment_status: 'busy' }, [person]);
  }
  const leave = addDays(localDay(), DAYS_AFTER + 1);
  const week = { startAt: at(leave, '00:00'), endAt: at(addDays(leave, 7), '00:00') };
  saveException(here, { person, status: 'unavailable', ...week });
}

const at = (day: string, time: string): string => utcMoment(new Date(`${day}T${time}:00`));
const weekdayOf = (day: string): number => new Date(`${day}T12:00:00Z`).getUTCDay();
const isWorkday = (day: string): boolean => weekdayOf(day) % 6 !== 0 && !isPublicHoliday(day);
