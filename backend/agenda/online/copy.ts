/** The read-only copy of the online agenda, in each doctor's database, for the time when the service is away. */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CalendarConnection } from '#shared/agenda/status.ts';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import { asArray, asObject, parseJson } from '#shared/json.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { heldDoctors } from '../../core/installation.ts';
import { SerialQueue } from '../../core/queue.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { readSetting } from '../../db/settings.ts';
import { isDoctorOnline } from '../mode.ts';
import { addMinutesDb } from '../offline/rows.ts';
import { isCalendarCopyMode, keepsCalendarCopy } from './connection.ts';
import { Fields } from './fields.ts';

/** When a doctor's copy was last brought up to date as a whole. */
export const SAVED_AT = 'calendarCopySavedAt';

export interface CopiedRequest {
  method: string;
  path: string;
  query?: Record<string, string>;
  json?: unknown;
}

const copied = /^(calendar|appointments|notes|search|practices)\/|^(book-appointment|patients-temp)/;
/** Whether an outage concerns the request. Everything else is sent even then. */
export const isCalendarCopyEndpoint = (path: string): boolean => copied.test(path);

const keptAnswers = new RegExp(
  `^GET (${[
    'calendar/(appointment-persons|practices|has-patients)',
    'calendar/manage/doctor/(note-types|reasons|persons)',
    String.raw`calendar/persons/\d+/working-hours(-exceptions)?`,
    String.raw`search/appointment-reasons/person/\d+`,
    String.raw`practices/\d+/persons`,
  ].join('|')})$|^POST practices/by-doctors$`,
);
/** Every doctor's copy holds the lists that concern the whole practice. */
const isPracticeWide = ({ path }: CopiedRequest) => path.startsWith('practices/');
const personOf = ({ method, path }: CopiedRequest): number =>
  Number(method === 'GET' && /^appointments\/person\/(\d+)$/.exec(path)?.[1]) || 0;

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

const databasesOf = (here: DoctorData | null, request: CopiedRequest): Database[] =>
  isPracticeWide(request) ? listCopyDoctors().map(({ db }) => db) : here ? [here.db] : [];

/** From 31 days before today to 60 days after it. */
export function copyWindow(): { from: string; to: string } {
  const midnight = (days: number) => utcMoment(new Date(`${addDays(localDay(), days)}T00:00:00`));
  return { from: midnight(-31), to: midnight(60) };
}

/** Writes take turns, so that a list that is being written in pieces is never mixed with another. */
const writes = new SerialQueue();

/**
 * Keeps an answer. The caller needn't wait: it never fails, and a long list is written in pieces, between which the back
 * end does other work.
 */
export async function saveCalendarCopy(
  here: DoctorData | null,
  request: CopiedRequest,
  answer: unknown,
): Promise<void> {
  const person = personOf(request);
  const isKept = keptAnswers.test(`${request.method} ${request.path}`);
  if (!keepsCalendarCopy() || !(isKept || (person && Array.isArray(answer)))) return;
  await writes.run('copy', async () => {
    try {
      const databases = databasesOf(here, request);
      if (!person) for (const db of databases) saveAnswer(db, copyKey(request), answer);
      else if (databases[0]) await saveAppointments(databases[0], person, request, asArray(answer));
    } catch (error) {
      // Only the kind of error: a message could quote a patient's data.
      console.error('Calendar copy: response not saved', (error as Error).name);
    }
  });
}

function saveAnswer(db: Database, key: string, answer: unknown): void {
  const json = textOf(answer);
  const [place, fingerprint] = [`${db.file}|${key}`, sha1(json)];
  if (latest.get(place) === fingerprint) return;
  db.run`INSERT OR REPLACE INTO calendar_copy_responses (endpoint, json, saved_at)
    VALUES (${key}, ${json}, ${utcMoment()})`;
  remember(place, fingerprint);
}

