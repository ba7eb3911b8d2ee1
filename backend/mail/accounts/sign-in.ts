/*
 * Signs a user in through the browser and waits for the provider's answer on a small HTTP server
 * that lives only as long as the sign-in. The answer's code is traded for tokens, the tokens for
 * an identity, and both go back to the caller unsaved. One AbortController for each sign-in
 * gathers the ways to stop it: cancelling, running out of time, refusing consent or closing the
 * fallback window. The first outcome settles the promise, and the cleanup runs in every case.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { DesktopWindow } from '#desktop/desktop.ts';
import type { OAuthProvider } from '#shared/mail/mail.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { Refusal } from '../../core/refusal.ts';
import { failureText } from '../mail-error.ts';
import { buildAuthorizationUrl, fetchOAuthIdentity, requestTokens } from './oauth.ts';
import type { OAuthTokenRecord } from './store.ts';

export interface OAuthSignInResult {
  email: string;
  displayName: string | null;
  tokens: OAuthTokenRecord;
}

const TIMEOUT_MS = 5 * 60_000;
const CANCELLED = 'La connexion a été annulée.';

/**
 * The sign-in that a cancel would reach, or undefined when none runs.
 */
let running: AbortController | undefined;

export const cancelOAuthSignIn = (): void => running?.abort(new Refusal('oauth_cancelled'));

/** The authorization-code grant with PKCE, in this computer's browser. A new sign-in cancels the running one. */
export async function runOAuthSignIn(
  provider: OAuthProvider,
  loginHint?: string,
): Promise<OAuthSignInResult> {
  // Must come before `running` is replaced, or the former sign-in could no longer be reached.
  cancelOAuthSignIn();
  const signIn = new AbortController();
  running = signIn;
  const timer = setTimeout(() => signIn.abort(new Refusal('oauth_timed_out')), TIMEOUT_MS);
  // 32 bytes make 43 characters in base64url, the shortest verifier that PKCE allows. Only its
  // hash goes into the address; the verifier itself follows with the code.
  const verifier = randomBytes(32).toString('base64url');
  const state = randomBytes(16).toString('hex');
  const server = createServer();
  let window: Promise<DesktopWindow | undefined> | undefined;
  try {
    // Port 0 lets the system choose a free port, which is known only once the server listens. The
    // redirect address needs it.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // A cancel during that wait came before the abort listener below was added, and the event
    // won't fire again.
    signIn.signal.throwIfAborted();
    const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    const url = buildAuthorizationUrl(provider, { redirectUri, challenge, state, loginHint });

    const complete = async (query: URLSearchParams): Promise<OAuthSignInResult> => {
      const error = query.get('error');
      // Aborting before the throw makes a refused consent end as a cancel, not as a failed
      // sign-in.
      if (error === 'access_denied') signIn.abort(new Refusal('oauth_cancelled'));
      if (error !== null) throw new Error(error);
      const { tokens, idToken } = await requestTokens(provider, {
        grant_type: 'authorization_code',
        code: query.get('code') ?? '',
        code_verifier: verifier,
        redirect_uri: redirectUri,
      });
      const identity = await fetchOAuthIdentity(provider, tokens.accessToken, idToken);
      // A cancel may come while the tokens are fetched. Without this check the page would report
      // success for a sign-in that has already been rejected.
      signIn.signal.throwIfAborted();
      return { ...identity, tokens };
    };

    return await new Promise<OAuthSignInResult>((resolve, reject) => {
      signIn.signal.addEventListener('abort', () => reject(signIn.signal.reason));
      server.on('request', async (request, response) => {
        const query = new URLSearchParams(request.url?.split('?')[1]);
        // Browsers also ask for things like an icon. Such requests get a 404, and the sign-in goes
        // on waiting.
        if (!query.has('code') && !query.has('error')) return void response.writeHead(404).end();
        // Any page in the browser can reach this port. Without the state it can neither end nor answer the sign-in.
        if (query.get('state') !== state) return show(response, 400, 'Invalid OAuth callback');
        try {
          const result = await complete(query);
          show(response, 200, `${result.email} a été relié.`);
          resolve(result);
        } catch (error) {
          if (signIn.signal.aborted) return show(response, 200, CANCELLED);
          show(response, 400, failureText(error));
          reject(new Refusal('oauth_failed', { detail: failureText(error) }));
        }
      });
      // Started after the abort listener is in place, since openInBrowser reports its own failures
      // by aborting.
      window = openInBrowser(url, signIn);
    });
  } finally {
    // A newer sign-in may have taken this place already, and clearing it would make that one
    // impossible to cancel.
    if (running === signIn) running = undefined;
    clearTimeout(timer);
    server.close();
    void window?.then((opened) => opened?.close()).catch(() => {});
  }
}

/** Without a default browser, a window of the application shows the address. */
async function openInBrowser(url: string, signIn: AbortController): Promise<DesktopWindow | undefined> {
  try {
    // The second handler catches only a failure to open the address. If the window fails too, the
    // outer catch ends the sign-in.
    return await desktop()
      .shell.openAddress(url)
      .then(
        () => undefined,
        async () => {
          const html = page(`Ouvrez cette adresse dans un navigateur de cet ordinateur : ${url}`);
          const window = await desktop().windows.open({ html, width: 640, height: 400 });
          window.onClosed(() => signIn.abort(new Refusal('oauth_cancelled')));
          return window;
        },
      );
  } catch (error) {
    signIn.abort(new Refusal('oauth_failed', { detail: failureText(error) }));
  }
}

/**
 * Closing the connection after the answer keeps an idle browser connection from holding up the
 * server's end.
 */
function show(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', connection: 'close' });
  response.end(page(text));
}

/**
 * The text may hold an address or an error from outside, so markup is escaped: `<` becomes
 * `&#60;`.
 */
const page = (text: string) => `<!doctype html><meta charset="utf-8"><title>Vuzo</title>
<p style="margin:15vh auto;max-width:32em;font:16px/1.5 system-ui;overflow-wrap:anywhere">${text.replace(/[&<>]/g, (char) => `&#${char.charCodeAt(0)};`)}</p>`;
