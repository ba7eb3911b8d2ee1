import { z } from 'zod';
import { asArray, asObject } from '#shared/json.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { Refusal } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { hasDoctorSeed, isOnlineBackendSetUp, sendBackendRequest } from '../online/online.ts';
import { broadcastOf } from './broadcasts.ts';
import {
  cacheBroadcast,
  markBroadcastDeleted,
  markDeleted,
  readCursor,
  readNumberCursor,
  setReaction,
  writeCursor,
} from './cache.ts';
import { HEAD, refreshInbox } from './inbox.ts';
import { ingest, type ReadMessage, readMessages } from './ingest.ts';

/** Storing a page holds up other calls for as long. */
const PAGE = 250;
/** With more of them, screens refetch everything at once. */
const MOST_ANNOUNCED = 20;

const queue = new SerialQueue<DoctorCode>();
const waiting = new Map<DoctorCode, Promise<number>>();
/** When the whole list of conversations was last read. Another installation may read or mute an old one at any time. */
const readWhole = new Map<DoctorCode, number>();
const WHOLE_EVERY_MS = 3_600_000;
const progress = new Map<DoctorCode, number>();

export const isChatSetUp = ({ db }: DoctorData): boolean => isOnlineBackendSetUp() && hasDoctorSeed(db);
/** The messages read so far by the first sync, which may take a while. */
export const syncProgress = (doctor: DoctorCode): number | null => progress.get(doctor) ?? null;

/**
 * Brings the stored chat up to date, and returns the number of new messages. Calls during a run share the one that
 * follows it. `isWhole` also rereads the list of conversations from its beginning, after a gap in the live events.
 */
export function syncChat(here: DoctorData, isWhole = false): Promise<number> {
  const { doctor } = here;
  if (isWhole) readWhole.delete(doctor);
  const next = waiting.get(doctor);
  if (next) return next;
  const run = queue.run(doctor, () => {
    waiting.delete(doctor);
    return syncNow(here);
  });
  waiting.set(doctor, run);
  return run;
}

/** The answer to a send, its live event, and what several patients write at once share a run. */
const SOON_MS = 300;
const soon = new Set<DoctorCode>();

export function syncSoon(here: DoctorData, isWhole = false): void {
  const { doctor } = here;
  if (isWhole) readWhole.delete(doctor);
  if (soon.has(doctor)) return;
  soon.add(doctor);
  setTimeout(() => {
    soon.delete(doctor);
    syncChat(here).catch((error) => console.error('[chat] not up to date:', (error as Error).message));
  }, SOON_MS).unref();
}

async function syncNow(here: DoctorData): Promise<number> {
  const { doctor } = here;
  const changed = new Set<number | null>();
  const failures: unknown[] = [];
  // One list that can't be read doesn't hold up the others, unless the service is out of reach altogether.
  const tryOn = (error: unknown) => {
    if (error instanceof Refusal && error.code !== 'service_refused') throw error;
    failures.push(error);
  };
  try {
    const newMessages = await readNew(here, changed).catch(tryOn);
    for (const read of [readUpdates, readReactionsSince, readBroadcasts])
      await read(here, changed).catch(tryOn);
    // A text for all patients changes more conversations than the newest part of the list shows.
    const isWhole = Date.now() - (readWhole.get(doctor) ?? 0) > WHOLE_EVERY_MS || changed.size >= HEAD;
    await refreshInbox(here, isWhole);
    if (isWhole) readWhole.set(doctor, Date.now());
    if (failures.length) throw failures[0];
    return newMessages ?? 0;
  } finally {
    progress.delete(doctor);
    // What was stored before a failure counts too, and so does a conversation that was only read elsewhere.
    if (changed.has(null) || changed.size > MOST_ANNOUNCED) announce('chat', doctor);
    else for (const backendPatientId of [...changed, null]) announce('chat', doctor, { backendPatientId });
  }
}

async function pageOf(here: DoctorData, path: string, query: Record<string, string>, list: string) {
  const answer = await sendBackendRequest(here, { path, query, timeoutMs: 30_000 });
  return asArray(asObject(answer)[list]);
}

interface Stamp {
  at: string;
  id: number;
}
const isLater = (one: Stamp, other: Stamp) => one.at > other.at || (one.at === other.at && one.id > other.id);
const latest = (stamp: Stamp, { message }: ReadMessage): Stamp => {
  const own = { at: message.updated_at ?? '', id: message.id };
  return isLater(own, stamp) ? own : stamp;
};

