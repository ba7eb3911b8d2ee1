import { createHash, randomBytes } from 'node:crypto';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { refuse } from '../../core/refusal.ts';
import { sealedSetting } from '../../db/sealed-setting.ts';
import { callService, serviceAddress, textOf } from '../../network/services.ts';

/* The doctor's eSanté sign-in for the deployed eConnector: OAuth 2 with a code and PKCE. */

const storedTokens = sealedSetting('econnectorSaasTokens');
const CLIENT_ID = 'econnector';
/** A token that is about to expire could do so on its way. */
const MARGIN_MS = 30_000;

interface Tokens {
  accessToken: string;
  refreshToken: string;
  expiresAt: number;
}

const started = new Map<DoctorCode, { verifier: string; redirectUri: string }>();

/** Returns the address of the sign-in page, which sends the browser to `redirectUri` with a code. */
export function beginSignIn(doctor: DoctorCode, redirectUri: string, state: string): string {
  const verifier = randomBytes(32).toString('base64url');
  const url = new URL('authorize', serviceAddress('econnectorSignIn'));
  url.search = String(
    new URLSearchParams({
      response_type: 'code',
      client_id: CLIENT_ID,
      login_hint: doctor,
      redirect_uri: redirectUri,
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
    }),
  );
  started.set(doctor, { verifier, redirectUri });
  return url.href;
}

export const abandonSignIn = (doctor: DoctorCode): void => void started.delete(doctor);

/** Returns true once tokens are stored. */
export async function exchangeSaasAuthCode(here: DoctorData, code: string): Promise<boolean> {
  const { verifier, redirectUri } = started.get(here.doctor) ?? refuse('econnector_sign_in_failed');
  const grant = {
    grant_type: 'authorization_code',
    code,
    code_verifier: verifier,
    redirect_uri: redirectUri,
  };
  const tokens = await requestTokens(grant);
  if (tokens) storeTokens(here, tokens);
  return !!tokens;
}

/** Returns null if the doctor must sign in again. */
export async function getValidSaasAccessToken(here: DoctorData): Promise<string | null> {
  const tokens = readTokens(here.db);
  if (!tokens) return null;
  const isValid = tokens.expiresAt - MARGIN_MS > Date.now();
  return isValid ? tokens.accessToken : refreshSaasTokens(here, tokens.accessToken);
}

const refreshes = new SerialQueue();

/** Replaces an access token that is no longer good. A refresh token works once, so parallel calls share one refresh. */
export function refreshSaasTokens(here: DoctorData, spent: string): Promise<string | null> {
  return refreshes.run(here.doctor, async () => {
    const held = readTokens(here.db);
    if (held?.accessToken !== spent) return held?.accessToken ?? null;
    const grant = { grant_type: 'refresh_token', refresh_token: held.refreshToken };
    // An outage must not sign the doctor out, nor pass for an open outcome of the call that needs the token.
    const tokens = await requestTokens(grant).catch(() => refuse('service_not_sent'));
    storeTokens(here, tokens);
    return tokens?.accessToken ?? null;
  });
}

const granted = z.object({ access_token: z.string(), refresh_token: z.string(), expires_in: z.number() });

/** Returns null if the grant is refused. */
async function requestTokens(grant: Record<string, string>): Promise<Tokens | null> {
  const response = await callService('econnectorSignIn', {
    path: 'token',
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: String(new URLSearchParams({ ...grant, client_id: CLIENT_ID })),
    ifLost: 'tell',
  });
  if (response.status === 400 || response.status === 401) return null;
  const answer = granted.safeParse(parseJson(textOf(response))).data ?? refuse('econnector_sign_in_failed');
  return {
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresAt: Date.now() + answer.expires_in * 1000,
  };
}

function storeTokens({ db, doctor }: DoctorData, tokens: Tokens | null): void {
  storedTokens.write(db, doctor, tokens && JSON.stringify(tokens));
}

function readTokens(db: Database): Tokens | null {
  // From another computer's database: sign in again.
  if (storedTokens.state(db) === 'sealed_elsewhere') return null;
  return JSON.parse(storedTokens.read(db) ?? 'null');
}
