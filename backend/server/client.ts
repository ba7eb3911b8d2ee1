/*
 * Passes a window's call on to the practice server as an HTTP request and turns the reply into a
 * result or a refusal. The stored settings give the address and token of the doctor, and requestOf
 * gives the method, path and body.
 */
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDoctorClientToken, getDoctorServerIpAndPort, getServerIpAndPort } from '../core/installation.ts';
import type { Operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { requestOf } from './routes.ts';

export interface Asking {
  doctor: DoctorCode | null;
  password: string | null;
}

/** Sends a call of this workstation's windows on to the practice server that holds the doctor's data. */
export async function askPracticeServer(
  operation: Operation,
  input: object,
  asking: Asking,
): Promise<unknown> {
  const doctor = asking.doctor ?? refuse('no_doctor');
  // An empty address counts as missing too, so the doctor's own comes first and the general one
  // second.
  const address =
    getDoctorServerIpAndPort(doctor) || getServerIpAndPort() || refuse('server_address_missing');
  const { method, path, body } = requestOf(operation, input);
  const headers: Record<string, string> = { authorization: getDoctorClientToken(doctor) ?? '' };
  if (body !== undefined) headers['content-type'] = 'application/json';
  // A header is bytes, which fetch takes one letter each.
  if (asking.password) headers['x-user-password'] = Buffer.from(asking.password).toString('latin1');

  let response: Response;
  let text: string;
  // The time limit also covers reading the body, so both steps stand in the same try.
  try {
    response = await fetch(`http://${address}/api/${path}`, {
      method,
      headers,
      body,
      signal: AbortSignal.timeout((operation.seconds ?? 30) * 1000),
    });
    text = await response.text();
  } catch (error) {
    throw new Refusal('server_unreachable', { timedOut: (error as Error).name === 'TimeoutError' });
  }
  // An empty body, as with status 204, gives null.
  const answer = text ? JSON.parse(text) : null;
  if (response.ok) return answer;
  if (answer?.authError)
    return refuse(answer.authError, { retryAfter: Number(response.headers.get('retry-after')) });
  if (answer?.refusal) return refuse(answer.refusal.code, answer.refusal.detail);
  throw new Error(answer?.message ?? `the practice server answered ${response.status}`);
}
