/*
 * Keeps the number of unread messages for each session in use: one for every doctor held here who
 * has an active token, and one under null for the installation. After a change of settings,
 * doctors or installation, wire works out which token each owner should have, and follow starts,
 * replaces or stops his counter. A counter holds a socket, but the frames on it merely prompt a
 * recount; the number comes from the service's list of chats. When it changes, 'messaging' is
 * announced, and readers fetch it with unreadOf.
 */
import { WebSocket } from 'ws';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsClient, heldDoctors } from '../core/data/installation.ts';
import { announce, type Change, onChange } from '../core/events.ts';
import type { Lifecycle } from '../core/feature.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { openReconnectingSocket, type ReconnectingSocket } from '../network/reconnecting-socket.ts';
import { serviceAddress } from '../network/services.ts';
import { callMessaging, isMessagingSetUp } from './service.ts';
import { activeToken, readMessagingSettings, sessionKeys, startSession } from './sessions.ts';

/** Whose session it is: a doctor's, or that of an installation without doctors. */
type Owner = DoctorCode | null;

/**
 * A frame whose data has another shape still passes with its type, since data then becomes {}.
 */
const frame = z.object({
  type: z.string(),
  data: z.object({ user_id: z.number().optional(), sender_id: z.number().optional() }).catch({}),
});
const chat = z.object({
  peer_user_id: z.number().nullish(),
  unread_count: z.number().catch(0),
  mute_mode: z.string().nullish(),
  muted_until: z.string().nullish(),
});
/** The service's own account. In an anonymous session, only its messages count. */
const SUPPORT = 3;
/**
 * The close code after which a counter gives up instead of dialling again.
 */
const REFUSED_SESSION = 4003;
/** Messages often come in groups. */
const RECOUNT_DELAY = 500;
const START_DELAY = 2_000;

/** Keeps the number of unread messages of one session. */
class UnreadCount {
  count = 0;
  readonly token: string;
  readonly #owner: Owner;
  readonly #line: ReconnectingSocket;
  #socket: WebSocket | undefined;
  /**
   * Known from auth_ok until the line is lost; tells the user's own messages from those of others.
   */
  #userId: number | undefined;
  #isPresenceShown = false;
  #timer: NodeJS.Timeout | undefined;
  /**
   * A recount already waiting for the service can't be called back. This keeps its result from
   * being shown after the stop.
   */
  #isStopped = false;

  constructor(owner: Owner, token: string) {
    this.#owner = owner;
    this.token = token;
    this.#line = openReconnectingSocket({
      dial: () => this.#dial(),
      opened: () => this.#socket?.send(JSON.stringify({ type: 'auth', data: { session_token: token } })),
      received: (text) => this.#receive(text),
      lost: () => {
        this.#userId = undefined;
      },
    });
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
    this.#line.close();
  }

  /**
   * Each call starts the wait afresh: frames at 0, 200 and 400 ms lead to one count at 900 ms. The
   * timer is unref'd, so it doesn't keep the process alive.
   */
  recountSoon(delay = RECOUNT_DELAY): void {
    clearTimeout(this.#timer);
    // A failed count keeps the last one.
    this.#timer = setTimeout(() => void this.#recount().catch(() => {}), delay).unref();
  }

  async #dial(): Promise<WebSocket> {
    await this.#showPresence();
    const socket = new WebSocket(serviceAddress('messagingSocket'), {
      headers: { origin: serviceAddress('messagingApi') },
      handshakeTimeout: 10_000,
    });
    // Other codes are left to the reconnecting line. Here the counter stays in the map with its
    // token, so follow takes it for running and won't dial again until the token changes. Stopping
    // comes before showing 0, or a recount under way could overwrite it.
    socket.on('close', (code) => {
      if (code !== REFUSED_SESSION) return;
      console.log('[messaging] the session is refused');
      this.stop();
      this.#show(0);
    });
    this.#socket = socket;
    return socket;
  }

  /**
   * A failure doesn't hinder the connection; it leaves the mark at false, and the next dial tries
   * again.
   */
  async #showPresence(): Promise<void> {
    if (this.#isPresenceShown) return;
    const json = { show_presence_status: true, show_typing_status: true };
    this.#isPresenceShown = await callMessaging(this.token, 'privacy-settings', { method: 'PUT', json }).then(
      () => true,
      () => false,
    );
  }

  #receive(text: string): void {
    const { type, data } = frame.safeParse(parseJson(text)).data ?? {};
    if (type === 'auth_ok') {
      this.#userId = data?.user_id;
      // Counts without delay after each sign-in, which also catches up on what came while the line
      // was down.
      this.recountSoon(0);
    }
    const isOwn = type === 'message_created' && data?.sender_id === this.#userId;
    const counts = ['message_created', 'message_deleted', 'message_receipt_updated'].includes(type ?? '');
    if (counts && !isOwn) this.recountSoon();
  }

  async #recount(): Promise<void> {
    const me = z.object({ is_anonymous: z.boolean().catch(false) });
    const { is_anonymous: isAnonymous } = me.parse(await callMessaging(this.token, 'auth/me'));
    const chats = z.array(chat).parse(await callMessaging(this.token, 'chats'));
    // With 1 unread from account 3, 2 from account 9 and 50 in a chat muted forever, a registered
    // session counts 3 and an anonymous one 1.
    const counted = chats.filter(
      (each) => !isMuted(each, new Date()) && (!isAnonymous || each.peer_user_id === SUPPORT),
    );
    const count = counted.reduce((sum, { unread_count }) => sum + unread_count, 0);
    if (!this.#isStopped) this.#show(count);
  }

  #show(count: number): void {
    if (count === this.count) return;
    this.count = count;
    announce('messaging', this.#owner);
  }
}

