import { createHash, X509Certificate } from 'node:crypto';
import type { Browser, CDPSession, Protocol } from 'puppeteer-core';
import { findBrowser } from './browser.ts';
import { launchBrowser } from './shared-browser.ts';

export interface DownloadRequest {
  url: string;
  maxBytes: number;
  timeoutMs: number;
  /** A server certificate to trust beside the system's, as PEM. */
  trusted?: string;
  /** Called for each response, redirects included. */
  onHop(host: string, status: number): void;
}

export interface Download {
  status: number;
  /** By lower-case name. */
  headers: Record<string, string>;
  /** Empty unless the status is 200. */
  body: Buffer;
}

/** Its message never holds the address, which may be a secret. */
export class DownloadError extends Error {
  constructor(
    readonly code: 'no-browser' | 'browser-failed' | 'unreachable',
    message: string,
  ) {
    super(message);
  }
}

/**
 * Downloads an HTTPS address with a browser in a fresh profile, for sites that only answer browsers. The response
 * is taken before the browser sees it, so nothing is rendered, run or saved.
 */
export async function downloadWithBrowser(request: DownloadRequest): Promise<Download> {
  const browser = await startBrowser(request.trusted);
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('timed out')), request.timeoutMs);
  });
  try {
    return await Promise.race([timeout, load(browser, request)]);
  } catch (error) {
    throw new DownloadError('unreachable', (error as Error).message.replace(/\w+:\/\/\S+/g, '[address]'));
  } finally {
    clearTimeout(timer);
    await browser.close();
  }
}

async function startBrowser(trusted: string | undefined): Promise<Browser> {
  try {
    findBrowser();
  } catch (error) {
    throw new DownloadError('no-browser', (error as Error).message);
  }
  const args = trusted ? [`--ignore-certificate-errors-spki-list=${keyHashOf(trusted)}`] : [];
  return launchBrowser({ args })
    .catch(() => launchBrowser({ args }))
    .catch((error) => {
      throw new DownloadError('browser-failed', `The browser did not start: ${error.message}`);
    });
}

const keyHashOf = (certificate: string): string =>
  createHash('sha256')
    .update(new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' }))
    .digest('base64');

async function load(browser: Browser, { url, maxBytes, onHop }: DownloadRequest): Promise<Download> {
  const session = await (await browser.newPage()).createCDPSession();
  const userAgent = (await browser.userAgent()).replaceAll('HeadlessChrome/', 'Chrome/');
  await session.send('Emulation.setUserAgentOverride', { userAgent });
  await session.send('Fetch.enable', {
    patterns: [
      { resourceType: 'Document', requestStage: 'Request' },
      { resourceType: 'Document', requestStage: 'Response' },
    ],
  });

  /** Returns the final response, and lets the steps before it go on. */
  async function follow(paused: Protocol.Fetch.RequestPausedEvent): Promise<Download | null> {
    const { requestId, responseStatusCode: status, responseHeaders = [], responseErrorReason } = paused;
    const { protocol, host } = new URL(paused.request.url);
    if (protocol !== 'https:') throw new Error('redirected to an address without HTTPS');
    if (responseErrorReason) throw new Error(responseErrorReason);
    const headers = Object.fromEntries(responseHeaders.map(({ name, value }) => [name.toLowerCase(), value]));
    if (status) onHop(host, status);
    if (!status || (status >= 300 && status < 400 && headers.location)) {
      await session.send('Fetch.continueRequest', { requestId });
      return null;
    }
    const body = status === 200 ? await readBody(session, requestId, maxBytes) : Buffer.alloc(0);
    return { status, headers, body };
  }

  return new Promise((resolve, reject) => {
    session.on('Fetch.requestPaused', (paused) =>
      follow(paused).then((download) => download && resolve(download), reject),
    );
    session.send('Page.navigate', { url }).then(({ errorText }) => reject(new Error(errorText)), reject);
  });
}

async function readBody(session: CDPSession, requestId: string, maxBytes: number): Promise<Buffer> {
  const { stream: handle } = await session.send('Fetch.takeResponseBodyAsStream', { requestId });
  const chunks: Buffer[] = [];
  for (let size = 0; ; ) {
    const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: 1 << 20 });
    const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
    size += chunk.length;
    if (size > maxBytes) throw new Error(`larger than ${maxBytes} bytes`);
    chunks.push(chunk);
    if (eof) return Buffer.concat(chunks);
  }
}
