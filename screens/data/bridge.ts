import { openSocket } from './socket.ts';

/**
 * The page's bridge to the back end: one WebSocket for calls, answers and events. It reconnects by itself, and calls
 * made meanwhile wait for it.
 */

/** The back end refused the call. `code` selects the text that the screen shows. */
export class Refusal extends Error {
  /** What the refused call was given. */
  input?: unknown;

  constructor(
    readonly code: string,
    readonly detail: Readonly<Record<string, unknown>> = {},
  ) {
    super(code);
    this.name = 'Refusal';
  }
}

/** The connection closed before the answer came. The back end may or may not have run the call. */
export class ConnectionLostError extends Error {
  constructor() {
    super('the connection to the back end was lost');
    this.name = 'ConnectionLostError';
  }
}

/** Whether the back end refused for certain. Otherwise the call may have been carried out, and its answer was lost. */
export const wasRefused = (error: unknown): error is Refusal =>
  error instanceof Refusal && error.code !== 'server_unreachable';

/** Whether no answer came, so that the call may have been carried out. */
export const isUnanswered = (error: unknown): boolean =>
  error instanceof ConnectionLostError || (error instanceof Refusal && error.code === 'server_unreachable');

type Outcome =
  { answer?: unknown } | { refusal: { code: string; detail?: Record<string, unknown> } } | { fault: string };
type Frame = { event: string; payload: unknown } | ({ id: number } & Outcome);

