import { setTimeout as wait } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { openReconnectingSocket, type ReconnectingSocket } from '../../network/reconnecting-socket.ts';
import { serviceAddresses } from '../../network/services.ts';
import { callOnlineService, doctorKeyHeaders } from '../client.ts';

/** What the online agenda reports at once. The fields depend on the type. */
export type DoctorLiveEvent = { type: string; doctor_id: number } & Record<string, unknown>;

interface Callbacks {
  onEvent(event: DoctorLiveEvent): void;
  /** Events may have been missed until now. */
  onConfirmed(): void;
}

const SECOND = 1000;
const HANDSHAKE = 10 * SECOND;
/** From the connection to the confirmed subscription. */
const SUBSCRIBING = 20 * SECOND;
const LONGEST_PAUSE = 60 * SECOND;
/** After a refusal that won't change soon. */
const LONG_PAUSE = 15 * 60 * SECOND;
const RENEWAL_RETRY = 5 * SECOND;
/** A relay that closes with this reason is back in a moment, so its address is kept. */
const RESTARTING = 'restarting';

const between = (least: number, most: number) => least + Math.random() * (most - least);

/** How long the relay wants to be left alone, by the code with which it closed. */
const pausesByCode: Record<number, () => number> = {
  4402: () => between(SECOND, 5 * SECOND),
  4403: () => between(0.8, 1.2) * 5 * 60 * SECOND,
  4404: () => between(0, 30 * SECOND),
};

const frames = z.discriminatedUnion('type', [
  z.object({ type: z.literal('hello'), cid: z.string().regex(/^[\w:.-]{1,200}$/) }),
  z.object({
    type: z.literal('subscribe_ok'),
    request_id: z.number(),
    doctor_id: z.number(),
    lease_in: z.number().positive().optional().catch(undefined),
  }),
  z.object({ type: z.literal('subscribe_error'), request_id: z.number(), code: z.string().catch('unknown') }),
]);
const ownTypes = ['hello', 'subscribe_ok', 'subscribe_error', 'pong'];
const liveEvent = z.looseObject({ type: z.string(), doctor_id: z.number() });

/**
 * Subscribes to one doctor's live events with a ticket, which proves the doctor's key and is renewed before its lease
 * ends. A relay without tickets is used over its older protocol.
 */
export class RelayClient {
  readonly #doctor: DoctorCode;
  readonly #doctorId: number;
  readonly #callbacks: Callbacks;
  readonly #end = new AbortController();
  readonly #line: ReconnectingSocket;
  #socket: WebSocket | undefined;
  #cid: string | null = null;
  #isSubscribed = false;
  /** The timer of the current step: the subscription's answer, then the renewal. */
  #timer: NodeJS.Timeout | undefined;
  #lastRequest = 0;
  /** Until then the relay counts as one without tickets. */
  #olderUntil = 0;
  #isOlder = false;
  #address = 0;
  /** Attempts since the last subscription. */
  #attempts = 0;
  /** Before the next attempt. */
  #pause = 0;

