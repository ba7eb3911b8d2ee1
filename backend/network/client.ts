import { type IncomingMessage, type RequestOptions, request } from 'node:http';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDoctorClientToken, getStoredUserPassword } from '../core/installation.ts';
import type { Operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { doctorsOnHostOf } from './discovery.ts';
import { endProof, provenServer } from './proven-server.ts';
import { type OtherDoctors, othersHeader, passwordHeader, requestOf } from './routes.ts';

export interface Asking {
  doctor: DoctorCode | null;
  password: string | null;
}

/** Forwards a call to the practice server that holds the doctor's data. */
export async function askPracticeServer(
  operation: Operation,
  input: object,
  asking: Asking,
): Promise<unknown> {
  const doctor = asking.doctor ?? refuse('no_doctor');
  const { token, ...server } = await provenServer(doctor);
  const { method, path, body } = requestOf(operation, input);
  const headers: Record<string, string> = { authorization: token, 'accept-encoding': 'gzip' };
  if (body !== undefined) headers['content-type'] = 'application/json';
  if (asking.password) headers['x-user-password'] = passwordHeader(asking.password);
  if (operation.others) headers['x-other-doctors'] = othersHeader(doctorsBeside(doctor));
  const signal = AbortSignal.timeout((operation.seconds ?? 30) * 1000);
  const { status, retryAfter, text } = await send(
    { ...server, method, path: `/api/${path}`, headers, signal },
    body,
  ).catch((error: Error) => {
    if (!signal.aborted) endProof(doctor);
    console.error(`[client] ${operation.route} was not answered:`, error.message);
    throw new Refusal('server_unreachable', { timedOut: signal.aborted });
  });
  const answer = text ? JSON.parse(text) : null;
  if (status === (operation.status ?? 200)) return answer;
  const { code = answer?.authError ?? answer?.error, detail } = answer?.refusal ?? {};
  if (code) return refuse(code, { ...detail, ...(retryAfter && { retryAfter }) });
  throw new Error(answer?.message ?? `the practice server answered ${status}`);
}

function send(options: RequestOptions, body: string | undefined) {
  return new Promise<{ status: number; retryAfter: number; text: string }>((answer, fail) => {
    const asked = request(options, (response) => {
      const { statusCode: status = 0, headers } = response;
      const retryAfter = Number(headers['retry-after'] ?? 0);
      textOf(response).then((text) => answer({ status, retryAfter, text }), fail);
    });
    asked.on('error', fail);
    asked.end(body);
  });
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
function doctorsBeside(doctor: DoctorCode): OtherDoctors {
  return Object.fromEntries(
    doctorsOnHostOf(doctor).map((each) => [
      each,
      { token: getDoctorClientToken(each), password: getStoredUserPassword(each) },
    ]),
  );
}
