import { createHash } from 'node:crypto';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import { asArray, asObject, parseJson } from '#shared/json.ts';
import type { Database } from '../../../core/database.ts';
import { inPieces, type Pieces } from '../../../core/processes/work.ts';
import { addMinutesDb } from '../../offline/rows.ts';
import { Fields } from '../fields.ts';
import { latest, remember, textOf } from './latest-answers.ts';
import type { CopiedRequest } from './requests.ts';

interface Entry {
  id: number;
  startAt: string;
  endAt: string;
  json: string;
}

const DAYS_AT_A_TIME = 7;

export const saveAppointments = (...answer: Parameters<typeof savePieces>): Promise<void> =>
  inPieces(() => savePieces(...answer));

function* savePieces(db: Database, person: number, { query = {} }: CopiedRequest, list: unknown[]): Pieces {
  const [from, to] = [dbMoment(query.from), dbMoment(query.to)];
  if (!from || !to || to <= copyWindow().from) return;
  const hash = createHash('sha1');
  const entries: Entry[] = [];
  for (const answer of list) {
    yield;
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
    const end = [addMinutesDb(start, DAYS_AT_A_TIME * 1440), to].sort()[0]!;
    saveRange(db, person, [start, end], entries);
    start = end;
    yield;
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

export function readAppointments(db: Database, person: number, { query = {} }: CopiedRequest): unknown {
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

export function readOneAppointment(db: Database, id: number): unknown {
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

export function dropPast(db: Database, persons: readonly number[]): void {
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

/** From 31 days before today to 60 days after it. */
export function copyWindow(): { from: string; to: string } {
  const midnight = (days: number) => utcMoment(new Date(`${addDays(localDay(), days)}T00:00:00`));
  return { from: midnight(-31), to: midnight(60) };
}

function dbMoment(iso: string | undefined): string | null {
  const date = new Date(iso ?? '');
  return Number.isNaN(date.getTime()) ? null : utcMoment(date);
}
