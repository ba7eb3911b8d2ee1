/*
 * Keeps the line to the relay and decides which operator's session may use this computer. A
 * connection request becomes the asking session, and after the user's consent it takes the place
 * of the active one; the relay's other messages go to whichever of the two has their id. Each
 * session reports its end through #forget, which frees its place and lets paused input go on.
 * Sessions end synchronously up to that report, and several methods here rely on it.
 */
import { WebSocket } from 'ws';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { announce } from '../core/events.ts';
import { desktop } from '../core/processes/desktop.ts';
import { version } from '../core/processes/version.ts';
import { refuse } from '../core/refusal.ts';
import { openReconnectingSocket, type ReconnectingSocket } from '../network/reconnecting-socket.ts';
import { isServiceSetUp, serviceAddress } from '../network/services.ts';
import { SupportSession } from './session.ts';
import { getRemoteDesktopConfig, guestToken, setRemoteDesktopConfig, supportCode } from './settings.ts';

const RECONNECT_DELAY = 4_000;
/** It stands in the question to the user, which must stay readable. */
const LONGEST_LABEL = 80;

/**
 * Without a type and a session id a message is dropped. A bad label or server list doesn't cost
 * the whole message: a label of 5 becomes null, and a list that is no array becomes empty.
 */
const relayMessage = z.object({
  t: z.string(),
  sessionId: z.string(),
  operatorLabel: z.string().nullish().catch(null),
  iceServers: z.array(z.unknown()).catch([]),
  payload: z.unknown().optional(),
});

/** Connects this computer with the maker's support, while that is switched on: one relay, and one session at a time. */
class RemoteSupport {
  /**
   * True once the registration has been handed to the socket, not as soon as the line opens.
   */
  isConnected = false;
  #relay: ReconnectingSocket | undefined;
  #socket: WebSocket | undefined;
  /** The request that waits for the user's answer. */
  #asking: SupportSession | undefined;
  /**
   * Set before the session has finished accepting, so that stop and a lost line reach it in the
   * meantime.
   */
  #active: SupportSession | undefined;

  get hasSession(): boolean {
    return this.#active !== undefined;
  }

  start(): void {
    if (!desktop().hasDisplay) refuse('support_no_display');
    if (!isServiceSetUp('supportRelay')) refuse('service_not_set_up', { service: 'supportRelay' });
    // A second start keeps the line that is already there.
    this.#relay ??= openReconnectingSocket({
      dial: async () => this.#dial(),
      opened: () => this.#register(),
      received: (text) => this.#receive(text),
      lost: () => this.#lose(),
      pause: () => RECONNECT_DELAY,
    });
  }

  /**
   * All of it up to the await runs within the call: the line is closed and both sessions have
   * begun to end when the caller gets the promise.
   */
  async stop(): Promise<void> {
    this.#relay?.close();
    this.#relay = undefined;
    this.#setConnected(false);
    await Promise.all([this.#asking?.end(), this.#active?.end()]);
  }

  /** The session whose page has made a call. No other window may speak for one. */
  sessionOf(window: string | null): SupportSession {
    // A session without an open page has the key undefined, which a window of null doesn't equal.
    const found = [this.#asking, this.#active].find((session) => session && session.pageKey === window);
    return found ?? refuse('support_session_over');
  }

  #dial(): WebSocket {
    this.#socket = new WebSocket(serviceAddress('supportRelay'), { handshakeTimeout: 10_000 });
    return this.#socket;
  }

  #register(): void {
    const meta = { os: process.platform, version };
    try {
      // The token comes before the code, because guestToken may draw a new identity. A code read
      // earlier would belong to the old one.
      const token = guestToken();
      this.#send({ t: 'register', role: 'guest', supportCode: supportCode(), token, meta });
      this.#setConnected(true);
    } catch (error) {
      // The system's keyring may answer at the next attempt.
      console.error('[remote-desktop] the relay gets no token:', (error as Error).message);
      this.#socket?.close();
    }
  }

  #lose(): void {
    this.#setConnected(false);
    // Cancelled rather than ended, so that #ask sends no rejection afterwards.
    void this.#asking?.cancel();
    // A running session has a connection of its own.
    if (!this.#active?.isStarted) void this.#active?.cancel();
  }

  #setConnected(isConnected: boolean): void {
    if (this.isConnected === isConnected) return;
    this.isConnected = isConnected;
    announce('remote-support', null);
  }

  #send(message: object): void {
    // What is sent while the line is down is lost, not kept for later.
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }

  #receive(text: string): void {
    const { data: message } = relayMessage.safeParse(parseJson(text));
    if (!message) return;
    const { t, sessionId, operatorLabel, iceServers, payload } = message;
    // Undefined for a session that is over, so its late messages have no effect.
    const session = [this.#asking, this.#active].find((each) => each?.id === sessionId);
    if (t === 'connection-request') void this.#ask(sessionId, operatorLabel?.slice(0, LONGEST_LABEL) ?? '');
    else if (t === 'ice-servers') session?.setIceServers(iceServers);
    else if (t === 'offer') session?.receiveOffer(payload);
    else if (t === 'ice') session?.receiveCandidate(payload);
    else if (t === 'peer-left') void session?.cancel();
  }

  async #ask(id: string, operatorLabel: string): Promise<void> {
    const { consentMode } = getRemoteDesktopConfig();
    // The type is written out because the initializer refers to the session itself.
    const session: SupportSession = new SupportSession(
      { id, operatorLabel, consentMode },
      { send: (message) => this.#send({ ...message, sessionId: id }), ended: () => this.#forget(session) },
    );
    // Cancelling calls #forget at once, which lets the active session's input go on. The pause
    // must therefore come after it, and the new session must not be in #asking yet, or it would
    // cancel itself.
    void this.#asking?.cancel();
    this.#asking = session;
    // Awaited before the question opens, so that the operator who is already connected can't
    // answer it.
    await this.#active?.pauseInput(true);
    try {
      const isAllowed = await session.ask();
      if (session.isCancelled) return;
      if (!isAllowed) {
        this.#send({ t: 'connection-reject', sessionId: id });
        return await session.end();
      }
      await this.#accept(session);
    } catch (error) {
      session.fail((error as Error).message);
    }
  }

  async #accept(session: SupportSession): Promise<void> {
    // The first operator has lost picture and input before the second gets them.
    await this.#active?.end();
    // While the first session ended, this one may have ended too or given way to a newer request.
    if (this.#asking !== session) return;
    this.#asking = undefined;
    this.#active = session;
    announce('remote-support', null);
    await session.accept();
  }

  #forget(session: SupportSession): void {
    // Compared first, since a session that ends may have been replaced already and must not clear
    // its successor.
    if (this.#active === session) this.#active = undefined;
    if (this.#asking === session) this.#asking = undefined;
    // Input stays paused as long as any question is open.
    if (!this.#asking) void this.#active?.pauseInput(false);
    announce('remote-support', null);
  }
}

export const support = new RemoteSupport();

export function enableRemoteSupport(): void {
  // Comes first, so that a computer without a display or a relay address refuses before anything
  // is stored.
  support.start();
  try {
    setRemoteDesktopConfig({ enabled: true });
  } catch (error) {
    // Otherwise support would run although the setting says that it is off.
    void support.stop();
    throw error;
  }
}

export async function disableRemoteSupport(): Promise<void> {
  // First, since a full disk keeps the setting from being stored.
  const stopped = support.stop();
  setRemoteDesktopConfig({ enabled: false });
  // Resolves when both sessions have let go of input and their pages are closed. If storing fails,
  // the caller gets that error without this wait.
  await stopped;
}
