import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { speechAddresses } from '#shared/ai/dictation.ts';
import { trainingVideo } from './training-video.ts';

/** Serves the built screens from their folder. */
export async function serveScreens(
  folder: string,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  // A path without an extension is a page, which the router in index.html resolves.
  const file = join(folder, extname(path) ? decodeURIComponent(path) : 'index.html');
  const found = file.startsWith(join(folder, sep)) ? await stat(file).catch(() => null) : null;
  if (!found?.isFile()) {
    response.writeHead(404).end();
    return;
  }
  response.writeHead(200, {
    'Content-Type': contentTypes[extname(file)] ?? 'application/octet-stream',
    'Content-Length': found.size,
    // The build writes a hash of the content into the name of every asset.
    'Cache-Control': path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
    'Content-Security-Policy':
      path === '/service-page.html' ? servicePagePolicy() : policy(request.headers.host ?? ''),
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
    'Cross-Origin-Resource-Policy': 'same-origin',
  });
  if (request.method === 'HEAD') response.end();
  else await pipeline(createReadStream(file), response);
}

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
    `frame-src 'self' data: blob: ${trainingVideo()?.origin ?? ''}`.trim(),
    `connect-src 'self' ws://${host} data: blob: ${speechOrigins().join(' ')}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ');

/**
 * For pages that the medicines service sends: they load and run whatever they bring, but as nobody's page, which reaches
 * neither the application nor its storage. No other path may have this policy.
 */
const servicePagePolicy = (): string => {
  const addresses = [process.env.VUZO_VIDAL, process.env.VUZO_VIDAL_MONOGRAPHS];
  const origins = addresses.flatMap((address) => (address ? new URL(address).origin : []));
  return [
    ['default-src', 'https:', 'data:', 'blob:', "'unsafe-inline'", ...origins].join(' '),
    "object-src 'none'",
    "frame-ancestors 'self'",
    'sandbox allow-scripts allow-popups',
  ].join('; ');
};

/** Where a dictation sends its sound: the only outside services to which the screens connect by themselves. */
const speechOrigins = (): string[] =>
  (process.env.VUZO_SPEECH ? [process.env.VUZO_SPEECH] : speechAddresses).map((each) => new URL(each).origin);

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
