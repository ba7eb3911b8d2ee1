import { isObject } from '#shared/json.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { Database, type DoctorData, sql } from '../core/database.ts';
import { version } from '../core/processes/version.ts';
import { registerFunctions } from '../db/database-file.ts';
import { fillDatabase } from '../db/doctor-databases.ts';
import { storeSetting } from '../db/settings.ts';
import { writeDietitianLayout } from '../record/record.ts';

/**
 * The settings that may leave: how the pages look and what they offer. No other does, since many are secrets, or say
 * what this practice is connected to or prints on its invoices. A page's layout names types by their numbers here.
 */
const portableSettings = [
  'bmiFormula',
  'certificate-travail-codes-favorites',
  'document-expiration-defaults',
  'history-icon-colors',
  'input-data-hight',
  'main-page',
  'patient-growth-charts-min-width',
  'patientHeaderDisplay',
  'patientHistoryActionDisplayConfig',
  'patientHistoryActionsConfig',
  'search-thresholds',
];

interface Setting {
  key: string;
  value: string | null;
}

export const listSettings = (db: Database): Setting[] =>
  db.all`SELECT key, value FROM settings WHERE key IN ${sql.list(portableSettings)} ORDER BY key`;

/**
 * Takes over what this doctor never changed: a setting that is missing here, or as a new database has it. What a
 * dietitian starts with gives way only to her own (`isOwn`), and not to a physician's. Returns how many became of each
 * outcome.
 */
export function takeSettings(
  { db, doctor }: DoctorData,
  settings: readonly unknown[],
  { neverOverwrite, isOwn }: { neverOverwrite: boolean; isOwn: boolean },
) {
  const stats = { inserted: 0, updated: 0, unchanged: 0, skipped: 0 };
  const present = valuesOf(listSettings(db));
  const initial = settings.length && !neverOverwrite ? initialSettings(isOwn && doctor) : [];
  const isUntouched = (key: string) => initial.some((values) => values.get(key) === present.get(key));
  for (const setting of settings) {
    const { key, value } = isObject(setting) ? setting : {};
    if (typeof key !== 'string' || typeof value !== 'string' || !portableSettings.includes(key)) {
      stats.skipped++;
    } else if (present.has(key) && (present.get(key) === value || !isUntouched(key))) {
      stats.unchanged++;
    } else {
      stats[present.has(key) ? 'updated' : 'inserted']++;
      storeSetting(db, key, value);
    }
  }
  return stats;
}

const valuesOf = (settings: readonly Setting[]) => new Map(settings.map(({ key, value }) => [key, value]));

/** Those of any new database, and those of a dietitian's if the doctor is given. */
function initialSettings(doctor: DoctorCode | false): Map<string, string | null>[] {
  const db = new Database(':memory:');
  try {
    registerFunctions(db);
    fillDatabase(db, {
      version,
      report: () => {},
      secure: { encrypt: (text) => text, decrypt: (text) => text },
      completeClientSettings: () => {},
      storedDocuments: { path: () => null, earlierPath: () => null },
    });
    const usual = valuesOf(listSettings(db));
    if (!doctor) return [usual];
    writeDietitianLayout({ db, doctor });
    return [usual, valuesOf(listSettings(db))];
  } finally {
    db.close();
  }
}
