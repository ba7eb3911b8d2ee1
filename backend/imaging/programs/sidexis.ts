/*
 * Hands a patient to Sidexis by appending a search record to its mailbox file and then starting
 * the program. Probing comes first: it settles the executable, derives sifiledb.ini from the
 * folder beside it and, unless a mailbox is configured, reads the mailbox path from that file.
 * Opening turns each missing piece into its own error code, writes the record, marks the office
 * connection in sifiledb.ini and starts the executable last.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { printedDay } from '#shared/dates.ts';
import type { ImagingLinkResult } from '#shared/imaging/programs.ts';
import { iniValue, setIniValue } from '#shared/ini.ts';
import { isThere } from '../../core/files/disk-answers.ts';
import { getImagingLinkConfig } from './config.ts';
import { encodeCodePage850 } from './encodings.ts';
import { readIniFile, writeIniFile } from './ini-file.ts';
import type { ImagingPatient } from './patient.ts';
import { failed } from './vdds.ts';

const standardPrograms = [
  'C:\\Program Files\\Sirona\\SIDEXIS4\\Sidexis4.exe',
  'C:\\Program Files (x86)\\Sirona\\SIDEXIS4\\Sidexis4.exe',
  'C:\\Program Files (x86)\\Sirona\\SIDEXIS\\sidexis.exe',
  'C:\\SIDEXIS\\sidexis.exe',
];
const APPEND_MS = 5000;

/** Finds the program and the mailbox through which it takes requests. */
export async function probeSidexis(given: { exePath: string; mailboxPath: string }) {
  // A configured path wins even if nothing is there. Otherwise the first standard path that exists
  // is taken, or '' if there is none.
  const exePath = given.exePath.trim() || (await firstThere(standardPrograms)) || '';
  const sifiledbPath = exePath && join(dirname(exePath), 'sifiledb.ini');
  // Together, so that a drive that hangs is waited for once.
  const asked = [sifiledbPath, exePath, given.mailboxPath.trim()].map((path) => isThere(path));
  // The answer for the mailbox is not taken here, since its path may still come from sifiledb.ini
  // below.
  const [sifiledbExists, exeExists] = await Promise.all(asked);
  let [mailboxPath, mailboxSource] = [given.mailboxPath.trim(), 'config' as 'config' | 'sifiledb' | 'none'];
  if (!mailboxPath) {
    const named = sifiledbExists && readMailbox(sifiledbPath);
    [mailboxPath, mailboxSource] = named ? [named, 'sifiledb'] : ['', 'none'];
  }
  return {
    ...{ exePath, sifiledbPath, mailboxPath, mailboxSource },
    ...{ sifiledbExists, exeExists },
    mailboxExists: await isThere(mailboxPath),
  };
}

async function firstThere(paths: readonly string[]): Promise<string | undefined> {
  // Asked one after another, so the order of the list is the order of preference.
  for (const path of paths) if (await isThere(path)) return path;
  return undefined;
}

function readMailbox(sifiledbPath: string): string | undefined {
  try {
    // An unreadable file gives undefined, the same as a missing entry, and the source then becomes
    // 'none'.
    return iniValue(readIniFile(sifiledbPath).ini, 'FromStation0', 'File');
  } catch {
    return undefined;
  }
}

/** Asks Sidexis to search a patient, and starts it. It opens him if it finds him, and creates nothing. */
export async function openInSidexis(patient: ImagingPatient): Promise<ImagingLinkResult> {
  const found = await probeSidexis(getImagingLinkConfig().programs.sidexis);
  const { exePath, mailboxPath, sifiledbPath } = found;
  if (!exePath && !mailboxPath) return failed('not-configured');
  if (!mailboxPath) return failed('sifiledb-not-found', sifiledbPath || exePath);
  if (!found.mailboxExists) return failed('mailbox-not-found', mailboxPath);
  // The record carries the birth date as a search field, so without one nothing is written.
  if (!patient.birthDate) return failed('no-birthdate');
  try {
    // A mailbox on a server that is away would hang the click.
    const late = wait(APPEND_MS, null, { ref: false }).then(() => Promise.reject(new Error('timeout')));
    // If the append wins, the timer still rejects later, but the race has already taken charge of
    // that rejection. With ref: false the timer does not keep the process alive.
    await Promise.race([appendFile(mailboxPath, searchRequest(patient)), late]);
  } catch (error) {
    return failed('mailbox-write-failed', `${mailboxPath}: ${(error as Error).message}`);
  }
  if (found.sifiledbExists) listenToMailbox(sifiledbPath);
  // Without an executable the request in the mailbox is all that can be done, and that counts as
  // success.
  if (!found.exeExists) return { ok: true };
  try {
    const started = spawn(exePath, { cwd: dirname(exePath), detached: true, stdio: 'ignore' });
    // A start that fails emits 'error', which makes once() reject and leads to the catch below.
    await once(started, 'spawn');
    started.unref();
    return { ok: true };
  } catch (error) {
    return failed('sidexis-start-failed', (error as Error).message);
  }
}

/** A record of the mailbox: its length, then fields that each end with a zero byte. */
export function searchRequest({ surname, name, birthDate }: ImagingPatient, now = new Date()): Buffer {
  const day = printedDay(birthDate).replaceAll('/', '.');
  const [today, time] = [
    now.toLocaleDateString('de-DE', dayForm),
    now.toTimeString().slice(0, 8).replaceAll(':', '.'),
  ];
  // The fields are told apart by position alone, so the empty one after the birth date has to
  // stay.
  const fields = ['A', surname, name, day, '', hostname(), today, time, 'Vendaliss', 'Sidexis', '0'];
  // A zero byte inside a name would end its field early and shift the rest, so zero bytes and line
  // breaks are removed first.
  const body = encodeCodePage850(
    `${fields.map((field) => `${field.replace(/[\0\r\n]/g, '')}\0`).join('')}\r\n`,
  );
  const length = Buffer.alloc(2);
  // The length includes itself: a body of 100 bytes is written as 102. A sum above 65,535 throws,
  // which openInSidexis reports as a failed write.
  length.writeUInt16LE(body.length + length.length);
  return Buffer.concat([length, body]);
}
const dayForm = { day: '2-digit', month: '2-digit', year: 'numeric' } as const;

function listenToMailbox(sifiledbPath: string): void {
  try {
    const { text } = readIniFile(sifiledbPath);
    const changed = setIniValue(text, 'OfficeManagement', 'OffManConnected', '1');
    if (changed !== text) writeIniFile(sifiledbPath, changed);
  } catch (error) {
    console.warn('[imaging-link] sifiledb.ini was not changed:', (error as Error).message);
  }
}
