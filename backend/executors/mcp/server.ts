/*
 * Runs an HTTP server on the loopback address and passes JSON-RPC messages from AI programs to
 * answerMessage. Each request goes through answer, which checks host, origin, token and executor
 * before it reads the body, and send writes the Reply that comes back. The variables server, port
 * and failure are shared: starting sets them, stopping clears them, and addressOf and the host
 * check depend on port. Companions start once the port is known and stop before the server closes.
 * forgetMcpExecutor removes what is kept about an executor, here and in the neighbouring modules.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, userDataFile } from '../../core/data/installation.ts';
import { writeJson } from '../../core/files/files.ts';
import { settingsOperations } from '../../tasks/tasks.ts';
import { asExecutor } from '../executor-call.ts';
import { findOpenPatient } from '../open-patient.ts';
import { forgetListedFiles } from '../tools/record-tools.ts';
import { answerMessage, descriptorOfProtocol, errorAnswer, forgetProgram } from './protocol.ts';
import {
  accessOf,
  allTokens,
  announceMcp,
  executorOfToken,
  getMcpPort,
  setMcpExecutor,
  tokenOf,
} from './settings.ts';

/** Where outside AI programs of this computer reach the tools. Every request needs its executor's token. */

const MOST_BYTES = 2 * 1024 ** 2;
const HOST = '127.0.0.1';
const localNames = ['127.0.0.1', 'localhost', '[::1]', '::1'];

let server: Server | undefined;
let port: number | undefined;
let failure: 'port-busy' | 'failed' | null = null;

export const mcpServerState = () => ({ port, failure: server || port ? null : failure });

/** What runs while the server listens, such as the tunnels that lead to it. */
interface Companion {
  start(): void;
  stop(): void;
  /** The executor was deleted. */
  forget(executor: string): void;
}
const companions: Companion[] = [];
/**
 * start() is called when the server begins to listen, so a companion added later waits for the
 * next start.
 */
export const runWithMcpServer = (companion: Companion): unknown => companions.push(companion);

export async function startMcpServer(): Promise<void> {
  if (server) return;
  failure = null;
  const started = createServer((request, response) => {
    // Each request ends in send: a throw becomes a 500, and the log gets only the error's code or
    // name, not its message.
    void answer(request)
      .catch((error) => {
        console.error('[mcp] request failed:', (error as { code?: string }).code ?? (error as Error).name);
        return refusal(500, 'Internal error');
      })
      .then((reply) => send(response, reply));
  });
  // Set before listening begins, so that a second start in the meantime returns at once and a stop
  // finds the server to close.
  server = started;
  await new Promise<void>((resolve) => {
    started.once('error', (error: NodeJS.ErrnoException) => {
      console.error('[mcp] MCP server error:', error.message);
      // After a stop, or a stop and a new start, this server is no longer the current one, and its
      // late error must not clear the state of its successor.
      if (server === started) {
        server = undefined;
        failure = error.code === 'EADDRINUSE' ? 'port-busy' : 'failed';
      }
      resolve();
    });
    started.listen(getMcpPort(), HOST, () => {
      port = (started.address() as AddressInfo).port;
      console.log(`[mcp] MCP server started on ${HOST}:${port}`);
      writeMcpDescriptor();
      // Comes after port is set, because addressOf gives null without it.
      for (const companion of companions) companion.start();
      resolve();
    });
  });
  announceMcp();
}

export async function stopMcpServer(): Promise<void> {
  failure = null;
  for (const companion of companions) companion.stop();
  const stopped = server;
  // Cleared before the wait below, so that a start during it makes a new server instead of
  // returning early.
  server = port = undefined;
  if (stopped) {
    // close calls back only when the last connection has ended, and an open one could hold it up
    // for long.
    stopped.closeAllConnections();
    await new Promise((resolve) => stopped.close(resolve));
    console.log('[mcp] MCP server stopped');
  }
  announceMcp();
}

/** The file by which the bridge program finds this server, and answers for it while it is closed. */
export function writeMcpDescriptor(): void {
  // May also run while the server is closed, and then writes the port from the settings. A failed
  // write is logged and doesn't stop the caller.
  try {
    writeJson(userDataFile('mcp', 'descriptor.json'), {
      port: port ?? getMcpPort(),
      mainExecutor: MAIN_EXECUTOR,
      tokens: allTokens(),
      ...descriptorOfProtocol,
    });
  } catch (error) {
    console.error('[mcp] descriptor not written:', error);
  }
}

