/*
 * Runs a short-lived local web server that catches one browser redirect and turns it into a
 * promise of a code. Everything ends through `settle`: a matching request, `close` or the timeout
 * calls it, the first call wins, and the resolved promise then clears the timer and shuts the
 * server.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Language } from '#shared/languages.ts';

const SIGN_IN_TIMEOUT_MS = 10 * 60_000;

const farewells: Record<Language, string> = {
  fr: 'Vous pouvez fermer cette page et revenir à Vuzo.',
  de: 'Sie können diese Seite schließen und zu Vuzo zurückkehren.',
  en: 'You can close this page and return to Vuzo.',
  lb: 'Dir kënnt dës Säit zoumaachen an op Vuzo zeréckgoen.',
};

export interface SignInCallback {
  redirectUri: string;
  state: string;
  /** Null if the sign-in was refused, abandoned or timed out. */
  code: Promise<string | null>;
  close(): void;
}

/** Listens on the user's own computer for the browser's return from the sign-in page. */
export async function listenForSignIn(language: Language): Promise<SignInCallback> {
  const state = crypto.randomUUID();
  let settle: (code: string | null) => void;
  const code = new Promise<string | null>((resolve) => {
    settle = resolve;
  });
  const server = createServer((request, response) => {
    const query = new URLSearchParams(request.url?.split('?')[1]);
    // Other requests, such as one for an icon, carry no matching `state` and leave the sign-in
    // waiting.
    if (query.get('state') !== state) return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' });
    response.end(farewells[language]);
    // A return without a code gives null, which counts as refused.
    settle(query.get('code'));
  });
  // Port 0 lets the system pick a free one, so it is known only after `listening`.
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  const close = () => settle(null);
  const timeout = setTimeout(close, SIGN_IN_TIMEOUT_MS).unref();
  void code.then(() => {
    clearTimeout(timeout);
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { redirectUri: `http://127.0.0.1:${port}/callback`, state, code, close };
}
