import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type Answer, Bridge, failure } from './bridge.ts';
import { Callers } from './callers.ts';
import type { BytesHandler } from './desktop.ts';

/** The origin of our windows. The name stays while the port changes, so that storage and permissions stay too. */
export const ORIGIN = 'http://vuzo.localhost';

export interface ServerOptions {
  /** The folder of the built screens. */
  screens: string;
  answer: Answer;
  /** A window that is no browser window of ours (an address opened elsewhere) has gone. */
  onGone?: (caller: string) => void;
}

/** The loopback server: the built screens, the files of the back end by address, and the bridge. */
export class ScreenServer {
  readonly callers = new Callers();
  readonly bridge: Bridge;
  readonly #server = createServer((request, response) => this.#serve(request, response));
  readonly #bytes = new Map<string, BytesHandler>();
  readonly #pages = new Map([['/blank', '<!doctype html><title>Vuzo</title>']]);
  readonly #screens: string;
  port = 0;

  constructor({ screens, answer, onGone }: ServerOptions) {
    this.#screens = screens;
    this.bridge = new Bridge(answer, this.callers, onGone);
    this.#server.on('upgrade', (request, socket, head) => {
      const caller =
        this.callers.isOwnOrigin(request) && request.headers.origin && this.callers.callerOf(request);
      if (caller && pathOf(request) === '/bridge') this.bridge.connect(caller, request, socket, head);
      else socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
    });
  }

  async listen(): Promise<void> {
    // Uploads of large files take longer than the five minutes that Node.js allows a request.
    this.#server.requestTimeout = 0;
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    this.port = (this.#server.address() as AddressInfo).port;
    this.callers.port = this.port;
  }

  /** The address that lets any browser of this computer in and then shows `path`. */
  entrance(path: string): string {
    return `http://127.0.0.1:${this.port}/enter/${this.callers.pass}${path}`;
  }

  /** Keeps a page without scripts at an address that nobody guesses, for a window to show. */
  holdPage(html: string): { path: string; drop: () => void } {
    const path = `/page/${randomBytes(24).toString('base64url')}`;
    this.#pages.set(path, html);
    return { path, drop: () => this.#pages.delete(path) };
  }

  serveBytes(prefix: string, handler: BytesHandler): void {
    this.#bytes.set(prefix, handler);
  }

  async close(): Promise<void> {
    this.bridge.close();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (!this.callers.isOwnOrigin(request)) return end(response, 403);
      const path = pathOf(request);
      const handler = [...this.#bytes].find(
        ([prefix]) => path === prefix || path.startsWith(`${prefix}/`),
      )?.[1];
      if (handler) await this.#serveBytes(handler, request, response);
      else if (request.method !== 'GET' && request.method !== 'HEAD') end(response, 405);
      else if (this.#pages.has(path)) this.#serveHeldPage(path, response);
      else if (path.startsWith('/enter/')) this.#letIn(path, response);
      else await this.#serveScreens(path, request, response);
    } catch {
      // The browser has gone away in the middle of an answer, or asked for a malformed path.
      if (response.headersSent) response.destroy();
      else end(response, 400);
    }
  }

  async #serveBytes(
    handler: BytesHandler,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const caller = this.callers.callerOf(request);
    const isRead = request.method === 'GET' || request.method === 'HEAD';
    if (!caller || (!isRead && !request.headers.origin)) return end(response, 403);
    response.setHeader('Cache-Control', 'no-store');
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Cross-Origin-Resource-Policy', 'same-origin');
    try {
      await handler(request, response, caller);
    } catch (error) {
      if (response.headersSent) return void response.destroy();
      const answer = failure(error);
      response.writeHead('refusal' in answer ? 422 : 500, { 'Content-Type': 'application/json' });
      response.end(JSON.stringify(answer));
    }
  }

  #letIn(path: string, response: ServerResponse): void {
    const [, pass = '', rest = ''] = /^\/enter\/([^/]*)\/*(.*)$/.exec(path) ?? [];
    const key = this.callers.addVisitor(pass);
    if (!key) {
      end(response, 403);
      return;
    }
    const { name, value } = this.callers.cookie;
    const script = `sessionStorage.setItem('vuzo-window', ${JSON.stringify(key)});
      location.replace(${JSON.stringify(`/${rest}`).replaceAll('<', '\\u003c')});`;
    response.writeHead(200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Referrer-Policy': 'no-referrer',
      'Content-Security-Policy': "default-src 'none'; script-src 'unsafe-inline'; frame-ancestors 'none'",
      'Set-Cookie': `${name}=${value}; Path=/; HttpOnly; SameSite=Strict`,
    });
    response.end(`<!doctype html><title>Vuzo</title><script>${script}</script>`);
  }

  #serveHeldPage(path: string, response: ServerResponse): void {
    response.writeHead(200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Content-Security-Policy': DOCUMENT_POLICY,
    });
    response.end(this.#pages.get(path));
  }

  async #serveScreens(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The path of a page has no ending, and its screen is chosen in the page.
    const file = join(this.#screens, extname(path) ? decodeURIComponent(path) : 'index.html');
    const found = file.startsWith(join(this.#screens, sep)) ? await stat(file).catch(() => null) : null;
    if (!found?.isFile()) return end(response, 404);
    response.writeHead(200, {
      'Content-Type': contentTypes[extname(file)] ?? 'application/octet-stream',
      'Content-Length': found.size,
      // The build writes a hash of the content into the name of every asset.
      'Cache-Control': path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      'Content-Security-Policy': policy(request.headers.host ?? ''),
      'Referrer-Policy': 'no-referrer',
      'X-Content-Type-Options': 'nosniff',
      'Cross-Origin-Resource-Policy': 'same-origin',
    });
    if (request.method === 'HEAD') response.end();
    else await pipeline(createReadStream(file), response);
  }
}

function end(response: ServerResponse, status: number): void {
  response.writeHead(status).end();
}

function pathOf(request: IncomingMessage): string {
  return new URL(request.url ?? '/', 'http://vuzo.localhost').pathname;
}

/** Documents, whoever wrote them, keep their looks; nothing in them runs, asks elsewhere or moves on by itself. */
const DOCUMENT_POLICY =
  "default-src 'self' data:; style-src 'self' data: 'unsafe-inline'; script-src 'none'; sandbox allow-same-origin";

/** React and its components write styles inline; scripts come from files only. */
const policy = (host: string) =>
  [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "media-src 'self' data: blob:",
    "worker-src 'self' blob:",
    "frame-src 'self' data: blob:",
    `connect-src 'self' ws://${host} data: blob:`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ');

const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.pdf': 'application/pdf',
};
