import { isObject } from '../json.ts';

/** The least score, from 0 to 1, at which each search offers a match. */
export const defaultSearchThresholds = { medications: 0.5, analyses: 0.5, templates: 0.5 };
export type SearchThresholds = typeof defaultSearchThresholds;

/** A value that is missing or out of range gives way to its default. */
export function normalizeSearchThresholds(stored: unknown): SearchThresholds {
  const read = (search: keyof SearchThresholds) => {
    const value = isObject(stored) ? stored[search] : undefined;
    return typeof value === 'number' && value >= 0 && value <= 1 ? value : defaultSearchThresholds[search];
  };
  return { medications: read('medications'), analyses: read('analyses'), templates: read('templates') };
}

export const expirationMonthChoices = [1, 3, 6, 12];

/** By kind of prescription, such as "ordonnanceMedicale". */
export type ExpirationDefaults = Record<string, { enabled?: unknown; offsetMonths?: unknown }>;

export function readDocumentExpirationSetting(defaults: ExpirationDefaults | undefined, kind: string) {
  const months = Number(defaults?.[kind]?.offsetMonths);
  return { enabled: defaults?.[kind]?.enabled === true, offsetMonths: months > 0 ? months : 6 };
}

/** The expiry that a new prescription proposes. From a 31st it is the last day of a shorter month. */
export function defaultExpiry(
  defaults: ExpirationDefaults | undefined,
  kind: string,
  today: string,
): string | null {
  const { enabled, offsetMonths } = readDocumentExpirationSetting(defaults, kind);
  if (!enabled) return null;
  const [year = 0, month = 1, day = 1] = today.split('-').map(Number);
  const end = new Date(Date.UTC(year, month + offsetMonths, 0));
  end.setUTCDate(Math.min(day, end.getUTCDate()));
  return `${end.toISOString().slice(0, 10)} 00:00:00`;
}
