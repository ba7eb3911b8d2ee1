import { type IncomingMessage, type RequestOptions, request } from 'node:http';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import {
  FileAnswer,
  INPUT_HEADER,
  INPUT_LENGTH_HEADER,
  KEY_HEADER,
  LONGEST_INPUT_HEADER,
  type Transfer,
  UPLOAD_TYPE,
} from '#desktop/file-answer.ts';
import { withUpload } from '../core/calls/bytes.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDoctorClientToken, getStoredUserPassword, knownDoctors } from '../core/data/installation.ts';
import { pathTranslatorFor } from '../core/files/logon-drives.ts';
import { pathStringsAt, rewriteAtPlaces } from '../core/files/path-places.ts';
import type { AccountDatabase, Operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { doctorsOnHostOf, isAtThisComputer } from './discovery.ts';
import { endProof, provenServer, reachRestarting } from './proven-server.ts';
import {
  ACCOUNT_HEADER,
  EXECUTOR_HEADER,
  type OtherDoctors,
  othersHeader,
  passwordHeader,
  requestOf,
} from './routes.ts';
import {
  AT_SERVER_HEADER,
  atServerProof,
  DOCTOR_HEADER,
  provenWindowChannel,
  readWindowChannel,
  WINDOW_CHANNEL,
} from './window-channel.ts';

export interface Asking {
  /** The window whose user makes the call, if any. */
  window?: string | null;
  doctor: DoctorCode | null;
  password: string | null;
  executor?: string;
  session?: string;
  account?: AccountDatabase;
  key?: string;
  transfer?: Transfer;
  signal?: AbortSignal;
}

/** Forwards a call to the practice server that holds the doctor's data. */
export function askPracticeServer(operation: Operation, input: object, asking: Asking): Promise<unknown> {
  const answer = withUpload(operation.upload, asking.transfer, (upload) =>
    forward(operation, input, asking, upload),
  );
  if (isSaving(operation, asking)) {
    saves.add(answer);
    const forget = () => saves.delete(answer);
    answer.then(forget, forget);
  }
  return answer;
}

const saves = new Set<Promise<unknown>>();
const LONGEST_END_MS = 12_000;

/** Whoever closes the application while the server restarts has seen no error, so his changes must still arrive. */
export const finishSaves = (): Promise<unknown> =>
  Promise.race([Promise.allSettled(saves), wait(LONGEST_END_MS, null, { ref: false })]);

/** Answers are refetched once the server is back, and background work tries again by itself. */
const isSaving = ({ reads, route }: Operation, { window }: Asking): boolean =>
  !!window && !reads && !route.startsWith('GET ');

async function forward(
  operation: Operation,
  input: object,
  asking: Asking,
  upload?: Readable,
): Promise<unknown> {
  const { doctor } = asking;
  const isForComputer = isServiceClient() && (!doctor || operation.route.includes(' computer/'));
  const serverName = isForComputer ? WINDOW_CHANNEL : (doctor ?? refuse('no_doctor'));
  const reach = () => (isForComputer ? provenWindowChannel() : provenServer(doctor!));
  const { token, ...server } = await (isSaving(operation, asking)
    ? reachRestarting(serverName, reach)
    : reach());
  const { method, path, body } = requestOf(operation, await withServicePaths(operation, input));
  const headers: Record<string, string> = { authorization: token, 'accept-encoding': 'gzip' };
  const content = upload ? withInput(upload, body ?? '{}', headers) : body;
  if (upload) headers['content-type'] = UPLOAD_TYPE;
  else if (body !== undefined) {
    headers['content-type'] = 'application/json';
    // Node.js adds no length to a DELETE, whose body the server would then read as the next request.
    headers['content-length'] = String(Buffer.byteLength(body));
  }
  if (asking.transfer?.range) headers.range = asking.transfer.range;
  if (asking.password) headers['x-user-password'] = passwordHeader(asking.password);
  if (asking.executor) headers[EXECUTOR_HEADER] = asking.executor;
  if (asking.session) headers['x-session'] = asking.session;
  // A call to a colleague says nothing about his database.
  if (asking.account?.doctor === doctor && !isForComputer) headers[ACCOUNT_HEADER] = asking.account.installId;
  if (asking.key && operation.once) headers[KEY_HEADER] = asking.key;
  if (isForComputer && doctor) headers[DOCTOR_HEADER] = doctor;
  if (doctor && path.startsWith('mail/')) headers['x-mail-doctor'] = doctor;
  if (operation.others || isForComputer) headers['x-other-doctors'] = othersHeader(doctorsBeside(doctor));
  const channel = isServiceClient() && server.host === '127.0.0.1' && readWindowChannel();
  if (channel) headers[AT_SERVER_HEADER] = atServerProof(channel.token, server.port);
  const options = { ...server, method, path: `/api/${path}`, headers };
  // Anything else may be a change, which must arrive although its window has closed.
  const signal = operation.isStoppable && asking.signal;
  const timeoutMs = (operation.seconds ?? 30) * 1000;
  const received = await send(options, content, { timeoutMs, signal }).catch((error: Error) => {
    // The upload was too large or broke off: the server is not to blame.
    if (error instanceof Refusal) throw error;
    const timedOut = error.name === 'AbortError';
    if (!timedOut) endProof(serverName);
    console.error(`[client] ${operation.route} was not answered:`, error.message);
    throw new Refusal('server_unreachable', { timedOut });
  });
  if (received instanceof FileAnswer) return received;
  const { status, retryAfter, text } = received;
  const answer = text ? JSON.parse(text) : null;
  // To other programs, some refusals are answers like any other.
  const isRefused = answer?.success === false && answer.refusal?.code;
  if (status === (operation.status ?? 200) && !isRefused) return answer;
  const { code = answer?.authError ?? answer?.error, detail } = answer?.refusal ?? {};
  if (code) return refuse(code, { ...detail, ...(retryAfter && { retryAfter }) });
  throw new Error(answer?.message ?? `the practice server answered ${status}`);
}

/** The service has a logon of its own, in which this person's network drives don't exist. */
async function withServicePaths({ paths }: Operation, input: object): Promise<object> {
  if (!paths || !isServiceClient()) return input;
  const translator = await pathTranslatorFor(pathStringsAt(input, paths));
  return translator ? rewriteAtPlaces(input, paths, translator.through) : input;
}

/** Adds an upload's input to the headers, or in front of the files if it is too long for one. */
function withInput(upload: Readable, input: string, headers: Record<string, string>): Readable {
  const encoded = encodeURIComponent(input);
  if (encoded.length <= LONGEST_INPUT_HEADER) {
    headers[INPUT_HEADER] = encoded;
    return upload;
  }
  const bytes = Buffer.from(input);
  headers[INPUT_LENGTH_HEADER] = String(bytes.length);
  async function* joined() {
    yield bytes;
    yield* upload;
  }
  return Readable.from(joined());
}

/** The time-out starts again with each chunk of an upload, and ends when a file begins to arrive. */
async function send(
  options: RequestOptions,
  body: Readable | string | undefined,
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal },
) {
  const timeout = new AbortController();
  const giveUp = () => timeout.abort();
  const timer = setTimeout(giveUp, timeoutMs);
  if (signal?.aborted) giveUp();
  signal?.addEventListener('abort', giveUp);
  const asked = request({ ...options, signal: timeout.signal });
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      asked.on('response', resolve).on('error', reject);
      if (typeof body !== 'object') return void asked.end(body);
      if (body.errored) return reject(body.errored);
      body.on('error', reject).pipe(asked);
      body.on('data', () => timer.refresh());
    });
    const { statusCode: status = 0, headers } = response;
    if (headers['content-disposition']) return pipedFile(response);
    const text = await textOf(response);
    // The server answered before the upload ended: this connection can't be reused.
    if (!asked.writableEnded) asked.destroy();
    return { status, retryAfter: Number(headers['retry-after'] ?? 0), text };
  } catch (error) {
    asked.destroy();
    throw timeout.signal.aborted ? timeout.signal.reason : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', giveUp);
  }
}

const fileHeaders = [
  'content-type',
  'content-disposition',
  'content-length',
  'content-range',
  'accept-ranges',
];

/** The server has already applied the Range header. */
function pipedFile(response: IncomingMessage): FileAnswer {
  const headers = Object.fromEntries(
    Object.entries(response.headers).filter(([name]) => fileHeaders.includes(name)),
  );
  return new FileAnswer(() => ({ status: response.statusCode ?? 200, headers, body: response }));
}

const unpack = promisify<Buffer, Buffer>(gunzip);

async function textOf(response: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of response) parts.push(part);
  const bytes = Buffer.concat(parts);
  return String(response.headers['content-encoding'] === 'gzip' ? await unpack(bytes) : bytes);
}

/**
 * Returns this workstation's credentials for the doctors on the same server. Those for other servers are never sent.
 */
function doctorsBeside(doctor: DoctorCode | null): OtherDoctors {
  const beside = doctor ? doctorsOnHostOf(doctor) : knownDoctors().filter(isAtThisComputer);
  return Object.fromEntries(
    beside.map((each) => [
      each,
      { token: getDoctorClientToken(each), password: getStoredUserPassword(each) },
    ]),
  );
}
