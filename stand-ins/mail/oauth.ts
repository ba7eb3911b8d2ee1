/*
 * Plays the provider's side of the authorization code flow with PKCE. "/authorize" remembers its
 * query under a fresh code and redirects back at once; "/token" trades that code, or a refresh
 * token, for new tokens. The token sets are handed to the caller, so whoever shares them sees new
 * tokens immediately and can withdraw them.
 */
import { createHash, randomUUID } from 'node:crypto';
import { type Handler, json } from '../harness.ts';

/** An OAuth provider at "/authorize" and "/token" whose user always agrees. It checks PKCE and the redirect address. */
export function oauthProvider(email: string) {
  // Keeps the whole query of "/authorize", as the later token request has to match it.
  const codes = new Map<string, URLSearchParams>();
  /** Clear these to make the tokens expire, or to revoke the grant. */
  const accessTokens = new Set<string>();
  const refreshTokens = new Set<string>();
  const refused = (error: string) => ({ ...json({ error }), status: 400 });
  // A Set keeps the order of insertion, so the last entry is the token just added.
  const issue = (tokens: Set<string>) => [...tokens.add(randomUUID())].at(-1);

  const handler: Handler = ({ url, body, headers }) => {
    const query = url.searchParams;
    if (url.pathname === '/authorize') {
      if (!query.get('state') || query.get('code_challenge_method') !== 'S256')
        return refused('invalid_request');
      const code = randomUUID();
      codes.set(code, query);
      const location = `${query.get('redirect_uri')}/?code=${code}&state=${query.get('state')}`;
      return { status: 302, headers: { location } };
    }
    if (url.pathname === '/oauth2/v3/userinfo')
      return accessTokens.has(headers.authorization?.slice(7) ?? '') ? json({ email }) : { status: 401 };
    if (url.pathname !== '/token') return;

    const form = new URLSearchParams(body.toString());
    // A refresh issues just an access token. The refresh token stays valid and can be used again.
    if (form.get('grant_type') === 'refresh_token') {
      if (!refreshTokens.has(form.get('refresh_token') ?? '')) return refused('invalid_grant');
      return json({ access_token: issue(accessTokens), expires_in: 3600 });
    }
    const asked = codes.get(form.get('code') ?? '');
    // Removed before the checks, so a code works once at most, even if the exchange then fails.
    codes.delete(form.get('code') ?? '');
    // The S256 rule: the base64url SHA-256 of the verifier must equal the challenge sent earlier.
    const challenge = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    // For an unknown code, `asked` is undefined, which equals neither a string nor the null of an
    // absent field, so the exchange is refused.
    const isSameClient = ['client_id', 'redirect_uri'].every((name) => asked?.get(name) === form.get(name));
    if (!isSameClient || asked?.get('code_challenge') !== challenge) return refused('invalid_grant');
    return json({
      access_token: issue(accessTokens),
      refresh_token: issue(refreshTokens),
      expires_in: 3600,
      scope: asked.get('scope'),
      id_token: `e30.${Buffer.from(JSON.stringify({ preferred_username: email })).toString('base64url')}.`,
    });
  };
  return { handler, accessTokens, refreshTokens };
}
