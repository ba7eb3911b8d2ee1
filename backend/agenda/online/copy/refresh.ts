/*
 * Keeps the copy fresh by reading the agenda of each copied doctor at intervals. A timer runs
 * `refreshCalendarCopy` and then schedules the next run, and a reconnection can bring that run
 * forward. For each doctor all reading comes first, then the cleaning, then the new `SAVED_AT`, so
 * a failed reading leaves the old time standing. The pending timer and the running flag are shared
 * by the whole module.
 */
import type { DoctorData } from '../../../core/database.ts';
import { storeSetting } from '../../../db/settings.ts';
import { onlineDoctorId } from '../../../online/online.ts';
import { addMinutesDb, dbToIso } from '../../offline/rows.ts';
import {
  countOutages,
  isCalendarCopyMode,
  keepsCalendarCopy,
  onReconnected,
  stopConnection,
} from '../connection.ts';
import { Fields, readList } from '../fields.ts';
import { getPracticesByDoctorIds } from '../practices.ts';
import { askOnlineAgenda } from '../request.ts';
import { copyWindow } from './appointments.ts';
import { cleanCalendarCopy } from './copy.ts';
import { listCopyDoctors, SAVED_AT } from './doctors.ts';

const SECOND = 1_000;
/** In minutes. */
const MONTH = 31 * 1440;
/** Each delay has a random part, so that practices don't all ask at once. */
const upTo = (most: number) => Math.random() * most;

/**
 * At most one refresh is pending. `due` is in epoch milliseconds, so that a new request can be
 * compared with it.
 */
let scheduled: { due: number; timer: NodeJS.Timeout } | undefined;
let isRunning = false;

export function startCalendarCopyJob(): void {
  onReconnected(refreshSoon);
  scheduleCalendarCopyRefresh(60 * SECOND + upTo(120 * SECOND));
}

const refreshSoon = () => scheduleCalendarCopyRefresh(30 * SECOND + upTo(300 * SECOND));

export function stopCalendarCopyJob(): void {
  clearTimeout(scheduled?.timer);
  scheduled = undefined;
  stopConnection();
}

/** Brings the copy up to date after a delay, unless that is due earlier already. */
export function scheduleCalendarCopyRefresh(delay: number): void {
  const due = Date.now() + delay;
  // The earlier one wins: with a refresh due in 600 seconds, a request for 900 is ignored, and one
  // for 100 replaces it.
  if (scheduled && scheduled.due <= due) return;
  clearTimeout(scheduled?.timer);
  const timer = setTimeout(async () => {
    // Cleared before the run, or the old entry, whose due time has passed, would block each later
    // request at the check above.
    scheduled = undefined;
    await refreshCalendarCopy();
    scheduleCalendarCopyRefresh(900 * SECOND + upTo(300 * SECOND));
  }, delay).unref();
  scheduled = { due, timer };
}

/** Reads everything that the copy is to hold. The answers enter it on their way. */
export async function refreshCalendarCopy(): Promise<void> {
  if (isRunning || !keepsCalendarCopy() || isCalendarCopyMode()) return;
  isRunning = true;
  // A count also reveals an outage that began and ended during the reading, which the current mode
  // wouldn't show.
  const before = countOutages();
  const refreshed: number[] = [];
  try {
    for (const here of listCopyDoctors()) {
      try {
        const persons = await readAgenda(here);
        // Ends the whole run, as the list of persons may not be a fresh one, and cleaning by it
        // could drop rows wrongly.
        if (countOutages() !== before) return;
        await cleanCalendarCopy(here.db, persons);
        storeSetting(here.db, SAVED_AT, new Date().toISOString());
        refreshed.push(onlineDoctorId(here.db)!);
      } catch (error) {
        console.error(`Calendar copy: doctor ${here.doctor} not refreshed:`, (error as Error).name);
        // One doctor's failure doesn't keep the others from their refresh, but once the copy is in
        // use there is nothing to read from.
        if (isCalendarCopyMode()) return;
      }
    }
    if (refreshed.length) await getPracticesByDoctorIds(refreshed);
  } catch (error) {
    console.error('Calendar copy: refresh failed:', (error as Error).name);
  } finally {
    isRunning = false;
  }
}

/** The copy's window in months. Reading one answer for all of it would hold up everything else. */
export function copyPeriods(): { from: string; to: string }[] {
  // Four bounds give three periods: days 0 to 31, days 31 to 62, and from day 62 to the end of the
  // window. Each begins where the one before ends, so no gap is left.
  const { from, to } = copyWindow();
  const starts = [from, addMinutesDb(from, MONTH), addMinutesDb(from, 2 * MONTH), to].map(dbToIso);
  return starts.slice(1).map((end, index) => ({ from: starts[index]!, to: end }));
}

/**
 * Asks one request after another; two persons and one practice make 16. The ids returned decide
 * whose rows survive the cleaning, so a failed request must throw rather than shorten the list.
 */
async function readAgenda(here: DoctorData): Promise<number[]> {
  const idOf = (entry: unknown) => new Fields(entry).id('id');
  const persons = readList(await askOnlineAgenda(here, 'GET calendar/appointment-persons'), idOf);
  for (const person of persons) {
    await askOnlineAgenda(here, `GET search/appointment-reasons/person/${person}`);
    await askOnlineAgenda(here, `GET calendar/persons/${person}/working-hours`);
    await askOnlineAgenda(here, `GET calendar/persons/${person}/working-hours-exceptions`);
    for (const query of copyPeriods())
      await askOnlineAgenda(here, `GET appointments/person/${person}`, { query });
  }
  await askOnlineAgenda(here, 'GET calendar/manage/doctor/note-types');
  for (const practice of readList(await askOnlineAgenda(here, 'GET calendar/practices'), idOf))
    await askOnlineAgenda(null, `GET practices/${practice}/persons`);
  return persons;
}
