import { once } from 'node:events';
import http, { type IncomingHttpHeaders } from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { TLSSocket } from 'node:tls';
import { type WebSocket, WebSocketServer } from 'ws';

export interface StandInRequest {
  method: string;
  url: URL;
  headers: IncomingHttpHeaders;
  body: Buffer;
  /** Base64 of the TLS client certificate, if one was shown. */
  clientCertificate?: string;
}

export interface StandInResponse {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Drops the connection instead of answering. */
  cut?: boolean;
  /** Accepts the WebSocket that the request asks for. */
  accept?(socket: WebSocket): void;
}

/** The protocol of one outside service. Returning nothing answers 404. */
export type Handler = (
  request: StandInRequest,
) => StandInResponse | undefined | Promise<StandInResponse | undefined>;

/** "refuse" answers 503 without acting. "stall" acts and never answers. "cut" acts, then drops the connection. */
type Failure = 'refuse' | 'stall' | 'cut';

export interface StandIn {
  address: string;
  /** Every request received, oldest first. */
  requests: StandInRequest[];
  /** Makes the next request fail, or the next one that begins with `route`: "POST /orders". Several calls queue up. */
  next(failure: Failure, route?: string): void;
  close(): Promise<void>;
}

/** Serves a stand-in on a free loopback port, over HTTPS if `tls` is given. */
export async function startStandIn(handler: Handler, tls?: https.ServerOptions): Promise<StandIn> {
  const requests: StandInRequest[] = [];
  const failures: { failure: Failure; route: string }[] = [];
  const nextFailure = ({ method, url }: StandInRequest) => {
    const index = failures.findIndex(({ route }) => `${method} ${url.pathname}`.startsWith(route));
    return index < 0 ? undefined : failures.splice(index, 1)[0]!.failure;
  };

  async function answer(incoming: http.IncomingMessage) {
    const { method = 'GET', url = '/', headers } = incoming;
    const clientCertificate = (incoming.socket as TLSSocket)
      .getPeerX509Certificate?.()
      ?.raw.toString('base64');
    const body = await buffer(incoming);
    const request = { method, url: new URL(url, address), headers, body, clientCertificate };
    requests.push(request);
    const failure = nextFailure(request);
    const response: StandInResponse =
      failure === 'refuse' ? { status: 503 } : ((await handler(request)) ?? { status: 404 });
    return { isCut: failure === 'cut' || response.cut, isStalled: failure === 'stall', response };
  }
  async function serve(incoming: http.IncomingMessage, outgoing: http.ServerResponse): Promise<void> {
    const { isCut, isStalled, response } = await answer(incoming);
    if (isCut) outgoing.destroy();
    else if (!isStalled) outgoing.writeHead(response.status ?? 200, response.headers).end(response.body);
  }
  const listener: http.RequestListener = (incoming, outgoing) =>
    serve(incoming, outgoing).catch((error) => outgoing.writeHead(500).end(String(error)));

  const server = tls ? https.createServer(tls, listener) : http.createServer(listener);
  // A busy machine may take longer between two requests than the usual five seconds.
  server.keepAliveTimeout = 60_000;
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', async (incoming, stream, head) => {
    stream.on('error', () => {});
    const { isCut, isStalled, response } = await answer(incoming);
    if (isCut) stream.destroy();
    else if (response.accept && !isStalled) sockets.handleUpgrade(incoming, stream, head, response.accept);
    else if (!isStalled) stream.end(refusedUpgrade(response));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `${tls ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    address,
    requests,
    next: (failure, route = '') => void failures.push({ failure, route }),
    async close() {
      if (!server.listening) return;
      server.close();
      server.closeAllConnections();
      for (const socket of sockets.clients) socket.terminate();
      await once(server, 'close');
    },
  };
}

const refusedUpgrade = ({ status = 404, headers = {} }: StandInResponse): string =>
  [
    `HTTP/1.1 ${status} ${http.STATUS_CODES[status]}`,
    'connection: close',
    ...Object.entries(headers).map(([name, value]) => `${name}: ${value}`),
    '\r\n',
  ].join('\r\n');

export const json = (value: unknown): StandInResponse => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
});
