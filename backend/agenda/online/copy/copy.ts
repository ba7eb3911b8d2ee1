/** The read-only copy of the online agenda, in each doctor's database, for the time when the service is away. */
import { createHash } from 'node:crypto';
import { utcMoment } from '#shared/dates.ts';
import { asArray, parseJson } from '#shared/json.ts';
import type { Database, DoctorData } from '../../../core/database.ts';
import { SerialQueue } from '../../../core/processes/queue.ts';
import { keepsCalendarCopy } from '../connection.ts';
import { dropPast, readAppointments, readOneAppointment, saveAppointments } from './appointments.ts';
import { databasesOf } from './doctors.ts';
import { latest, remember, textOf } from './latest-answers.ts';
import { type CopiedRequest, copyKey, keptAnswers, personOf } from './requests.ts';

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
  const place = `${db.file}|${key}`;
  const fingerprint = createHash('sha1').update(json).digest('hex');
  if (latest.get(place) === fingerprint) return;
  db.run`INSERT OR REPLACE INTO calendar_copy_responses (endpoint, json, saved_at)
    VALUES (${key}, ${json}, ${utcMoment()})`;
  remember(place, fingerprint);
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

/** Drops what lies before the window, and the persons who are gone. It waits for the answers that are being written. */
export const cleanCalendarCopy = (db: Database, persons: readonly number[]): Promise<void> =>
  writes.run('copy', () => dropPast(db, persons));
