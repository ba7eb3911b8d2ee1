import { once } from 'node:events';
import http, { type IncomingHttpHeaders } from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { TLSSocket } from 'node:tls';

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
  /** Makes the next request fail. Several calls queue up. */
  next(failure: Failure): void;
  close(): Promise<void>;
}

/** Serves a stand-in on a free loopback port, over HTTPS if `tls` is given. */
export async function startStandIn(handler: Handler, tls?: https.ServerOptions): Promise<StandIn> {
  const requests: StandInRequest[] = [];
  const failures: Failure[] = [];

  async function serve(incoming: http.IncomingMessage, outgoing: http.ServerResponse): Promise<void> {
    const { method = 'GET', url = '/', headers } = incoming;
    const clientCertificate = (incoming.socket as TLSSocket)
      .getPeerX509Certificate?.()
      ?.raw.toString('base64');
    const body = await buffer(incoming);
    const request = { method, url: new URL(url, address), headers, body, clientCertificate };
    requests.push(request);
    const failure = failures.shift();
    const response: StandInResponse =
      failure === 'refuse' ? { status: 503 } : ((await handler(request)) ?? { status: 404 });
    if (failure === 'cut' || response.cut) outgoing.destroy();
    else if (failure !== 'stall')
      outgoing.writeHead(response.status ?? 200, response.headers).end(response.body);
  }
  const listener: http.RequestListener = (incoming, outgoing) =>
    serve(incoming, outgoing).catch((error) => outgoing.writeHead(500).end(String(error)));

  const server = tls ? https.createServer(tls, listener) : http.createServer(listener);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `${tls ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    address,
    requests,
    next: (failure) => void failures.push(failure),
    async close() {
      if (!server.listening) return;
      server.close();
      server.closeAllConnections();
      await once(server, 'close');
    },
  };
}

export const json = (value: unknown): StandInResponse => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
});
