import type { IcsFeedError } from '#shared/agenda/ics-queue.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { DoctorData } from '../../core/database.ts';
import type { IcsEvent } from './events.ts';

/** The outcome of a feed's last download. A failure keeps what the last success brought. */
interface Feed {
  startedAt: number;
  content: FeedContent | null;
  error: IcsFeedError | null;
  retryAt: string | null;
}

export interface FeedContent {
  text: string;
  /** The periods whose events have been read from the text. */
  read: { first: string; last: string; events: Promise<IcsEvent[] | null> }[];
}

type Doctor = DoctorData['doctor'];

const feeds = new Map<string, Feed>();
const downloads = new Map<string, Promise<Feed>>();

/** Returns the feed from the cache, or downloads it if that is older than `maxAgeMs`. Callers share a running download. */
export async function readIcsFeed(url: string, maxAgeMs: number, doctor: Doctor): Promise<Feed> {
  const cached = feeds.get(url);
  const age = cached ? Date.now() - cached.startedAt : -1;
  if (cached && age >= 0 && age < maxAgeMs) return cached;
  if (!downloads.has(url)) {
    downloads.set(
      url,
      fetchIcsFeed(url, doctor).finally(() => downloads.delete(url)),
    );
  }
  return downloads.get(url)!;
}

/** Returns the HTTPS address of a feed, or null. "webcal" is HTTPS under another name. */
export function normaliseFeedUrl(typed: string): string | null {
  const address = typed.trim().replace(/^webcal:/i, 'https:');
  return /^https:/i.test(address) && URL.canParse(address) ? new URL(address).href : null;
}

async function fetchIcsFeed(url: string, doctor: Doctor): Promise<Feed> {
  const feed: Feed = {
    startedAt: Date.now(),
    content: feeds.get(url)?.content ?? null,
    error: null,
    retryAt: null,
  };
  const fail = (code: IcsFeedError, why: string) => {
    feed.error = code;
    // Whoever has the whole address can read the agenda, so only its host is logged.
    const message = `[icsQueue] download from ${new URL(url).host} failed (${code}): ${why}`;
    console.warn(message);
    reportError(new Error(message), 'ics-feed', doctor);
  };
  const { downloadWithBrowser, DownloadError } = await import('#desktop/download.ts');
  try {
    const { status, headers, body } = await downloadWithBrowser({
      url,
      maxBytes: 20 * 1024 * 1024,
      timeoutMs: 25_000,
      trusted: process.env.VUZO_ICS_CERTIFICATE,
      onHop: (host, status) =>
        console.log(`[icsQueue] GET ${host} → ${status} (${Date.now() - feed.startedAt} ms)`),
    });
    const text = decode(body);
    if (status === 429) feed.retryAt = retryTime(headers['retry-after']);
    if (status >= 300) fail(errorOfStatus[status] ?? 'unreachable', `status ${status}`);
    else if (!/BEGIN:VCALENDAR/i.test(text))
      fail('not-ics', `${headers['content-type']}, ${body.length} bytes`);
    else feed.content = { text, read: [] };
  } catch (error) {
    fail(error instanceof DownloadError ? error.code : 'unreachable', (error as Error).message);
  }
  feeds.set(url, feed);
  return feed;
}

const errorOfStatus: Record<number, IcsFeedError> = {
  401: 'rejected',
  403: 'rejected',
  404: 'rejected',
  410: 'rejected',
  429: 'rate-limited',
};

function decode(body: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(body);
  } catch {
    return body.toString('latin1');
  }
}

/** The header holds a number of seconds or a date. */
function retryTime(header = ''): string | null {
  const time = /^\d{1,9}$/.test(header) ? Date.now() + Number(header) * 1000 : Date.parse(header);
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
