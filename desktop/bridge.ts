import { setMaxListeners } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Callers } from './callers.ts';
import type { Transfer } from './file-answer.ts';
import { RawJson } from './raw-json.ts';

/** Handles a window's call. An error named "Refusal" reaches the page with its code. */
export type Answer = (
  caller: string,
  call: string,
  input: unknown,
  doctor?: string,
  transfer?: Transfer,
  key?: string,
  /** Fires when the page can no longer receive the answer. */
  signal?: AbortSignal,
) => Promise<unknown>;

interface Call {
  /** Missing for a call that wants no answer. */
  id?: number;
  call: string;
  input: unknown;
  doctor?: string;
  /** The idempotency key of a call that creates something. */
  key?: string;
}

/** A page in an external browser counts as closed after this long without a connection. */
const GONE_AFTER = 60_000;

/** The sockets of the pages: calls in, answers and events out, each frame a JSON text. */
export class Bridge {
  readonly #sockets = new Map<string, Set<WebSocket>>();
  readonly #leaving = new Map<string, NodeJS.Timeout>();
  readonly #server = new WebSocketServer({ noServer: true, perMessageDeflate: false });
  readonly #answer: Answer;
  readonly #callers: Callers;
  readonly #onGone: ((caller: string) => void) | undefined;

  constructor(answer: Answer, callers: Callers, onGone?: (caller: string) => void) {
    this.#answer = answer;
    this.#callers = callers;
    this.#onGone = onGone;
  }

  connect(caller: string, request: IncomingMessage, stream: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, stream, head, (socket) => {
      clearTimeout(this.#leaving.get(caller));
      this.#leaving.delete(caller);
      const sockets = this.#sockets.get(caller) ?? new Set();
      this.#sockets.set(caller, sockets.add(socket));
      const gone = new AbortController();
      // Each call that is under way listens to it.
      setMaxListeners(0, gone.signal);
      socket.on('message', (text) => {
        this.#receive(caller, socket, String(text), gone.signal).catch(() =>
          socket.close(1007, 'not a call'),
        );
      });
      socket.on('error', () => socket.terminate());
      socket.on('close', () => {
        gone.abort();
        sockets.delete(socket);
        if (sockets.size === 0) this.#leave(caller);
      });
    });
  }

  send(caller: string | 'all', event: string, payload: unknown): void {
    const frame = JSON.stringify({ event, payload });
    const receivers = caller === 'all' ? [...this.#sockets.values()] : [this.#sockets.get(caller) ?? []];
    for (const sockets of receivers) for (const socket of sockets) socket.send(frame);
  }

  /** Revokes the key of a window that has closed. */
  forget(caller: string): void {
    this.#callers.removeWindow(caller);
    this.#sockets.delete(caller);
    this.#onGone?.(caller);
  }

  close(): void {
    for (const timer of this.#leaving.values()) clearTimeout(timer);
    for (const sockets of this.#sockets.values()) for (const socket of sockets) socket.terminate();
  }

  async #receive(caller: string, socket: WebSocket, text: string, signal: AbortSignal): Promise<void> {
    const { id, call, input, doctor, key } = JSON.parse(text) as Call;
    let frame: string | Buffer;
    try {
      const answer = await this.#answer(caller, call, input, doctor, undefined, key, signal);
      frame =
        answer instanceof RawJson
          ? Buffer.concat([Buffer.from(`{"id":${id},"answer":`), answer.json, Buffer.from('}')])
          : JSON.stringify({ id, answer });
    } catch (error) {
      frame = JSON.stringify({ id, ...failure(error) });
    }
    if (id !== undefined) socket.send(frame, { binary: false });
  }

  /** The key stays valid: a page that the browser suspended reconnects with it. */
  #leave(caller: string): void {
    this.#sockets.delete(caller);
    if (!this.#callers.isVisitor(caller)) return;
    const leave = () => {
      this.#leaving.delete(caller);
      this.#onGone?.(caller);
    };
    this.#leaving.set(caller, setTimeout(leave, GONE_AFTER).unref());
  }
}

/** Serialises an error for a page: the code and detail of a refusal, or only the message of a fault. */
export function failure(error: unknown): { refusal: { code: string; detail: unknown } } | { fault: string } {
  if (!(error instanceof Error)) return { fault: String(error) };
  if (error.name !== 'Refusal') return { fault: error.message };
  const { code, detail } = error as Error & { code: string; detail: unknown };
  return { refusal: { code, detail } };
}
