/*
 * Holds how far the calendar transfer has come, in memory only, and announces each new status for
 * every doctor held here.
 */
import type { CalendarTransferProgress } from '#shared/agenda/status.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';

/** One transfer runs at a time on this computer. */
let progress: CalendarTransferProgress = { state: 'idle', done: 0, total: 0 };

export const getCalendarTransferStatus = (): CalendarTransferProgress => progress;

export function setCalendarTransferStatus(next: CalendarTransferProgress): void {
  // Stored before the announcements, so a listener that reads the status at once gets the new one.
  progress = next;
  for (const doctor of heldDoctors()) announce('agendaMode', doctor);
}
