/*
 * Handles the OAuth exchanges with Google and Microsoft: it builds the sign-in address, trades a
 * code or a refresh token for tokens, and finds out who signed in. One table holds what differs in
 * names and scopes, so both providers share the same request code. After a first sign-in, the
 * tokens from requestTokens feed fetchOAuthIdentity; a later renewal needs only requestTokens.
 * Nothing is stored here, so callers must save what they get.
 */
import { z } from 'zod';
import type { OAuthProvider } from '#shared/mail/mail.ts';
import { refuse } from '../../core/refusal.ts';
import { callService, isServiceSetUp, type ServiceName, serviceAddress } from '../../network/services.ts';
import { fail } from '../mail-error.ts';
import type { OAuthTokenRecord } from './store.ts';

interface Provider {
  /** The start of the variables that hold this installation's client id and secret. */
  settings: string;
  signIn: ServiceName;
  token: ServiceName;
  scope: string;
}

const providers: Record<OAuthProvider, Provider> = {
  gmail: {
    settings: 'VUZO_GMAIL',
    signIn: 'gmailSignIn',
    token: 'gmailToken',
    scope: 'https://mail.google.com/ openid email profile',
  },
  outlook: {
    settings: 'VUZO_OUTLOOK',
    signIn: 'outlookSignIn',
    token: 'outlookToken',
    scope: 'openid email profile offline_access Mail.ReadWrite Mail.Send',
  },
};

/**
 * The client secret isn't asked for, since clientOf can do without it.
 */
export function isProviderConfigured(provider: OAuthProvider): boolean {
  const { settings, signIn, token } = providers[provider];
  return Boolean(process.env[`${settings}_CLIENT_ID`]) && isServiceSetUp(signIn) && isServiceSetUp(token);
}

/**
 * An empty client id is refused like an unset one. An empty or unset secret is left out of the
 * request altogether.
 */
function clientOf(provider: OAuthProvider): { client_id: string; client_secret?: string } {
  const { settings, signIn } = providers[provider];
  const secret = process.env[`${settings}_CLIENT_SECRET`];
  return {
    client_id: process.env[`${settings}_CLIENT_ID`] || refuse('service_not_set_up', { service: signIn }),
    ...(secret && { client_secret: secret }),
  };
}

export function buildAuthorizationUrl(
  provider: OAuthProvider,
  request: { redirectUri: string; challenge: string; state: string; loginHint?: string },
): string {
  const url = new URL(serviceAddress(providers[provider].signIn));
  // Google gives a refresh token only for offline access, and reliably only when consent is asked
  // again. Without one, access would end with the first access token.
  const query = {
    client_id: clientOf(provider).client_id,
    response_type: 'code',
    redirect_uri: request.redirectUri,
    scope: providers[provider].scope,
    state: request.state,
    code_challenge: request.challenge,
    code_challenge_method: 'S256',
    access_type: 'offline',
    prompt: 'consent',
    ...(request.loginHint && { login_hint: request.loginHint }),
  };
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  return url.href;
}

/**
 * An empty or wrongly typed value reads as absent, so that one odd optional field can't spoil a
 * good answer.
 */
const optionalText = z.string().min(1).optional().catch(undefined);
/**
 * A lifetime of "3600" reads as 3600, and a missing one as 0. The token then counts as expired,
 * and getAccessToken renews it at its next use.
 */
const tokenAnswer = z.object({
  access_token: z.string(),
  refresh_token: optionalText,
  expires_in: z.coerce.number().catch(0),
  scope: optionalText,
  id_token: optionalText,
});

/** Asks the token endpoint, for an authorization code or for a refresh token. */
export async function requestTokens(
  provider: OAuthProvider,
  grant: Record<string, string>,
): Promise<{ tokens: OAuthTokenRecord; idToken?: string }> {
  const { status, ok, body } = await callService(providers[provider].token, {
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: String(new URLSearchParams({ ...clientOf(provider), ...grant })),
    timeoutMs: 30_000,
    ifLost: 'tell',
  }).catch((error) => (error.code === 'service_not_set_up' ? Promise.reject(error) : fail('offline')));
  const answer = jsonOf(body);
  // `invalid_grant` is tested first, whatever the status, because only a new sign-in helps.
  // Otherwise 429 and 503 count as offline, which may pass, and a 401 as a mailbox error.
  if (!ok) {
    const text = `OAuth token error (${status}): ${answer.error_description ?? answer.error ?? JSON.stringify(answer)}`;
    if (answer.error === 'invalid_grant') fail('reauthorize', text);
    fail(status === 429 || status >= 500 ? 'offline' : 'mailbox', text);
  }
  const read = tokenAnswer.safeParse(answer).data ?? fail('mailbox', 'OAuth token error: no access token');
  // A renewal may bring no new refresh token, so the one just sent is kept; losing it would force
  // a new sign-in. An `expires_in` of 3600 puts the expiry 3,600,000 ms ahead, and getAccessToken
  // renews within the last 60,000 ms.
  return {
    tokens: {
      accessToken: read.access_token,
      refreshToken: read.refresh_token ?? grant.refresh_token ?? '',
      expiresAt: Date.now() + read.expires_in * 1000,
      scope: read.scope,
    },
    idToken: read.id_token,
  };
}

export async function fetchOAuthIdentity(provider: OAuthProvider, accessToken: string, idToken?: string) {
  let claims: Record<string, unknown>;
  if (provider === 'gmail') {
    const headers = { authorization: `Bearer ${accessToken}` };
    claims = jsonOf((await callService('gmailIdentity', { path: '/oauth2/v3/userinfo', headers })).body);
  } else {
    // It came straight from the token endpoint, so its signature needs no check.
    const payload = idToken?.split('.')[1] ?? fail('mailbox', 'id_token missing in Outlook response');
    claims = jsonOf(Buffer.from(payload, 'base64url'));
  }
  // The first usable claim wins, in this order. An empty `email` is passed over for
  // `preferred_username`, then `upn`.
  const [email, ...others] = [claims.email, claims.preferred_username, claims.upn].map((claim) =>
    optionalText.parse(claim),
  );
  const missing = provider === 'gmail' ? 'Google gave no email' : 'Outlook id_token has no email claim';
  return {
    email: email ?? others.find(Boolean) ?? fail('mailbox', missing),
    displayName: optionalText.parse(claims.name) ?? null,
  };
}

/** An answer that isn't a JSON object reads as an empty one. */
export function jsonOf(body: Buffer): Record<string, unknown> {
  try {
    // Object() turns null into an empty object and wraps a number or string, so callers can read
    // any field without a throw.
    return Object(JSON.parse(body.toString()));
  } catch {
    return {};
  }
}