/** The keys of outside services don't enter the copy. */
function textOf(answer: unknown): string {
  const text = JSON.stringify(answer ?? null);
  if (!/api_?key"/i.test(text)) return text;
  return JSON.stringify(answer, (name, value) =>
    typeof value === 'string' && /api_?key$/i.test(name) ? undefined : value,
  );
}

interface Entry {
  id: number;
  startAt: string;
  endAt: string;
  json: string;
}

const ENTRIES_PER_TURN = 200;
const DAYS_PER_TURN = 7;

async function saveAppointments(
  db: Database,
  person: number,
  { query = {} }: CopiedRequest,
  list: unknown[],
): Promise<void> {
  const [from, to] = [dbMoment(query.from), dbMoment(query.to)];
  if (!from || !to || to <= copyWindow().from) return;
  const hash = createHash('sha1');
  const entries: Entry[] = [];
  for (const [index, answer] of list.entries()) {
    if (index && index % ENTRIES_PER_TURN === 0) await nextTurn();
    const fields = new Fields(answer);
    const [id, startAt, endAt] = [fields.id('id'), fields.instant('startAt'), fields.instant('endAt')];
    const json = textOf(answer);
    hash.update(json);
    if (id && startAt && endAt)
      entries.push({ id, startAt: dbMoment(startAt)!, endAt: dbMoment(endAt)!, json });
  }
  const place = `${db.file}|appointments|${person}`;
  const fingerprint = `${from}|${to}|${hash.digest('hex')}`;
  const known = latest.get(place)?.split(' & ') ?? [];
  if (known.includes(fingerprint)) return;
  // Each piece is complete in itself, and only what is covered is ever read.
  for (let start = from; start < to; ) {
    const end = [addMinutesDb(start, DAYS_PER_TURN * 1440), to].sort()[0]!;
    saveRange(db, person, [start, end], entries);
    start = end;
    await nextTurn();
  }
  // What was known of the same days may have been written over.
  const apart = known.filter((each) => {
    const [start, end] = each.split('|') as Range;
    return start >= to || end <= from;
  });
  remember(place, [...apart, fingerprint].join(' & '));
}

function saveRange(db: Database, person: number, [from, to]: Range, entries: readonly Entry[]): void {
  db.transaction(() => {
    db.run`DELETE FROM calendar_copy_appointments
      WHERE person_id = ${person} AND start_at < ${to} AND end_at > ${from}`;
    for (const { id, startAt, endAt, json } of entries) {
      if (startAt >= to || endAt <= from) continue;
      db.run`INSERT OR REPLACE INTO calendar_copy_appointments (id, person_id, start_at, end_at, json, saved_at)
        VALUES (${id}, ${person}, ${startAt}, ${endAt}, ${json}, ${utcMoment()})`;
    }
    writeCoverage(db, person, mergeRange(readCoverage(db, person), [from, to]));
  });
}

/** The periods for which a person's appointments are all in the copy, sorted and apart from each other. */
type Range = [from: string, to: string];

const coverageKey = (person: number) => `appointments/person/${person}`;

function readCoverage(db: Database, person: number): Range[] {
  const stored = db.value<string>`
    SELECT json FROM calendar_copy_responses WHERE endpoint = ${coverageKey(person)}`;
  return asArray(parseJson(stored)).filter(
    (range): range is Range => Array.isArray(range) && range.length === 2 && range.every(isText),
  );
}
const isText = (value: unknown) => typeof value === 'string';

function writeCoverage(db: Database, person: number, ranges: Range[]): void {
  if (ranges.length) {
    db.run`INSERT OR REPLACE INTO calendar_copy_responses (endpoint, json, saved_at)
      VALUES (${coverageKey(person)}, ${JSON.stringify(ranges)}, ${utcMoment()})`;
  } else db.run`DELETE FROM calendar_copy_responses WHERE endpoint = ${coverageKey(person)}`;
}

function mergeRange(ranges: readonly Range[], added: Range): Range[] {
  let [from, to] = added;
  const apart: Range[] = [];
  for (const range of ranges) {
    if (range[0] > to || range[1] < from) apart.push(range);
    else [from, to] = [[from, range[0]].sort()[0]!, [to, range[1]].sort()[1]!];
  }
  return [...apart, [from, to] satisfies Range].sort(([one], [other]) => (one < other ? -1 : 1));
}

/** Returns the kept answer, or undefined if there is none. Null is an answer. */
export async function readCalendarCopy(here: DoctorData | null, request: CopiedRequest): Promise<unknown> {
  await writes.settled();
  const { method, path } = request;
  // Then a search finds the doctor's own cards only.
  if (method === 'GET' && path === 'search/patients') return [];
  const [db] = databasesOf(here, request);
  if (!db) return undefined;
  const person = personOf(request);
  if (person) return readAppointments(db, person, request);
  const id = Number(method === 'GET' && /^appointments\/(\d+)$/.exec(path)?.[1]);
  if (id) return readOneAppointment(db, id);
  return parseJson(
    db.value<string>`SELECT json FROM calendar_copy_responses WHERE endpoint = ${copyKey(request)}`,
  );
}

function readAppointments(db: Database, person: number, { query = {} }: CopiedRequest): unknown {
  const [from, to] = [dbMoment(query.from), dbMoment(query.to)];
  const window = copyWindow();
  if (!from || !to || from < window.from || to > window.to) return undefined;
  if (!readCoverage(db, person).some((range) => range[0] <= from && range[1] >= to)) return undefined;
  return db.all<{ json: string }>`
    SELECT json FROM calendar_copy_appointments
    WHERE person_id = ${person} AND start_at < ${to} AND end_at > ${from} ORDER BY start_at, id`.map(
    ({ json }) => JSON.parse(json),
  );
}

function readOneAppointment(db: Database, id: number): unknown {
  const row = db.get<{ json: string; person: number }>`
    SELECT json, person_id AS person FROM calendar_copy_appointments WHERE id = ${id}`;
  if (!row) return undefined;
  return {
    patientLanguage: 'fr',
    ...asObject(JSON.parse(row.json)),
    person: { id: row.person, full_name: null },
    practice: { name: null, phone: null },
  };
}

/** Drops what lies before the window, and the persons who are gone. It waits for the answers that are being written. */
export const cleanCalendarCopy = (db: Database, persons: readonly number[]): Promise<void> =>
  writes.run('copy', () => dropPast(db, persons));

function dropPast(db: Database, persons: readonly number[]): void {
  const { from } = copyWindow();
  const isGone = (person: number) => persons.length > 0 && !persons.includes(person);
  db.transaction(() => {
    db.run`DELETE FROM calendar_copy_appointments WHERE end_at < ${from}`;
    for (const { key } of db.all<{ key: string }>`
      SELECT endpoint AS key FROM calendar_copy_responses WHERE endpoint GLOB 'appointments/person/*'`) {
      const person = Number(key.slice(coverageKey(0).length - 1));
      if (isGone(person)) db.run`DELETE FROM calendar_copy_appointments WHERE person_id = ${person}`;
      const ranges = isGone(person) ? [] : readCoverage(db, person).filter((range) => range[1] > from);
      writeCoverage(
        db,
        person,
        ranges.map((range) => [[range[0], from].sort()[1]!, range[1]]),
      );
    }
  });
}

/** What a page tells about the copy: whether it is in use, and from when it is. */
export function getCalendarConnection(): CalendarConnection {
  const saved = listCopyDoctors().map(({ db }) => readSetting(db, SAVED_AT) ?? '');
  return { state: isCalendarCopyMode() ? 'copy' : 'online', savedAt: saved.sort().at(-1) || null };
}

function copyKey({ method, path, query = {}, json }: CopiedRequest): string {
  if (method === 'GET') {
    const sorted = Object.entries(query).sort(([one], [other]) => one.localeCompare(other));
    return `${path}?${sorted.length ? JSON.stringify(sorted) : ''}`;
  }
  const { doctorIds } = asObject(json);
  const body = Array.isArray(doctorIds) ? { doctorIds: [...new Set(doctorIds.map(String))].sort() } : json;
  return `${method} ${path} ${JSON.stringify(body ?? null)}`;
}

function dbMoment(iso: string | undefined): string | null {
  const date = new Date(iso ?? '');
  return Number.isNaN(date.getTime()) ? null : utcMoment(date);
}

const sha1 = (text: string) => createHash('sha1').update(text).digest('hex');

/** The fingerprints of the latest answers by database and key. One that comes again isn't written again. */
const latest = new Map<string, string>();
const MOST_REMEMBERED = 2_000;

function remember(place: string, fingerprint: string): void {
  latest.delete(place);
  latest.set(place, fingerprint);
  if (latest.size > MOST_REMEMBERED) latest.delete(latest.keys().next().value!);
}
