import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

/**
 * Who may reach the back end: a window that shows both halves of its secret.
 *
 * One half is a cookie, which no script can read and which the browser sends to this server alone. The other is
 * the window's key, which lives in the session storage of its page: it survives a reload, ends with the window,
 * stands in no address that the history keeps, and no other origin can read it. An address of a file carries the
 * key, so that an `<img>` can show it; copied into a letter, it opens nothing without the cookie.
 */
export class Callers {
  readonly #secret = secret();
  readonly #windows = new Set<string>();
  /** Pages that were let in by the address for any browser. */
  readonly #visitors = new Set<string>();
  /** Addresses that a window opens once, by their pass: a command line or a history may keep them. */
  readonly #passes = new Map<string, string>();
  readonly #visitorsPass = secret();
  #hosts: string[] = [];
  #cookie = '';

  /** Known once the server listens. */
  set port(port: number) {
    this.#hosts = ['vuzo.localhost', `127.0.0.1:${port}`, `localhost:${port}`];
    this.#cookie = `vuzo-${port}=${this.#secret}`;
  }

  addWindow(): string {
    const key = secret();
    this.#windows.add(key);
    return key;
  }

  removeWindow(key: string): void {
    this.#windows.delete(key);
    for (const [pass, owner] of this.#passes) if (owner === key) this.#passes.delete(pass);
  }

  isVisitor(key: string): boolean {
    return this.#visitors.has(key);
  }

  /** A pass for this window, good for one use; without a key the one for visitors, who get a key each time. */
  passFor(key?: string): string {
    if (!key) return this.#visitorsPass;
    const pass = secret();
    this.#passes.set(pass, key);
    return pass;
  }

  /** The cookie and the key for whoever shows a pass. */
  enter(pass: string): { key: string; cookie: string } | null {
    const key = same(pass, this.#visitorsPass) ? secret() : this.#passes.get(pass);
    if (!key) return null;
    if (!this.#passes.delete(pass)) this.#visitors.add(key);
    return { key, cookie: `${this.#cookie}; Path=/; HttpOnly; SameSite=Strict` };
  }

  /** False for a request that another site, or another name for this computer, has sent here. */
  isOwnOrigin({ headers }: IncomingMessage): boolean {
    if (!headers.host || !this.#hosts.includes(headers.host)) return false;
    return headers.origin === undefined || headers.origin === `http://${headers.host}`;
  }

  /** The key of the window that asks, or null when either half of its secret is wrong. */
  callerOf({ headers, url }: IncomingMessage): string | null {
    const site = headers['sec-fetch-site'];
    if (site && site !== 'same-origin' && site !== 'none') return null;
    if (!headers.cookie?.split('; ').some((cookie) => same(cookie, this.#cookie))) return null;
    const key = new URL(url ?? '/', 'http://vuzo.localhost').searchParams.get('window');
    return key && (this.#windows.has(key) || this.#visitors.has(key)) ? key : null;
  }
}

function secret(): string {
  return randomBytes(24).toString('base64url');
}

function same(given: string, wanted: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(wanted)];
  return left.length === right.length && timingSafeEqual(left, right);
}
