import {
  type CalendarMode,
  type CalendarPracticeStatus,
  calendarModes,
  type DoctorRegistrationStatus,
  isAgendaOffline,
} from '#shared/agenda/status.ts';
import { isDemoDoctor } from '../core/data/demo-practice.ts';
import { getIsServer, getPractice } from '../core/data/installation.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { otherDoctors } from '../db/doctor-databases.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { hasDoctorSeed, keepOnlineDoctor, onlineDoctorId } from '../online/online.ts';
import { hasFeed } from './ics/address.ts';
import { createPerson, listPersons } from './offline/persons.ts';
import { createReason } from './offline/reasons.ts';
import { getCalendarTransferStatus } from './transfer/progress.ts';

const MODE = 'calendarPracticeMode';
/** When the doctor joined the offline agenda. It keeps the default person from being added twice. */
const OPENED_AT = 'calendarOfflineOpenedAt';

/** A doctor without a mode of his own follows his colleagues, unless he already uses the online agenda. */
export function getDoctorCalendarMode(here: DoctorData): CalendarMode {
  const own = storedMode(here.db);
  return own === 'none' && onlineDoctorId(here.db) === null ? getCalendarPracticeMode(here) : own;
}

/** Whether the online agenda holds this doctor's appointments. */
export function isDoctorOnline(here: DoctorData): boolean {
  const mode = getDoctorCalendarMode(here);
  return (mode === 'none' || mode === 'transferred') && onlineDoctorId(here.db) !== null;
}

function getCalendarPracticeMode(here: DoctorData): CalendarMode {
  const modes = [here, ...otherDoctors(here.doctor)].map(({ db }) => storedMode(db));
  return (['transferring', 'offline', 'transferred'] as const).find((mode) => modes.includes(mode)) ?? 'none';
}

/**
 * Moves the doctors who are in the mode `from` to the mode `to`, each in one transaction with `alongside`. One without
 * a mode of his own is left alone: he follows the others, or already uses the online agenda.
 */
export function setCalendarPracticeModeOnAllDbs(
  here: DoctorData,
  from: CalendarMode,
  to: CalendarMode,
  alongside: (each: DoctorData) => void = () => {},
): void {
  for (const each of doctorsInMode(here, from))
    each.db.transaction(() => {
      alongside(each);
      writeSetting(each.db, each.doctor, MODE, to);
      announce('agendaMode', each.doctor);
    });
}

/** Returns the doctors of the practice whose own mode this is. */
export const doctorsInMode = (here: DoctorData, mode: CalendarMode): DoctorData[] =>
  [here, ...otherDoctors(here.doctor)].filter(({ db }) => storedMode(db) === mode);

/** Returns the doctors of the offline practice agenda, also after its move online. */
export const listOfflineAgendaDoctors = (here: DoctorData): DoctorData[] =>
  [here, ...otherDoctors(here.doctor)].filter(
    ({ db }) => storedMode(db) !== 'none' && readSetting(db, OPENED_AT) !== null,
  );

const storedMode = (db: Database): CalendarMode => {
  const stored = readSetting(db, MODE);
  return calendarModes.find((mode) => mode === stored) ?? 'none';
};

/**
 * Keeps the agenda online when a backup from before its move there replaces the database. Returns whether it was one: its
 * cards then have the patients' ids of the offline agenda.
 */
export function keepAgendaOnline(here: DoctorData, replaced: Database): boolean {
  const { db, doctor } = here;
  keepOnlineDoctor(here, replaced);
  if (storedMode(replaced) !== 'transferred' || storedMode(db) === 'transferred') return false;
  for (const key of [MODE, OPENED_AT]) writeSetting(db, doctor, key, readSetting(replaced, key));
  announce('agendaMode', doctor);
  return true;
}

export function getCalendarPracticeStatus(here: DoctorData): Omit<CalendarPracticeStatus, 'connection'> {
  const mode = getCalendarPracticeMode(here);
  return {
    mode,
    doctorMode: getDoctorCalendarMode(here),
    isServer: getIsServer(),
    hasOnlineDoctor: mode !== 'transferred' && hasOnlineDoctorOnServer(here),
    transfer: getCalendarTransferStatus(),
    practice: mode === 'transferred' ? getPractice() : null,
  };
}

const hasOnlineDoctorOnServer = (here: DoctorData): boolean =>
  [here, ...otherDoctors(here.doctor)].some(isDoctorOnline);

/** With `openCalendar`, a doctor who is new to a practice with an offline agenda joins it first. */
export function getDoctorRegistrationStatus(
  here: DoctorData,
  openCalendar: boolean,
): DoctorRegistrationStatus {
  const { db, doctor } = here;
  const practiceMode = getDoctorCalendarMode(here);
  if (openCalendar && practiceMode === 'offline' && wantsOwnAgenda(db)) ensureOfflineDoctor(here);
  const isOffline = isAgendaOffline(practiceMode);
  const offlineAgendaOpened = isOffline && readSetting(db, OPENED_AT) !== null;
  const isDemo = isDemoDoctor(doctor);
  const externalId = onlineDoctorId(db);
  return {
    doctorExternalId: externalId === null ? null : String(externalId),
    hasSeed: hasDoctorSeed(db),
    hasIcsLink: hasFeed(db) || isDemo,
    icsLiteAndFull: liteAndFull(db),
    practiceMode,
    canChooseAgenda: getIsServer() && practiceMode === 'none' && !hasOnlineDoctorOnServer(here),
    offlineAgendaOpened,
    offlineAgendaNeedsServer: !getIsServer() && !isDemo && isOffline && (offlineAgendaOpened || !hasFeed(db)),
  };
}

const liteAndFull = (db: Database) => readSetting(db, 'calendar-ics-lite-and-full');
/** A doctor who works from another program's feed gets no column unless he asks for both agendas. */
const wantsOwnAgenda = (db: Database): boolean => !hasFeed(db) || liteAndFull(db) === 'full';

/** Gives every doctor on this computer the offline agenda. */
export function chooseOfflineAgenda(here: DoctorData): void {
  const mode = getCalendarPracticeMode(here);
  if (mode === 'transferring' || mode === 'transferred') refuse('calendar_transferring');
  if (isDoctorOnline(here)) refuse('agenda_is_online');
  ensureOfflineDoctor(here);
  for (const colleague of otherDoctors(here.doctor)) {
    if (wantsOwnAgenda(colleague.db) && !isDoctorOnline(colleague)) ensureOfflineDoctor(colleague);
    else announce('agendaMode', colleague.doctor);
  }
}

/** Puts the doctor into the offline agenda, with one person and one reason to begin with. */
export function ensureOfflineDoctor(here: DoctorData): void {
  const { db, doctor } = here;
  if (storedMode(db) !== 'none' && readSetting(db, OPENED_AT)) return;
  db.transaction(() => {
    if (!listPersons(here).length) {
      createPerson(here, { name: doctorDisplayName(db) ?? doctor, isSelectableAsParent: true });
      createReason(here, { reasonName: 'Consultation', isDefault: true });
    }
    writeSetting(db, doctor, MODE, 'offline');
    writeSetting(db, doctor, OPENED_AT, new Date().toISOString());
    announce('agendaMode', doctor);
  });
}
