import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

/**
 * Who may reach the back end: a window that shows both halves of its secret.
 *
 * One half is a cookie, which no script can read and no other site makes use of. The other is the window's key in
 * the session storage of its page: it survives a reload, ends with the window, and no other origin can read it.
 * Our own windows get both over the browser's pipe, so that neither stands in an address or on a command line.
 * The address for any browser carries a pass instead, and gives way to the page at once, so that no history lists
 * it. The address of a file carries the key, for an `<img>` to show it; copied into a letter, it opens nothing.
 */
export class Callers {
  readonly #secret = secret();
  readonly #windows = new Set<string>();
  /** Pages that were let in by the address for any browser. */
  readonly #visitors = new Set<string>();
  /** Part of the address for any browser. */
  readonly pass = secret();
  #hosts: string[] = [];
  #cookieName = '';

  /** Set once the server listens. */
  set port(port: number) {
    this.#hosts = ['vuzo.localhost', `127.0.0.1:${port}`, `localhost:${port}`];
    // Browsers send a cookie to every port of a host, and another instance may listen on one.
    this.#cookieName = `vuzo-${port}`;
  }

  get cookie(): { name: string; value: string } {
    return { name: this.#cookieName, value: this.#secret };
  }

  addWindow(): string {
    const key = secret();
    this.#windows.add(key);
    return key;
  }

  removeWindow(key: string): void {
    this.#windows.delete(key);
  }

  /** Issues a key to a page that presents the pass. */
  addVisitor(pass: string): string | null {
    if (!same(pass, this.pass)) return null;
    const key = secret();
    this.#visitors.add(key);
    return key;
  }

  isVisitor(key: string): boolean {
    return this.#visitors.has(key);
  }

  /** False for a cross-site request, or one made to another host name for this computer. */
  isOwnOrigin({ headers }: IncomingMessage): boolean {
    if (!headers.host || !this.#hosts.includes(headers.host)) return false;
    return headers.origin === undefined || headers.origin === `http://${headers.host}`;
  }

  /** Returns the calling window's key, or null if either half of its secret is wrong. */
  callerOf({ headers, url }: IncomingMessage): string | null {
    const site = headers['sec-fetch-site'];
    if (site && site !== 'same-origin' && site !== 'none') return null;
    const cookie = `${this.#cookieName}=${this.#secret}`;
    if (!headers.cookie?.split('; ').some((shown) => same(shown, cookie))) return null;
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
