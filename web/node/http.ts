/*
 * Plays the client side of Node's http without a network. Services register a handler under their
 * origin with serve, and request returns an emitter that does nothing until its end is called.
 * Then answer looks up the handler, passes it the request and gives its response to receive as a
 * readable stream. A failure on the way comes out as an error event.
 */
import { EventEmitter } from 'events';
import { Readable } from 'readable-stream';

interface Request {
  method: string;
  url: URL;
  headers: Record<string, string>;
  body: Buffer;
}
interface Response {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}
type Handler = (request: Request) => Response | undefined | Promise<Response | undefined>;

/** The services that answer in this page, by origin. There is no way to any other. */
const services = new Map<string, Handler>();

export function serve(origin: string, handler: Handler): void {
  services.set(origin, handler);
}

interface RequestOptions {
  method?: string;
  headers?: Record<string, unknown>;
  signal?: AbortSignal;
}

export function request(url: URL, options: RequestOptions, receive: (response: unknown) => void) {
  const outgoing = Object.assign(new EventEmitter(), {
    reusedSocket: false,
    end(body: string | Uint8Array = '') {
      // The answer runs synchronously up to the handler's call, so the listeners for socket and
      // error must be attached before end is called.
      void answer(Buffer.from(body as string));
      return outgoing;
    },
  });
  async function answer(body: Buffer) {
    try {
      const handler = services.get(url.origin);
      if (!handler) throw Object.assign(new Error(`nobody answers at ${url.origin}`), { code: 'ENOTFOUND' });
      const socket = new EventEmitter();
      outgoing.emit('socket', socket);
      socket.emit('connect');
      // Names are lower-cased, so handlers can look them up in one spelling, and a list such as a
      // and b becomes "a,b".
      const headers = Object.fromEntries(
        Object.entries(options.headers ?? {}).map(([name, value]) => [name.toLowerCase(), String(value)]),
      );
      const response = await handler({ method: options.method ?? 'GET', url, headers, body });
      // A handler that returns nothing gives a 404 with an empty body; one that leaves out the
      // status gives 200.
      const { status = 200, headers: given = {}, body: content = '' } = response ?? { status: 404 };
      const named = { statusCode: status, headers: given };
      receive(Object.assign(Readable.from([Buffer.from(content as string)]), named));
    } catch (error) {
      outgoing.emit('error', error);
    }
  }
  return outgoing;
}

export class Agent {}
