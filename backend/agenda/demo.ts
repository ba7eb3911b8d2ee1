import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import type { Database } from '../core/database.ts';
import { type DemoPractice, insertRow, type Row } from '../core/demo-practice.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { ensureOfflineDoctor } from './mode.ts';

const DAYS = 21;
/** Queue numbers restart in each block of this many minutes. */
const QUEUE_MINUTES = 90;
const reasons = [
  { reason_name: 'Consultation', color: '#0e8193', duration_minutes: 20, is_default: 1 },
  { reason_name: 'Contrôle', color: '#40a37a', duration_minutes: 15, is_default: 0 },
  { reason_name: 'Bilan de santé', color: '#c9822b', duration_minutes: 40, is_default: 0 },
];
/** The appointment times of a day, each with the index of its reason. */
const slots: [time: string, reason: number][] = [
  ['08:00', 1],
  ['08:20', 0],
  ['08:40', 0],
  ['09:00', 2],
  ['09:40', 0],
  ['10:00', 1],
  ['10:20', 0],
  ['10:40', 0],
  ['11:00', 2],
  ['14:00', 0],
  ['14:20', 1],
  ['14:40', 0],
  ['15:00', 2],
  ['15:40', 0],
  ['16:00', 0],
  ['16:20', 1],
  ['16:40', 0],
];

/** Seeds three weeks of appointments from today. Every fourth slot stays free, shifted each day. */
export function* seedDemo({ doctors }: DemoPractice): Iterable<number> {
  // Appointments keep their ids when they move between doctors, so ids are unique across the practice.
  let lastId = 0;
  for (const [index, { db }] of doctors.entries()) {
    db.transaction(() => fillAgenda(db, () => ++lastId));
    ensureOfflineDoctor(doctors[index]!);
    yield (index + 1) / doctors.length;
  }
}

function fillAgenda(db: Database, newId: () => number): void {
  const now = utcMoment();
  const add = (table: string, row: Row) =>
    insertRow(db, table, { id: newId(), ...row, created_at: now, updated_at: now });

  const full_name = doctorDisplayName(db);
  const person_id = add('calendar_persons', { full_name, role_id: 1, is_selectable_as_parent: 1 });
  for (let day_of_week = 1; day_of_week <= 7; day_of_week++) {
    const hours = { start_time: '08:00:00', end_time: '18:00:00' };
    add('calendar_person_working_hours', { person_id, day_of_week, ...hours });
  }
  const reasonIds = reasons.map((reason) => add('calendar_reasons', reason));
  for (const reason_id of reasonIds) insertRow(db, 'calendar_reason_persons', { reason_id, person_id });

  const patients = agendaPatients(db).map((patient) => add('calendar_temp_patients', patient));
  let turn = 0;
  for (let day = 0; day < DAYS; day++) {
    const places = new Map<number, number>();
    for (const [position, [time, reason]] of slots.entries()) {
      if ((position + day) % 4 === 3) continue;
      const start = new Date(`${addDays(localDay(), day)}T${time}:00`);
      const stretch = Math.floor((start.getUTCHours() * 60 + start.getUTCMinutes()) / QUEUE_MINUTES);
      places.set(stretch, (places.get(stretch) ?? 0) + 1);
      const appointment_id = add('calendar_appointments', {
        patient_temp_id: patients[turn++ % patients.length],
        appointment_reason_id: reasonIds[reason],
        start_at: utcMoment(start),
        end_at: utcMoment(new Date(start.getTime() + reasons[reason]!.duration_minutes * 60_000)),
        queue_number: stretch + places.get(stretch)!,
      });
      insertRow(db, 'calendar_appointment_persons', { appointment_id, person_id });
    }
  }
}

/** Some patients booked by phone and aren't linked to a card yet. */
const agendaPatients = (db: Database): Row[] =>
  db.all<Row>`
    SELECT iif(id % 8, id, NULL) AS external_patient_id, iif(id % 8, CAST(matricule AS TEXT), NULL) AS matricule,
      iif(id % 8, email, NULL) AS email, phone, name, surname, maiden_name, title
    FROM patients WHERE phone IS NOT NULL ORDER BY id * 37 % 101 LIMIT 60`;