interface Reply {
  status: number;
  body?: unknown;
}
/**
 * The id is null because a refusal concerns the HTTP request as a whole, not one message in it.
 */
const refusal = (status: number, message: string): Reply => ({
  status,
  body: errorAnswer(null, -32_000, message),
});

async function answer(request: IncomingMessage): Promise<Reply> {
  const { pathname } = new URL(request.url ?? '/', `http://${HOST}`);
  const { host, origin, authorization } = request.headers;
  if (!isLocalHost(host)) return refusal(403, 'Forbidden: this server answers only on 127.0.0.1');
  if (!isLocalOrigin(origin)) return refusal(403, 'Forbidden: requests from web pages are not accepted');
  const [, token] = /^Bearer +(\S+)\s*$/i.exec(authorization ?? '') ?? [];
  // The token may also be the last part of the path, the form that addressOf builds. If both are
  // given, the header wins.
  const named = /^\/mcp\/([\w-]+)$/.exec(pathname)?.[1];
  const executor = executorOfToken(token ?? named ?? '');
  // Must come before the refusals below: the pattern above also takes "status" for a token, and
  // without a valid one the request would end as 404. Here a missing token only leaves out the
  // patient.
  if (pathname === '/mcp/status') {
    // Who is open on screen is nobody's business without a token.
    const currentPatientId = executor && ((await findOpenPatient())?.patientId ?? null);
    const mode = getIsClient() ? 'client' : 'server';
    return { status: 200, body: { status: 'running', mode, ...(executor && { currentPatientId }) } };
  }
  if (pathname !== '/mcp' && !named) return refusal(404, 'Not found');
  // An unknown token in the path looks like an address that doesn't exist; on plain /mcp it is a
  // 403.
  if (!executor) return named ? refusal(404, 'Not found') : refusal(403, 'Forbidden: invalid token');
  // The token is known on this computer, but the practice no longer has the executor. Forgetting
  // it makes the next request fail at the token already.
  if (!(await isStillThere(executor))) {
    forgetMcpExecutor(executor);
    return refusal(404, 'Not found');
  }
  if (request.method !== 'POST')
    return { status: 405, body: errorAnswer(null, -32_000, 'Method not allowed') };

  const text = await readBody(request);
  if (text === null) return { status: 413, body: errorAnswer(null, -32_603, 'Internal error') };
  const messages = parseBody(text, request.headers['content-type'] ?? '');
  // JSON.parse never returns undefined, so this means unreadable text. A body of null is readable
  // and gets "Invalid Request" from answerMessage.
  if (messages === undefined) return { status: 400, body: errorAnswer(null, -32_700, 'Parse error') };
  noteSeen(executor);
  const given: unknown[] = [];
  for (const message of [messages].flat()) {
    // A program may send thousands at once: others get their turn between two.
    await nextTurn();
    const answered = await answerMessage(executor, message);
    if (answered) given.push(answered);
  }
  // Only notifications or replies, or an empty batch: accepted without a body.
  if (!given.length) return { status: 202 };
  // A batch is answered with an array even if it holds one answer, a single message with the bare
  // answer.
  return { status: 200, body: Array.isArray(messages) ? given : given[0] };
}

function isLocalHost(host: string | undefined): boolean {
  // While port is 47311, "localhost:47311" and "localhost" pass and "localhost:80" doesn't. A
  // missing or blank Host is let through.
  const [, name = '', given] = /^(.*?)(?::(\d+))?$/.exec(host?.trim().toLowerCase() ?? '') ?? [];
  return !host?.trim() || (localNames.includes(name) && (!given || Number(given) === port));
}

function isLocalOrigin(origin: string | undefined): boolean {
  // Browsers name the page's origin, other programs usually send none. The origin "null" of a
  // sandboxed page can't be parsed and is refused; the port of a local origin doesn't matter.
  if (origin === undefined) return true;
  if (!URL.canParse(origin)) return false;
  const { protocol, hostname } = new URL(origin);
  return /^https?:$/.test(protocol) && localNames.includes(hostname);
}

