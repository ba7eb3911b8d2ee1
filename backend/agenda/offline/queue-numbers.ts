import { addDays } from '#shared/dates.ts';
import type { Database } from '../../core/database.ts';

const SLOT_MINUTES = 90;
const HIGHEST = 999;

/**
 * Numbers a person's appointments on the UTC day of a moment. An appointment gets the index of its 90-minute slot plus
 * its place in that slot, so a booking changes no number outside its own slot.
 */
export function recalculateQueueForPersonDay(db: Database, person: number, moment: string): void {
  const day = moment.slice(0, 10);
  const appointments = db.all<{ id: number; start: string; stored: number }>`
    SELECT id, start_at AS start, queue_number AS stored
    FROM calendar_appointments CROSS JOIN calendar_appointment_persons ON appointment_id = id
    WHERE person_id = ${person} AND start_at >= ${day} AND start_at < ${addDays(day, 1)}
      AND appointment_type <> 'note'
    ORDER BY start_at, id`;
  const taken = new Map<number, number>();
  for (const { id, start, stored } of appointments) {
    const slot = Math.floor((Number(start.slice(11, 13)) * 60 + Number(start.slice(14, 16))) / SLOT_MINUTES);
    const place = (taken.get(slot) ?? 0) + 1;
    taken.set(slot, place);
    const number = Math.min(slot + place, HIGHEST);
    if (number !== stored) db.run`UPDATE calendar_appointments SET queue_number = ${number} WHERE id = ${id}`;
  }
}

/** Returns the person in whose queue an appointment stands: the first who offers its reason, else its first person. */
export const primaryPersonOf = (db: Database, id: number): number | undefined =>
  db.value<number>`
    SELECT link.person_id FROM calendar_appointments AS a
      JOIN calendar_appointment_persons AS link ON link.appointment_id = a.id
      LEFT JOIN calendar_reason_persons AS offer
        ON offer.reason_id = a.appointment_reason_id AND offer.person_id = link.person_id AND offer.is_main = 1
    WHERE a.id = ${id} ORDER BY offer.person_id IS NULL, link.person_id LIMIT 1`;
