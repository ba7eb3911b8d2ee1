import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { Database } from '../core/database.ts';
import { announce } from '../core/events.ts';

/** Reads a row of a doctor's key/value settings table. Each feature owns its keys. */
export function readSetting(db: Database, key: string): string | null {
  return db.value<string | null>`SELECT value FROM settings WHERE key = ${key}` ?? null;
}

/** Returns a setting's JSON value, or undefined if it is unset or invalid. */
export function readJsonSetting(db: Database, key: string): unknown {
  return parseJson(readSetting(db, key));
}

export function writeSetting(
  db: Database,
  doctor: DoctorCode,
  key: string,
  value: string | number | null,
): void {
  storeSetting(db, key, value);
  announce('settings', doctor, { key });
}

/** Writes a setting that no screen follows, without making them refetch their settings. */
export function storeSetting(db: Database, key: string, value: string | number | null): void {
  // A bound number would be stored as "1.0".
  const text = value === null ? null : String(value);
  db.run`INSERT OR REPLACE INTO settings (key, value) VALUES (${key}, ${text})`;
}
