/*
 * Ties each booking request key to one appointment, and indexes appointments by their length in
 * days and by note type.
 */
import { script } from './makers.ts';

export const step = script(`
  CREATE TABLE calendar_booking_requests (
    request_key TEXT PRIMARY KEY,
    appointment_id INTEGER NOT NULL
  );
  CREATE INDEX idx_calendar_appointments_length ON calendar_appointments (julianday(end_at) - julianday(start_at));
  CREATE INDEX idx_calendar_appointments_note_type ON calendar_appointments (note_type_id)
    WHERE note_type_id IS NOT NULL;
`);