/** The practice may have deleted the executor. While its settings can't be had, the token counts. */
async function isStillThere(executor: string): Promise<boolean> {
  if (executor === MAIN_EXECUTOR) return true;
  const settings = await asExecutor(executor, null, async (call) => {
    const { answers } = await call.ofPractice(settingsOperations['get-task-settings'], {});
    return answers[0]?.answer.settings;
  }).catch(() => undefined);
  // An executor that exists with another kind counts as deleted. The caller removes the token on
  // false, so a failed question has to end as true.
  return !settings || settings.executors.some(({ uuid, kind }) => uuid === executor && kind === 'mcp');
}

export function forgetMcpExecutor(executor: string): void {
  if (executor === MAIN_EXECUTOR) return;
  for (const companion of companions) companion.forget(executor);
  setMcpExecutor(executor, null);
  forgetListedFiles(executor);
  forgetProgram(executor);
  seen.delete(executor);
  // Comes after the token is removed, or allTokens would write it out again.
  writeMcpDescriptor();
  announceMcp();
}

async function readBody(request: IncomingMessage): Promise<string | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Exactly 2,097,152 bytes still pass; one more gives null, and the caller answers 413.
    if (size > MOST_BYTES) return null;
    chunks.push(chunk);
  }
  // Joined before decoding, because a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString();
}

/** One message, or a batch. Records of a text sequence are separated by a control character. */
function parseBody(text: string, type: string): unknown {
  try {
    if (!type.includes('application/json-seq')) return JSON.parse(text);
    // The empty piece before a leading separator drops out. Two records become a batch, one stays
    // a single message, and a record that is itself an array is spread into the others.
    const records = text.split('\u001e').flatMap((record) => (record.trim() ? JSON.parse(record) : []));
    return records.length === 1 ? records[0] : records;
  } catch {
    return undefined;
  }
}

function send(response: ServerResponse, { status, body }: Reply): void {
  if (response.destroyed) return;
  if (body === undefined) return void response.writeHead(status).end();
  // A refused upload must not go on.
  const headers = { 'content-type': 'application/json', ...(status === 413 && { connection: 'close' }) };
  response.writeHead(status, headers).end(JSON.stringify(body));
}

const MINUTE = 60_000;
const seen = new Map<string, { at: string; savedAt: number; toldAt: number }>();
let toldPracticeAt = 0;

/**
 * Memory comes first, since the stored time may lag behind by a minute.
 */
export const lastSeenAt = (executor: string): string | null =>
  seen.get(executor)?.at ?? accessOf(executor).lastSeenAt ?? null;

/** Keeps when an executor was last here: at once in memory, and now and then on disk and on screen. */
function noteSeen(executor: string): void {
  const now = Date.now();
  const known = seen.get(executor) ?? { at: '', savedAt: 0, toldAt: 0 };
  known.at = new Date(now).toISOString();
  seen.set(executor, known);
  // The zeros of a new entry make the first visit count as overdue. With visits at 0, 30 and 61
  // seconds the disk is written at the first and the third, while the screens are told at all
  // three.
  if (now - known.savedAt > MINUTE) {
    known.savedAt = now;
    setMcpExecutor(executor, { lastSeenAt: known.at });
  }
  if (now - known.toldAt > 5000) {
    known.toldAt = now;
    announceMcp();
  }
  // One time for all executors together, set before the call, so a failed one isn't repeated
  // within the hour either.
  if (now - toldPracticeAt > 60 * MINUTE) {
    toldPracticeAt = now;
    void tellPractice(executor);
  }
}

/** The practice's settings keep when an AI last worked for it. */
const tellPractice = (executor: string) =>
  asExecutor(executor, null, async (call) => {
    const { answers } = await call.ofPractice(settingsOperations['get-task-settings'], {});
    const doctor = DoctorCode.parse(answers[0]?.doctor);
    if (doctor) await call.ask(settingsOperations['note-ai-seen'], {}, doctor);
  }).catch(() => undefined);

/**
 * Null while the server isn't listening. Otherwise asking may have an effect: tokenOf makes and
 * stores a token if the executor has none.
 */
export const addressOf = (executor: string): string | null => {
  const token = port && tokenOf(executor);
  return token ? `http://${HOST}:${port}/mcp/${token}` : null;
};
