import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { SerialQueue } from '../../core/processes/queue.ts';

/** Exchanges name patients and their acts, so the log lies in the user's own folder and is kept for a month. */
const logFolder = () => userDataFile('zuv-logs');
const KEEP_MS = 30 * 24 * 3600_000;
const writes = new SerialQueue();

/** Writes one file of the exchange log, without its tokens. It doesn't wait, and a failure is ignored. */
export function writeExchangeLog(tag: string, text: string): void {
  const name = `${tag.replace(/[^\w-]/g, '')}-${new Date().toISOString().replace(/[:.]/g, '_')}.xml`;
  const folder = logFolder();
  writes
    .run('log', async () => {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await writeFile(join(folder, name), withoutTokens(text), { mode: 0o600 });
    })
    .catch(() => {});
}

/** The folder exists from now on, so that it can be opened. */
export async function exchangeLogFolder(): Promise<string> {
  await mkdir(logFolder(), { recursive: true, mode: 0o700 });
  return logFolder();
}

export const flushExchangeLog = (): Promise<void> => writes.settled();

/** The doctor's newest log of a whole SOAP exchange, or null. */
export async function readLastSoapLog(doctor: DoctorCode): Promise<string | null> {
  await flushExchangeLog();
  const timeOf = (name: string) => name.slice(-'0000-00-00T00_00_00_000Z.xml'.length);
  const [newest] = (await logNames())
    .filter((name) => name.startsWith(`soap-zuv-${doctor}-http`))
    .sort((a, b) => timeOf(b).localeCompare(timeOf(a)));
  return newest ? readFile(join(logFolder(), newest), 'utf8') : null;
}

export async function pruneExchangeLog(): Promise<void> {
  for (const name of await logNames()) {
    const file = join(logFolder(), name);
    if ((await stat(file)).mtimeMs < Date.now() - KEEP_MS) await rm(file, { force: true });
  }
}

const logNames = () =>
  readdir(logFolder()).catch((error: NodeJS.ErrnoException): string[] => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });

/** The doctor's certificate is a security token too, but a public one. */
const withoutTokens = (text: string) =>
  text
    .replace(/(<((?:\w+:)?Assertion)\b[^>]*>).*?(<\/\2>)/gs, '$1***$3')
    .replace(/(<((?:\w+:)?BinarySecurityToken)\b(?![^>]*X509v3)[^>]*>).*?(<\/\2>)/gs, '$1***$3')
    .replace(/("(?:set-cookie|authorization)":\s*)(\[.*?\]|".*?")/gis, '$1"***"');
