import { instantAt } from '#shared/agenda/grid/wall-clock.ts';
import {
  type IcsQueueEntry,
  type IcsQueuePatient,
  type IcsQueueResult,
  icsPatientTexts,
} from '#shared/agenda/ics-queue.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { day, flag } from '../../core/calls/fields.ts';
import { isDemoDoctor } from '../../core/data/demo-practice.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { readSetting } from '../../db/settings.ts';
import { cardOf, readCard } from '../../patients/patients.ts';
import { loadInvoicedCodes } from '../invoiced-codes.ts';
import { hasFeed, readFeedAddress } from './address.ts';
import type { IcsEvent } from './events.ts';
import { type FeedContent, normaliseFeedUrl, readIcsFeed } from './feed.ts';
import type { icsTasks } from './ics.worker.ts';

const worker = askWorker<typeof icsTasks>('agenda-ics');

/** A day of the doctor's other agenda. A feed that can't be read is an answer with `error`, not a refusal. */
export const icsQueueOperation = operation('GET calendar/ics-queue', {
  needs: 'user',
  reads: ['settings', 'patients', 'invoices'],
  // Starting the browser and the download take their time.
  seconds: 90,
  input: { day: day.optional(), fresh: flag.default(false) },
  run: ({ day = localDay(), fresh }, call) => loadIcsQueue(call, day, fresh),
});

async function loadIcsQueue(
  { db, doctor }: DoctorData,
  day: string,
  fresh: boolean,
): Promise<IcsQueueResult> {
  const refreshMinutes = Math.max(Number(readSetting(db, 'calendar-ics-refresh')), 0) || 5;
  const empty = { configured: true, error: null, retryAt: null, entries: [], refreshMinutes };
  if (!hasFeed(db)) {
    if (!isDemoDoctor(doctor)) return { ...empty, configured: false };
    return { ...empty, entries: buildIcsQueueEntries(db, sampleEvents(db, day), day) };
  }
  const address = readFeedAddress(db);
  if (!address) return { ...empty, error: 'rejected' };
  const url = normaliseFeedUrl(address);
  if (!url) return { ...empty, error: 'invalid-url' };
  const { content, error, retryAt } = await readIcsFeed(url, fresh ? 0 : refreshMinutes * 60_000, doctor);
  if (!content) return { ...empty, error, retryAt };
  const events = (await readEventsAround(content, day))?.filter(({ start }) => localDay(start) === day);
  if (!events) return { ...empty, error: 'not-ics' };
  const titles = events.map(({ summary }) => summary);
  const patientIds = titles.length ? await worker.findPatients(db.file, titles) : [];
  const matched = events.map(({ uid, summary, start, end }, index) => ({
    ...{ uid, title: summary, start: start.toISOString(), end: end?.toJSON() ?? null },
    patientIds: patientIds[index]!,
  }));
  return { ...empty, error, retryAt, entries: buildIcsQueueEntries(db, matched, day) };
}

/** Reading years of events takes seconds. So a download is read once for the weeks around a day. */
async function readEventsAround({ text, read }: FeedContent, day: string): Promise<IcsEvent[] | null> {
  const known = read.find(({ first, last }) => first <= day && day <= last);
  if (known) return known.events;
  const [first, last] = [addDays(day, -31), addDays(day, 62)];
  const period = { first, last, events: worker.readEvents(text, first, last) };
  read.push(period);
  // Another attempt must not get the same failure.
  period.events.catch(() => read.splice(read.indexOf(period), 1));
  return period.events;
}

interface MatchedEvent {
  uid: string | null;
  title: string;
  start: string;
  end: string | null;
  patientIds: number[];
}

function buildIcsQueueEntries(db: Database, events: readonly MatchedEvent[], day: string): IcsQueueEntry[] {
  const invoiced = loadInvoicedCodes(
    db,
    events.flatMap(({ patientIds }) => patientIds),
    { first: day, last: day },
  );
  const patientOf = (id: number): IcsQueuePatient[] => {
    const row = readCard(db, id);
    if (!row) return [];
    const card = cardOf(row);
    const { birth_date: birthDate, no_matricule } = shownIdentity(row);
    const texts = Object.fromEntries(icsPatientTexts.map((field) => [field, card[field] ?? '']));
    const identity = { id, matricule: String(row.matricule), noMatricule: no_matricule === 1, birthDate };
    return [{ ...texts, ...identity, invoicedCodes: invoiced.get(id) ?? [] } as IcsQueuePatient];
  };
  return events.map(({ uid, patientIds, ...event }, index) => ({
    ...event,
    key: `${uid ?? 'event'}|${event.start}|${index}`,
    patients: patientIds.flatMap(patientOf),
  }));
}

/** The demo's day: a dozen of its patients, and a caller who has no card yet. */
function sampleEvents(db: Database, day: string): MatchedEvent[] {
  const visitors = db.all<{ id: number; title: string }>`
    SELECT id, concat_ws(' ', surname, name) AS title FROM patients WHERE deleted_at IS NULL
    ORDER BY id * ${Number(day.slice(-2)) + 7} % 101, id LIMIT 12`.map(({ id, title }) => ({
    title,
    patientIds: [id],
  }));
  visitors.splice(3, 0, { title: 'Camille Exemple', patientIds: [] });
  return visitors.map((visitor, index) => ({
    ...visitor,
    uid: `demo-${index}`,
    start: instantAt(day, 510 + index * 40),
    end: instantAt(day, 540 + index * 40),
  }));
}
