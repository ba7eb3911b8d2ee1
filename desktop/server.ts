import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Answer, Bridge, failure } from './bridge.ts';
import { Callers } from './callers.ts';
import { FileAnswer, keyOf, sendFile, transferOf, uploadInputOf } from './file-answer.ts';
import { RawJson } from './raw-json.ts';
import { serveScreens } from './screen-files.ts';

/** The origin of our windows. The name stays while the port changes, so that storage and permissions stay too. */
export const ORIGIN = 'http://vuzo.localhost';

/** A blank page, from which new windows start and into which documents are written. */
export const BLANK = `${ORIGIN}/blank`;

export interface ServerOptions {
  /** The folder of the built screens. */
  screens: string;
  answer: Answer;
  /** Called when a window has closed, or a page in an external browser has been disconnected for a minute. */
  onGone?: (caller: string) => void;
}

/** The loopback server: the built screens, the bridge, and the calls that carry files. */
export class ScreenServer {
  readonly callers = new Callers();
  readonly bridge: Bridge;
  readonly #server = createServer((request, response) => this.#serve(request, response));
  readonly #answer: Answer;
  readonly #pages = new Map<string, string>();
  readonly #screens: string;
  #awaited: (() => void)[] = [];
  port = 0;

  constructor({ screens, answer, onGone }: ServerOptions) {
    this.#screens = screens;
    this.#answer = answer;
    this.bridge = new Bridge(answer, this.callers, onGone);
    this.#server.on('upgrade', (request, socket, head) => {
      const caller =
        this.callers.isOwnOrigin(request) && request.headers.origin && this.callers.callerOf(request);
      if (caller && pathOf(request) === '/bridge') this.bridge.connect(caller, request, socket, head);
      else socket.on('error', () => {}).end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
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

  /** Returns the address that lets any browser of this computer in, and then shows `path`. */
  entrance(path: string): string {
    return `http://127.0.0.1:${this.port}/enter/${this.callers.pass}${path}`;
  }

  /** Serves a page without scripts at an unguessable address, for a window to show. */
  holdPage(html: string): { path: string; drop: () => void } {
    const path = `/page/${randomBytes(24).toString('base64url')}`;
    this.#pages.set(path, html);
    return { path, drop: () => this.#pages.delete(path) };
  }

  /** Settles when a browser asks for a page. */
  nextPage(): Promise<void> {
    return new Promise((settle) => this.#awaited.push(settle));
  }

  close(): void {
    this.bridge.close();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (!this.callers.isOwnOrigin(request)) return end(response, 403);
      const path = pathOf(request);
      for (const settle of this.#awaited.splice(0)) settle();
      if (path.startsWith('/call/')) await this.#serveCall(path.slice('/call/'.length), request, response);
      else if (request.method !== 'GET' && request.method !== 'HEAD') end(response, 405);
      else if (path === '/blank')
        serveDocument(response, EMPTY, `${DOCUMENT_POLICY}; sandbox allow-same-origin`);
      else if (path.startsWith('/page/')) serveDocument(response, this.#pages.get(path), DOCUMENT_POLICY);
      else if (path.startsWith('/enter/')) this.#letIn(path, response);
      else await serveScreens(this.#screens, path, request, response);
    } catch {
      // The browser has gone away in the middle of an answer, or asked for a malformed path.
      if (response.headersSent) response.destroy();
      else end(response, 400);
    }
  }

  /** A call over HTTP instead of the bridge, because it uploads a file or returns one. */
  async #serveCall(name: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const caller = this.callers.callerOf(request);
    const isRead = request.method === 'GET' || request.method === 'HEAD';
    if (!caller || (!isRead && !request.headers.origin)) return end(response, 403);
    response.setHeader('Cache-Control', 'no-store');
    response.setHeader('Content-Security-Policy', DOCUMENT_POLICY);
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Cross-Origin-Resource-Policy', 'same-origin');
    try {
      const query = new URL(request.url ?? '/', ORIGIN).searchParams;
      const input = isRead ? JSON.parse(query.get('input') ?? '{}') : await uploadInputOf(request);
      const doctor = query.get('doctor') ?? undefined;
      const answer = await this.#answer(caller, name, input, doctor, transferOf(request), keyOf(request));
      if (answer instanceof FileAnswer) return await sendFile(answer, request, response);
      const json = answer instanceof RawJson ? answer.json : JSON.stringify(answer);
      response.writeHead(200, { 'Content-Type': 'application/json' }).end(json);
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
}

const EMPTY = '<!doctype html><meta name="color-scheme" content="light dark"><title>Vuzo…</title>';

/** Documents keep their styles, but can't run scripts or make outside requests. */
const DOCUMENT_POLICY = "default-src 'self' data:; style-src 'self' data: 'unsafe-inline'; script-src 'none'";

function serveDocument(response: ServerResponse, html: string | undefined, policy: string): void {
  if (html === undefined) {
    end(response, 404);
    return;
  }
  response.writeHead(200, {
    'Content-Type': 'text/html; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Security-Policy': policy,
  });
  response.end(html);
}

function end(response: ServerResponse, status: number): void {
  response.writeHead(status).end();
}

function pathOf(request: IncomingMessage): string {
  return new URL(request.url ?? '/', 'http://vuzo.localhost').pathname;
}