  constructor(doctor: DoctorCode, doctorId: number, callbacks: Callbacks) {
    this.#doctor = doctor;
    this.#doctorId = doctorId;
    this.#callbacks = callbacks;
    this.#line = openReconnectingSocket({
      dial: () => this.#dial(),
      opened: () => {},
      received: (text) => this.#receive(text),
      lost: () => {},
    });
  }

  stop(): void {
    this.#end.abort();
    clearTimeout(this.#timer);
    this.#line.close();
  }

  async #dial(): Promise<WebSocket> {
    await wait(this.#pause, null, { ref: false, signal: this.#end.signal });
    const addresses = serviceAddresses('onlineRelay');
    const address = addresses[this.#address % addresses.length]!.replace(/\/+$/, '');
    this.#isOlder = Date.now() < this.#olderUntil;
    const socket = new WebSocket(this.#isOlder ? address : `${address}/v2`, {
      headers: { 'user-agent': 'Vuzo' },
      handshakeTimeout: HANDSHAKE,
      perMessageDeflate: false,
    });
    this.#socket = socket;
    this.#cid = null;
    this.#isSubscribed = false;
    this.#pause = this.#nextPause();
    let isAnswered = false;
    socket.on('open', () => {
      isAnswered = true;
      this.#after(SUBSCRIBING, () => this.#restart(`no subscription after ${SUBSCRIBING / SECOND} s`));
      if (this.#isOlder) this.#subscribeWithoutTicket();
    });
    socket.on('unexpected-response', (_, { statusCode, headers }) => {
      isAnswered = true;
      if (statusCode === 401 && !this.#isOlder) return this.#useOlderProtocol('relay without tickets');
      this.#address++;
      this.#restart(`relay refuses (${statusCode})`, retryAfter(headers['retry-after']));
    });
    socket.on('close', (code, reason) => {
      clearTimeout(this.#timer);
      this.#pause = pausesByCode[code]?.() ?? this.#pause;
      if (isAnswered && (code !== 1013 || String(reason) === RESTARTING)) return;
      this.#address++;
      // The other addresses are tried at once.
      if (!isAnswered && this.#address % addresses.length) this.#pause = 0;
    });
    return socket;
  }

  #receive(text: string): void {
    const json = parseJson(text);
    const frame = frames.safeParse(json).data;
    if (frame?.type === 'hello') {
      if (this.#cid || this.#isOlder) return;
      this.#cid = frame.cid;
      void this.#requestTicket(frame.cid);
    } else if (frame) {
      if (frame.request_id !== this.#lastRequest) return;
      if (frame.type === 'subscribe_error') this.#refused(frame.code);
      else if (frame.doctor_id === this.#doctorId) this.#confirmed(frame.lease_in);
    } else {
      const event = liveEvent.safeParse(json).data;
      if (event?.doctor_id === this.#doctorId && !ownTypes.includes(event.type))
        this.#callbacks.onEvent(event);
    }
  }

  /** Asks for a ticket and subscribes with it, for the first time or to renew the lease. */
  async #requestTicket(cid: string): Promise<void> {
    const socket = this.#socket;
    const response = await this.#postTicketRequest(cid).catch(() => null);
    // The connection may have been lost or replaced meanwhile.
    if (socket !== this.#socket || socket?.readyState !== WebSocket.OPEN) return;
    const { status = 0, headers, body } = response ?? {};
    const { ticket } = z.object({ ticket: z.string().min(1) }).safeParse(parseJson(String(body))).data ?? {};
    const pause = retryAfter(headers?.['retry-after']);
    if (ticket) {
      this.#lastRequest++;
      this.#send({ request_id: this.#lastRequest, ticket });
    } else if (this.#isSubscribed) {
      const isBusy = status === 0 || status === 429 || status >= 500;
      if (isBusy) this.#after(Math.max(pause, RENEWAL_RETRY), () => this.#requestTicket(cid));
    } else if (status === 404) this.#useOlderProtocol('backend without tickets');
    else if (status === 401 || status === 403)
      this.#restart(`ticket refused (${status}): the doctor’s key is not valid`, LONG_PAUSE);
    else this.#restart(`no ticket (${status || 'no answer'})`, pause);
  }

  #postTicketRequest(cid: string) {
    const headers = doctorKeyHeaders({ doctor: this.#doctor, db: databaseOf(this.#doctor) });
    return callOnlineService('onlineBackend', {
      path: '/ws/ticket',
      json: { cid },
      headers,
      timeoutMs: HANDSHAKE,
      ifLost: 'repeat',
    });
  }

  #confirmed(lease: number | undefined): void {
    clearTimeout(this.#timer);
    if (lease) {
      const early = Math.min(30, lease / 2) + Math.random() * Math.min(30, lease / 4);
      this.#after((lease - early) * SECOND, () => {
        this.#after(early * SECOND, () => this.#restart('lease not renewed'));
        return this.#requestTicket(this.#cid!);
      });
    }
    if (this.#isSubscribed) return;
    this.#log(`subscribed${lease ? `, lease ${lease} s` : ''}`);
    this.#isSubscribed = true;
    this.#attempts = 0;
    this.#pause = this.#nextPause();
    this.#callbacks.onConfirmed();
  }

  /** A subscription whose renewal is refused lives until its lease ends. */
  #refused(code: string): void {
    if (this.#isSubscribed) this.#log(`renewal refused: ${code}`);
    else this.#restart(`subscription refused: ${code}`, pausesByCode[4403]!());
  }

  #useOlderProtocol(why: string): void {
    this.#olderUntil = Date.now() + LONG_PAUSE;
    this.#restart(why);
    this.#pause = 0;
  }

  #subscribeWithoutTicket(): void {
    this.#send({});
    this.#confirmed(undefined);
    this.#after(this.#olderUntil - Date.now(), () => this.#restart('looking for a relay with tickets'));
  }

  #restart(why: string, pause = 0): void {
    this.#log(why);
    this.#pause = Math.max(pause, this.#pause);
    this.#socket?.terminate();
  }

  /** Doubles with each attempt, with jitter, so that not every practice comes back at the same moment. */
  #nextPause(): number {
    const longest = Math.min(SECOND * 2 ** this.#attempts++, LONGEST_PAUSE);
    return between(longest / 2, longest);
  }

  #after(delay: number, step: () => unknown): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(step, delay).unref();
  }

  #send(fields: object): void {
    this.#socket?.send(JSON.stringify({ type: 'subscribe_doctor', doctor_id: this.#doctorId, ...fields }));
  }

  #log(what: string): void {
    console.log(`[live events] doctor ${this.#doctorId}: ${what}`);
  }
}

/** The header's seconds, in milliseconds. */
const retryAfter = (header: string | undefined): number => (Number(header) || 0) * SECOND;
