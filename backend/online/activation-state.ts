import type { DoctorCode } from '../core/data/doctor-code.ts';
import { setConfigDoctorArveloExternalId } from '../core/data/installation.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { hasDoctorSeed, SEED, saveDoctorSeed } from './doctor-key.ts';

/** The id and code that a doctor entered, while the service waits for the signed agreements. Memory only. */
export const pendingAgendaActivations = new Map<DoctorCode, { doctorId: number; code: string }>();

export const ONLINE_ID = 'doctorArveloExternalId';
export const AGENDA_ACTIVATED_AT = 'agendaActivatedAt';

/** The doctor's id at the online agenda, or null until the agenda is activated. */
export const onlineDoctorId = (db: Database): number | null => Number(readSetting(db, ONLINE_ID)) || null;

/** Records that the service knows the doctor's keys. */
export function saveOnlineDoctor({ db, doctor }: DoctorData, id: number): void {
  db.transaction(() => {
    writeSetting(db, doctor, ONLINE_ID, String(id));
    writeSetting(db, doctor, AGENDA_ACTIVATED_AT, new Date().toISOString());
  });
  // Workstations copy this file's value, to follow the doctor's live events.
  setConfigDoctorArveloExternalId(id, doctor);
}

/** Lets a restored database go on with the id and keys that the service knows, if its backup is from before them. */
export function keepOnlineDoctor({ db, doctor }: DoctorData, replaced: Database): void {
  if (onlineDoctorId(replaced) === null || !hasDoctorSeed(replaced)) return;
  for (const key of [SEED, ONLINE_ID, AGENDA_ACTIVATED_AT])
    writeSetting(db, doctor, key, readSetting(replaced, key));
}

/** Gives the doctor a new seed. The service doesn't know its keys yet, so he must activate the online agenda. */
export function replaceDoctorSeed(here: DoctorData, seed: string): void {
  here.db.transaction(() => {
    saveDoctorSeed(here, seed);
    for (const key of [ONLINE_ID, AGENDA_ACTIVATED_AT]) writeSetting(here.db, here.doctor, key, null);
  });
}

export function agendaActivationOf({ db, doctor }: DoctorData) {
  const isActivated = onlineDoctorId(db) !== null;
  return {
    isActivated,
    activatedAt: isActivated ? readSetting(db, AGENDA_ACTIVATED_AT) : null,
    pending: isActivated ? null : (pendingAgendaActivations.get(doctor) ?? null),
  };
}