interface WaitingCall {
  frame: string;
  sent: boolean;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

/** How long a call waits for a connection before it fails. */
const CONNECT_TIMEOUT = 10_000;
const MAX_RETRY_DELAY = 5_000;

const waiting = new Map<number, WaitingCall>();
const unsent: string[] = [];
const listeners = new Map<string, Set<(payload: never) => void>>();
let lastId = 0;
let socket: WebSocket | null = null;
let failures = 0;

/** `key` is the same for all attempts to create one thing; see `RequestKey`. */
export function callBackEnd<Answer>(
  call: string,
  input?: unknown,
  doctor?: string,
  key?: string,
): Promise<Answer> {
  connect();
  const id = ++lastId;
  return new Promise<Answer>((resolve, reject) => {
    const frame = JSON.stringify({ id, call, input, doctor, key });
    const waitingCall = { frame, sent: false, resolve: resolve as (answer: unknown) => void, reject };
    waiting.set(id, waitingCall);
    if (socket?.readyState === WebSocket.OPEN) return post(waitingCall);
    onceLetIn(() => {
      setTimeout(() => {
        if (!waitingCall.sent && waiting.delete(id)) reject(new ConnectionLostError());
      }, CONNECT_TIMEOUT);
    });
  });
}

/** Sends a call that expects no answer. */
export function sendBackEnd(call: string, input?: unknown): void {
  connect();
  const frame = JSON.stringify({ call, input });
  if (socket?.readyState === WebSocket.OPEN) socket.send(frame);
  else unsent.push(frame);
}

/** Returns an unsubscribe function. "disconnected" and "reconnected" mark a gap in which events may be missed. */
export function onBackEndEvent<Payload>(event: string, listener: (payload: Payload) => void): () => void {
  connect();
  const ofEvent = listeners.get(event) ?? new Set();
  listeners.set(event, ofEvent.add(listener));
  return () => ofEvent.delete(listener);
}

/** The address of a call that carries a file. Screens use the typed `fileUrl` and `upload`. */
export function callUrl(call: string, input?: unknown, doctor?: string): string {
  const query = new URLSearchParams({ window: windowKey() });
  if (input !== undefined) query.set('input', JSON.stringify(input));
  if (doctor) query.set('doctor', doctor);
  return `${location.origin}/call/${call}?${query}`;
}

/** Reads the file at an address from `fileUrl`. A refusal is thrown like that of any call. */
export async function fetchFile(url: string, signal?: AbortSignal): Promise<Blob> {
  const lost = () => Promise.reject(new ConnectionLostError());
  const response = await fetch(url, { signal }).catch(lost);
  if (response.ok) return response.blob().catch(lost);
  throw failureOf(await response.json().catch(() => ({ fault: `download failed (${response.status})` })));
}

export interface UploadOptions {
  doctor?: string;
  /** The same for all attempts to store this file; see `RequestKey`. */
  key?: string;
  /** Gets the share that has been sent, from 0 to 1. */
  onProgress?(share: number): void;
}

/** Streams one or several files to an operation. Resolves to its answer, or to a Blob if it returns a file. */
export async function uploadToBackEnd(
  call: string,
  input: unknown,
  files: Blob | readonly Blob[],
  { doctor, key, onProgress }: UploadOptions = {},
): Promise<unknown> {
  // `fetch` doesn't report the progress of an upload.
  const request = new XMLHttpRequest();
  request.open('POST', callUrl(call, undefined, doctor));
  request.responseType = 'blob';
  request.setRequestHeader('content-type', 'application/octet-stream');
  const json = JSON.stringify(input);
  const encoded = encodeURIComponent(json);
  const body = [files].flat() as Blob[];
  // Servers refuse long headers, so a long input leads the body.
  if (encoded.length <= 4000) request.setRequestHeader('x-input', encoded);
  else {
    const lead = new Blob([json]);
    body.unshift(lead);
    request.setRequestHeader('x-input-length', String(lead.size));
  }
  if (key) request.setRequestHeader('idempotency-key', key);
  request.upload.onprogress = ({ loaded, total }) => onProgress?.(total ? loaded / total : 1);
  await new Promise((resolve, reject) => {
    request.onload = resolve;
    request.onerror = request.onabort = () =>
      void findUnreadable(body).then((file) =>
        reject(file ? new Refusal('file_unreadable', { name: file.name }) : new ConnectionLostError()),
      );
    request.send(new Blob(body));
  });
  const answer: Blob = request.response;
  if (request.getResponseHeader('content-disposition')) return answer;
  const text = await answer.text();
  if (request.status === 200) return text ? JSON.parse(text) : undefined;
  throw failureOf(text.startsWith('{') ? JSON.parse(text) : { fault: `upload failed (${request.status})` });
}

/** A file that was changed, moved or deleted since it was chosen breaks an upload off, too. */
async function findUnreadable(body: readonly Blob[]): Promise<File | undefined> {
  for (const part of body) {
    const isReadable = await part
      .slice(0, 1)
      .arrayBuffer()
      .then(
        () => true,
        () => false,
      );
    if (!isReadable && part instanceof File) return part;
  }
}

function connect(): void {
  if (!socket) onceLetIn(openConnection);
}

/** The first window loads its page while the back end still starts, and gets its key later. */
function onceLetIn(step: () => void): void {
  if (windowKey() || location.hostname !== 'vuzo.localhost') step();
  else addEventListener('vuzo-window', step, { once: true });
}

function openConnection(): void {
  const opening = openSocket(windowKey());
  socket = opening;
  opening.onopen = () => {
    if (failures > 0) emit('reconnected', null);
    failures = 0;
    for (const frame of unsent.splice(0)) opening.send(frame);
    for (const call of waiting.values()) post(call);
  };
  opening.onmessage = ({ data }) => receive(JSON.parse(data) as Frame);
  opening.onclose = () => {
    socket = null;
    if (failures === 0) emit('disconnected', null);
    for (const [id, { sent, reject }] of waiting) {
      if (sent && waiting.delete(id)) reject(new ConnectionLostError());
    }
    setTimeout(connect, Math.min(100 * 2 ** failures++, MAX_RETRY_DELAY));
  };
}

function post(call: WaitingCall): void {
  call.sent = true;
  socket?.send(call.frame);
}

function receive(frame: Frame): void {
  if ('event' in frame) {
    emit(frame.event, frame.payload);
    return;
  }
  const call = waiting.get(frame.id);
  waiting.delete(frame.id);
  if ('refusal' in frame || 'fault' in frame) call?.reject(failureOf(frame));
  else call?.resolve(frame.answer);
}

function failureOf(outcome: Outcome): Error {
  if ('refusal' in outcome) return new Refusal(outcome.refusal.code, outcome.refusal.detail);
  return new Error('fault' in outcome ? outcome.fault : 'unknown failure');
}

function emit(event: string, payload: unknown): void {
  for (const listener of listeners.get(event) ?? []) listener(payload as never);
}

/** The entrance URL stored this key in the session storage. */
function windowKey(): string {
  return sessionStorage.getItem('vuzo-window') ?? '';
}
