import type { CalendarConnection } from '#shared/agenda/status.ts';
import { heldDoctors } from '../../../core/data/installation.ts';
import type { Database, DoctorData } from '../../../core/database.ts';
import { databaseOf } from '../../../db/doctor-databases.ts';
import { readSetting } from '../../../db/settings.ts';
import { isDoctorOnline } from '../../mode.ts';
import { isCalendarCopyMode, keepsCalendarCopy } from '../connection.ts';
import { type CopiedRequest, isPracticeWide } from './requests.ts';

/** The doctors whose online agenda is copied here. A database that can't be opened is left out. */
export function listCopyDoctors(): DoctorData[] {
  if (!keepsCalendarCopy()) return [];
  return heldDoctors().flatMap((doctor) => {
    try {
      const here = { doctor, db: databaseOf(doctor) };
      return isDoctorOnline(here) ? here : [];
    } catch {
      return [];
    }
  });
}

export const databasesOf = (here: DoctorData | null, request: CopiedRequest): Database[] =>
  isPracticeWide(request) ? listCopyDoctors().map(({ db }) => db) : here ? [here.db] : [];

/** When a doctor's copy was last brought up to date as a whole. */
export const SAVED_AT = 'calendarCopySavedAt';

/** What a page tells about the copy: whether it is in use, and from when it is. */
export function getCalendarConnection(): CalendarConnection {
  const saved = listCopyDoctors().map(({ db }) => readSetting(db, SAVED_AT) ?? '');
  return { state: isCalendarCopyMode() ? 'copy' : 'online', savedAt: saved.sort().at(-1) || null };
}
