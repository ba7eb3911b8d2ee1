/*
 * Decides from method and path which requests the copy deals with, whose database an answer
 * belongs to, and under which key it is kept. Saving and reading both build the key here, so a
 * change to its form makes the answers already kept unfindable.
 */
import { asObject } from '#shared/json.ts';

export interface CopiedRequest {
  method: string;
  path: string;
  query?: Record<string, string>;
  json?: unknown;
}

const copied = /^(calendar|appointments|notes|search|practices)\/|^(book-appointment|patients-temp)/;
/** Whether an outage concerns the request. Everything else is sent even then. */
export const isCalendarCopyEndpoint = (path: string): boolean => copied.test(path);

export const keptAnswers = new RegExp(
  `^GET (${[
    'calendar/(appointment-persons|practices|has-patients)',
    'calendar/manage/doctor/(note-types|reasons|persons)',
    String.raw`calendar/persons/\d+/working-hours(-exceptions)?`,
    String.raw`search/appointment-reasons/person/\d+`,
    String.raw`practices/\d+/persons`,
  ].join('|')})$|^POST practices/by-doctors$`,
);
/** Every doctor's copy holds the lists that concern the whole practice. */
export const isPracticeWide = ({ path }: CopiedRequest) => path.startsWith('practices/');
/**
 * Zero means that the request isn't for one person's appointments: `GET appointments/person/12`
 * gives 12, any other method gives 0.
 */
export const personOf = ({ method, path }: CopiedRequest): number =>
  Number(method === 'GET' && /^appointments\/person\/(\d+)$/.exec(path)?.[1]) || 0;

export function copyKey({ method, path, query = {}, json }: CopiedRequest): string {
  if (method === 'GET') {
    const sorted = Object.entries(query).sort(([one], [other]) => one.localeCompare(other));
    return `${path}?${sorted.length ? JSON.stringify(sorted) : ''}`;
  }
  // The order and repetition of doctors don't matter: `[7, 12, 7]` and `[12, 7]` both become
  // `["12","7"]`, sorted as text.
  const { doctorIds } = asObject(json);
  const body = Array.isArray(doctorIds) ? { doctorIds: [...new Set(doctorIds.map(String))].sort() } : json;
  return `${method} ${path} ${JSON.stringify(body ?? null)}`;
}
