import { z } from 'zod';
import type { ExternalSystem, ExternalSystemSettings } from '#shared/external-systems.ts';
import { hasSecret, seal, unseal } from '../../core/data/sealed.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { readJsonSetting, writeSetting } from '../../db/settings.ts';

const KEY = 'external-system';

const stored = z
  .object({
    name: z.string().nullable(),
    /** By program. Passwords are sealed. */
    settings: z.record(z.string(), z.record(z.string(), z.string())),
    /** Somebody has undone a synchronisation: it rests until the settings are saved again. */
    isPaused: z.boolean(),
  })
  .catch({ name: null, settings: {}, isPaused: false });

const read = (db: Database) => stored.parse(readJsonSetting(db, KEY));
const write = ({ db, doctor }: DoctorData, value: z.output<typeof stored>) =>
  writeSetting(db, doctor, KEY, JSON.stringify(value));

/** Returns the program that the doctor also works with, and its connection settings without the password. */
export function describeExternalSystem(db: Database) {
  const { name, settings, isPaused } = read(db);
  const { password, ...others } = (name && settings[name]) || {};
  return {
    name: name as ExternalSystem | null,
    settings: others as ExternalSystemSettings,
    hasPassword: hasSecret(password),
    isPaused,
  };
}

/** Without a new password, the stored one stays. */
export function setExternalSystem(
  here: DoctorData,
  name: ExternalSystem | null,
  given: ExternalSystemSettings,
): void {
  const { settings } = read(here.db);
  if (!name) return void write(here, { name, settings, isPaused: false });
  const { password, ...others } = given;
  const sealed = password ? seal(password) : settings[name]?.password;
  const next = { ...others, ...(sealed && { password: sealed }) } as Record<string, string>;
  write(here, { name, settings: { ...settings, [name]: next }, isPaused: false });
}

/** For a connection, with the password. */
export function getExternalSystemSettings(db: Database, name: ExternalSystem): ExternalSystemSettings {
  const { password, ...others } = read(db).settings[name] ?? {};
  return { ...others, ...(password && { password: unseal(password) }) };
}

export const pauseSynchronisation = (here: DoctorData): void =>
  write(here, { ...read(here.db), isPaused: true });