async function readNew(here: DoctorData, changed: Set<number | null>): Promise<number> {
  const { db, doctor } = here;
  const isFirst = readCursor(db, 'updates-at') === null;
  let lastId = readNumberCursor(db, 'last-message');
  let newest: Stamp = { at: '', id: 0 };
  const fetchPage = () => {
    const query = { after_id: String(lastId), limit: String(PAGE) };
    const page = pageOf(here, '/calendar/chat/messages', query, 'messages');
    // A failure surfaces when the page is awaited, if the one before could be stored.
    page.catch(() => {});
    return page;
  };
  let coming = fetchPage();
  for (let read = 0; ; ) {
    const page = await coming;
    if (!page.length) return read;
    const reachedId = Math.max(lastId, ...page.map((each) => Number(asObject(each).id) || 0));
    lastId = reachedId;
    if (page.length === PAGE) coming = fetchPage();
    const messages = await readMessages(here, page);
    if (isFirst) newest = messages.reduce(latest, newest);
    // The cursor passes only what is stored with it.
    db.transaction(() => {
      for (const message of messages) {
        ingest(here, message);
        changed.add(message.message.patient_id ?? null);
      }
      writeCursor(db, 'last-message', reachedId);
      if (isFirst && newest.at) {
        writeCursor(db, 'updates-at', newest.at);
        writeCursor(db, 'updates-id', newest.id);
      }
    });
    read += page.length;
    if (page.length < PAGE) return read;
    progress.set(doctor, read);
    announce('chat', doctor, { backendPatientId: null });
  }
}

async function readUpdates(here: DoctorData, changed: Set<number | null>): Promise<void> {
  const { db } = here;
  let cursor: Stamp = { at: readCursor(db, 'updates-at') ?? '', id: readNumberCursor(db, 'updates-id') };
  while (cursor.at) {
    const query = { updated_after: cursor.at, after_id: String(cursor.id), limit: String(PAGE) };
    const page = await pageOf(here, '/calendar/chat/messages', query, 'messages');
    if (!page.length) return;
    const messages = await readMessages(here, page);
    const next = messages.reduce(latest, cursor);
    db.transaction(() => {
      for (const each of messages) {
        ingest(here, each);
        if (each.message.deleted_at) markDeleted(db, each.message.id, each.message.deleted_at);
        changed.add(each.message.patient_id ?? null);
      }
      writeCursor(db, 'updates-at', next.at);
      writeCursor(db, 'updates-id', next.id);
    });
    if (page.length < PAGE || !isLater(next, cursor)) return;
    cursor = next;
  }
}

const reaction = z.object({
  id: z.coerce.number(),
  message_id: z.coerce.number(),
  reactor: z.string(),
  emoji: z.string().nullish(),
});

async function readReactionsSince(here: DoctorData, changed: Set<number | null>): Promise<void> {
  const { db } = here;
  for (let lastId = readNumberCursor(db, 'last-reaction'); ; ) {
    const query = { after_id: String(lastId), limit: String(PAGE) };
    const page = await pageOf(here, '/calendar/chat/reactions', query, 'reactions');
    if (!page.length) return;
    lastId = Math.max(lastId, ...page.map((each) => Number(asObject(each).id) || 0));
    db.transaction(() => {
      for (const each of page) {
        const read = reaction.safeParse(each).data;
        if (read) setReaction(db, read.message_id, read.reactor, read.emoji || null);
      }
      writeCursor(db, 'last-reaction', lastId);
    });
    changed.add(null);
    if (page.length < PAGE) return;
  }
}

async function readBroadcasts(here: DoctorData, changed: Set<number | null>): Promise<void> {
  const { db } = here;
  const since = readCursor(db, 'broadcasts-at');
  const query = { limit: String(PAGE), ...(since && { updated_after: since }) };
  const page = await pageOf(here, '/calendar/chat/broadcasts', query, 'broadcasts');
  if (!page.length) return;
  const updated = page.map((each) => String(asObject(each).updated_at ?? ''));
  const newest = [since ?? '', ...updated].sort().at(-1)!;
  db.transaction(() => {
    for (const broadcast of page.flatMap((each) => broadcastOf(each) ?? [])) {
      cacheBroadcast(db, broadcast);
      if (broadcast.deletedAt) markBroadcastDeleted(db, broadcast.id, broadcast.deletedAt);
    }
    if (newest) writeCursor(db, 'broadcasts-at', newest);
  });
  if (newest !== since) changed.add(null);
}

const liveTypes = ['chat_message', 'chat_reaction', 'chat_message_updated', 'chat_read'];

/** The online service reports each change at once. */
export const liveChat = {
  onEvent(doctor: DoctorCode, { type }: { type: string }): void {
    if (liveTypes.includes(type)) follow(doctor, false);
  },
  onConfirmed: (doctor: DoctorCode): void => follow(doctor, true),
};

function follow(doctor: DoctorCode, isWhole: boolean): void {
  const here = { doctor, db: databaseOf(doctor) };
  if (isChatSetUp(here)) syncSoon(here, isWhole);
}
