import { setTimeout as sleep } from 'node:timers/promises';
import { SerialQueue } from '../../../core/processes/queue.ts';
import { Refusal } from '../../../core/refusal.ts';
import {
  callService,
  isRepeatable,
  type ServiceRequest,
  type ServiceResponse,
} from '../../../network/services.ts';
import { getAccessToken, trustedAuthorities } from '../../accounts/credentials.ts';
import { jsonOf } from '../../accounts/oauth.ts';
import { fail, failedWith, MailError, type MailErrorCode } from '../../mail-error.ts';
import type { AccountState } from '../account-state.ts';

export type GraphRequest = ServiceRequest & {
  /** The request sends a mail: a lost answer is "unconfirmed", and a bad request is "rejected". */
  isSubmission?: boolean;
};

/** Graph allows four requests at a time for each mailbox. */
const LANES = 4;
const RETRIES = 2;

/** Calls Microsoft Graph for one account, with its token, retries and the limit on parallel requests. */
export class GraphClient {
  readonly #lanes = new SerialQueue<number>();
  #asked = 0;

  constructor(private readonly state: AccountState) {}

  /** The path is below the user's mailbox, such as "messages". */
  async json<Answer>(path: string, request: GraphRequest = {}): Promise<Answer> {
    const answer = jsonOf(await this.bytes(path, request));
    // A proxy's page must not pass for an empty folder.
    return Object.keys(answer).length ? (answer as Answer) : fail('mailbox', 'Unexpected Graph response');
  }

  bytes(path: string, request: GraphRequest = {}): Promise<Buffer> {
    const { state } = this;
    return this.#lanes.run(this.#asked++ % LANES, async () => {
      if (state.broken) throw state.broken;
      try {
        const token = await getAccessToken(state);
        let response = await withRetries(path, request, token);
        if (response.status === 401)
          response = await withRetries(path, request, await getAccessToken(state, token));
        return bodyOf(response, request);
      } catch (error) {
        if (failedWith(error, 'reauthorize')) state.broken = error;
        throw error;
      }
    });
  }
}

/** An upload session's address authorises by itself, and must not get the token. */
export async function uploadSlice(address: string, body: Buffer, range: string): Promise<void> {
  const headers = { 'content-type': 'application/octet-stream', 'content-range': range };
  bodyOf(await exchange({ address, method: 'PUT', headers, body, timeoutMs: 120_000 }), {});
}

async function withRetries(path: string, request: GraphRequest, token: string): Promise<ServiceResponse> {
  const headers = { authorization: `Bearer ${token}`, prefer: 'IdType="ImmutableId"', ...request.headers };
  for (let retries = 0; ; retries++) {
    const response = await exchange({ ...request, path: `/v1.0/me/${path}`, headers });
    const { status } = response;
    if (retries === RETRIES || !(status === 429 || (status >= 502 && isRepeatable(request)))) return response;
    const seconds = Number(response.headers['retry-after'] ?? 0.5 * 2 ** retries) || 0;
    await sleep(Math.min(seconds, 10) * 1000);
  }
}

const exchange = (request: GraphRequest) =>
  callService('graph', { timeoutMs: 30_000, tls: trustedAuthorities(), ...request }).catch((error) => {
    if (!(error instanceof Refusal)) throw error;
    return fail(request.isSubmission && error.code === 'service_outcome_unknown' ? 'unconfirmed' : 'offline');
  });

const reasons: Record<number, MailErrorCode> = {
  401: 'reauthorize',
  404: 'not_found',
  413: 'too_large',
  429: 'offline',
  503: 'offline',
};

function bodyOf({ ok, status, body }: ServiceResponse, { isSubmission }: GraphRequest): Buffer {
  if (ok) return body;
  const { code = '', message = `Microsoft Graph: HTTP ${status}` } = Object(jsonOf(body).error);
  // A full mailbox and a sending limit are also answered with 403, and signing in again doesn't help.
  const isDenied = status === 403 && !/quota|limit|sendas|blocked|suspend/i.test(code);
  const ofSubmission = status >= 500 ? 'unconfirmed' : status === 400 ? 'rejected' : 'mailbox';
  const otherwise = isSubmission ? ofSubmission : status >= 500 ? 'offline' : 'mailbox';
  throw new MailError(isDenied ? 'reauthorize' : (reasons[status] ?? otherwise), String(message));
}

/** Dots alone would climb the path. */
export const idInPath = (id: string): string => (/^\.*$/.test(id) ? fail('invalid') : encodeURIComponent(id));
