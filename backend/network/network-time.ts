import { createSocket } from 'node:dgram';
import { setTimeout as wait } from 'node:timers/promises';
import { localDay } from '#shared/dates.ts';

export interface NetworkTime {
  currentTime: Date;
  /** ISO 8601, in UTC. */
  timestamp: string;
  currentDate: string;
}

const CACHE_MS = 3_600_000;
const QUERY_TIMEOUT_MS = 1_500;
/** From 1900, where NTP counts from, to 1970. */
const NTP_EPOCH_SECONDS = 2_208_988_800;

let cached: { offset: Promise<number>; since: number } | undefined;

/**
 * The time of the NTP servers in `VUZO_NTP_SERVERS`, because services refuse a signed request from a wrong clock. It
 * never fails: without an answer, the last known offset holds.
 */
export async function getNetworkTime(): Promise<NetworkTime> {
  if (!cached || Math.abs(Date.now() - cached.since) > CACHE_MS) {
    cached = { offset: measureOffset(cached?.offset ?? 0), since: Date.now() };
  }
  const currentTime = new Date((await cached.offset) + Date.now());
  return { currentTime, timestamp: currentTime.toISOString(), currentDate: localDay(currentTime) };
}

async function measureOffset(previous: number | Promise<number>): Promise<number> {
  const servers = process.env.VUZO_NTP_SERVERS?.match(/[^\s,]+/g) ?? [];
  const first = Math.floor(Math.random() * servers.length);
  for (const server of [...servers.slice(first), ...servers.slice(0, first)]) {
    try {
      return (await queryNtpTime(server, QUERY_TIMEOUT_MS)).getTime() - Date.now();
    } catch (error) {
      console.warn(`Failed to get time from ${server}: ${(error as Error).message}`);
      await wait(200);
    }
  }
  return previous;
}

/** One SNTP query to "host" or "host:port". */
export function queryNtpTime(server: string, timeoutMs: number): Promise<Date> {
  const [host, port = 123] = server.split(':');
  const socket = createSocket('udp4');
  let timer: NodeJS.Timeout;
  return new Promise<Date>((resolve, reject) => {
    timer = setTimeout(() => reject(new Error('Timeout')), timeoutMs);
    socket.on('error', reject).on('message', (answer) => {
      // A server that declines sends no time at all.
      if (answer.length < 48 || !answer.readUInt32BE(40)) return reject(new Error('Invalid NTP response'));
      // The 32 bits of seconds wrap in 2036.
      const seconds = (answer.readUInt32BE(40) - NTP_EPOCH_SECONDS) >>> 0;
      resolve(new Date((seconds + answer.readUInt32BE(44) / 2 ** 32) * 1000));
    });
    const request = Buffer.alloc(48);
    request[0] = 0x1b; // Version 3, as a client.
    socket.send(request, Number(port), host, (error) => error && reject(error));
  }).finally(() => {
    clearTimeout(timer);
    socket.close();
  });
}
