import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Readable } from 'node:stream';
import { Refusal } from '../core/refusal.ts';
import { type ServiceName, serviceAddress } from './services.ts';

interface StreamRequest {
  path: string;
  method?: string;
  headers?: Record<string, string>;
  body?: Readable;
  /** How long the line may stay silent, before or during the answer. */
  idleMs: number;
  signal?: AbortSignal;
}

/**
 * Like `callService`, for bodies of any size and for requests that are safe to repeat. It resolves once the answer
 * begins; read or destroy it.
 */
export function streamService(
  service: ServiceName,
  { path, method = 'GET', headers, body, idleMs, signal }: StreamRequest,
): Promise<IncomingMessage> {
  const url = new URL(path, serviceAddress(service));
  return new Promise((resolve, reject) => {
    const request = (url.protocol === 'https:' ? https : http).request(
      url,
      { method, headers, signal, timeout: idleMs },
      resolve,
    );
    request.on('timeout', () => request.destroy(new Error('timeout')));
    request.on('error', ({ message: reason }) => {
      body?.destroy();
      reject(new Refusal('service_not_sent', { service, reason }));
    });
    if (!body) return void request.end();
    body.pipe(request);
    body.on('error', (error) => {
      reject(error);
      request.destroy();
    });
  });
}