/**
 * A date outweighs the mode: once muted_until has passed, the chat counts again even if the mode
 * says 'forever'. A date that can't be parsed compares as false, so that chat counts too.
 */
function isMuted({ mute_mode: mode, muted_until: until }: z.output<typeof chat>, now: Date): boolean {
  if (until) return new Date(until) > now;
  return mode === 'forever';
}

const counts = new Map<Owner, UnreadCount>();

/**
 * An owner without a counter, for instance one who is signed out, has 0.
 */
export const unreadOf = (owner: Owner): number => counts.get(owner)?.count ?? 0;

/** After the website reported that something was read. */
export const recountUnread = (owner: Owner): void => counts.get(owner)?.recountSoon();

/** Counts for the doctors whose databases are here; workstations ask the practice server. */
export function followUnread(): Lifecycle {
  let unsubscribe = () => {};
  let pending: NodeJS.Timeout | undefined;
  // A new call replaces the one that waits, so changes that come together, like the session keys
  // that storeSession writes, lead to one wiring.
  const wireSoon = (delay = 0) => {
    clearTimeout(pending);
    pending = setTimeout(wire, delay).unref();
  };
  return {
    start() {
      wireSoon(START_DELAY);
      unsubscribe = onChange(({ kind, scope }: Change) => {
        // Object() turns a missing scope into an empty object, whose key is then undefined,
        // instead of throwing.
        const isSession = kind === 'settings' && sessionKeys.includes(Object(scope).key);
        if (isSession || kind === 'doctors' || kind === 'installation') wireSoon();
      });
    },
    stop() {
      unsubscribe();
      clearTimeout(pending);
      for (const owner of [...counts.keys()]) follow(owner, null);
    },
  };
}

function wire(): void {
  // On a workstation, or without the service, the list is empty, and the next line ends the
  // counters of all doctors. The null owner is passed over there and has his turn last.
  const doctors = getIsClient() || !isMessagingSetUp() ? [] : heldDoctors();
  for (const owner of counts.keys()) if (owner && !doctors.includes(owner)) follow(owner, null);
  for (const doctor of doctors) follow(doctor, tokenOf(doctor));
  follow(null, isMessagingSetUp() ? activeToken(startSession.read()) : null);
}

function tokenOf(doctor: DoctorCode): string | null {
  // One database that can't be read must not end the loop in wire, or the doctors after it and the
  // installation would go without a count.
  try {
    return activeToken(readMessagingSettings(databaseOf(doctor)));
  } catch (error) {
    console.error(`[messaging] database of ${doctor} not readable:`, (error as Error).message);
    return null;
  }
}

function follow(owner: Owner, token: string | null): void {
  const running = counts.get(owner);
  // The same token keeps its counter, with socket and number, so wire can run as often as it
  // likes.
  if (running && running.token === token) return;
  running?.stop();
  counts.delete(owner);
  if (token) counts.set(owner, new UnreadCount(owner, token));
  // Announced after the old counter has left the map, so that readers get 0 or the new counter's
  // number. If the old number was 0, nothing has changed for them.
  if (running?.count) announce('messaging', owner);
}
