/*
 * Registers this application in the INI file through which the practice program finds its
 * partners, takes it out again, and reports the present state. Both changes go through
 * changeRegistry, which reads the file, applies a function from text to text, and writes only if
 * the text differs. What the file gets to know is a small launcher script, which passes the
 * handed-over file on to this server.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { iniValue, parseIni, setIniValue } from '#shared/ini.ts';
import { isThere } from '../../core/files/disk-answers.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { serverFolder } from '../../core/processes/service-mode.ts';
import { getImagingLinkConfig } from './config.ts';
import { readIniFile, writeIniFile } from './ini-file.ts';
import { lastTransferFile } from './patient-request.ts';
import { addToVddsList, standardVddsIni } from './vdds-registry.ts';

const SECTION = 'VENDALISS_BVS';
const iniPath = () => getImagingLinkConfig().vddsIniPath || standardVddsIni();
const launcher = () => join(serverFolder(), 'imaging-link', 'Vendaliss.cmd');

export type ButtonResult =
  | { ok: true; backupPath?: string }
  | {
      ok: false;
      errorCode:
        | 'unsupported-platform'
        | 'vdds-ini-not-found'
        | 'vdds-ini-unreadable'
        | 'vdds-ini-write-failed';
      detail?: string;
    };

/** Whether DS-Win can show a button that opens its patient here. */
export async function readButtonStatus() {
  const path = iniPath();
  // The time of the last request is the modification time of the copy that it left; without a copy
  // there was none to report.
  const copy = statSync(lastTransferFile(), { throwIfNoEntry: false });
  const status = {
    available: process.platform === 'win32',
    iniPath: path,
    iniExists: await isThere(path),
    moduleExe: launcher(),
    lastRequest: copy ? { receivedAt: copy.mtime.toISOString(), copyPath: lastTransferFile() } : null,
    registeredExe: null as string | null,
    error: null as string | null,
  };
  if (!status.iniExists) return status;
  try {
    return { ...status, registeredExe: iniValue(readIniFile(path).ini, SECTION, 'PATDATIMPORT') ?? null };
  } catch (error) {
    return { ...status, error: (error as Error).message };
  }
}

export function registerButton(): Promise<ButtonResult> {
  return changeRegistry((text) => {
    // Written first, so that the INI file doesn't name a launcher that isn't there yet.
    writeLauncher();
    return register(text, launcher());
  });
}

export const removeButton = (): Promise<ButtonResult> => changeRegistry(unregister);

async function changeRegistry(change: (text: string) => string): Promise<ButtonResult> {
  if (process.platform !== 'win32') return { ok: false, errorCode: 'unsupported-platform' };
  const path = iniPath();
  if (!(await isThere(path))) return { ok: false, errorCode: 'vdds-ini-not-found', detail: path };
  let text: string;
  try {
    text = readIniFile(path).text;
  } catch (error) {
    return { ok: false, errorCode: 'vdds-ini-unreadable', detail: (error as Error).message };
  }
  try {
    // The change runs inside this try because registering also writes the launcher; a failure
    // there is answered with the same code as one of the INI file.
    const changed = change(text);
    return changed === text ? { ok: true } : { ok: true, backupPath: writeIniFile(path, changed) };
  } catch (error) {
    console.error('[dswin-button] could not write VDDS_MMI.INI:', error);
    return { ok: false, errorCode: 'vdds-ini-write-failed', detail: (error as Error).message };
  }
}

/**
 * Works on text alone. A new section goes to the end after one blank line, whatever number of line
 * breaks the text ended with.
 */
export function register(text: string, module: string): string {
  const values = {
    NAME: 'Vendaliss',
    VERSION: '1.4',
    STAGES: '1',
    PATDATIMPORT: module,
    PATDATIMPORT_OS: '1',
  };
  const listed = addToVddsList(text, 'BVS', SECTION);
  const own = parseIni(listed);
  if (!own.has(SECTION.toLowerCase())) {
    const lines = Object.entries(values).map(([name, value]) => `${name}=${value}`);
    return `${listed.replace(/(\r?\n)*$/, '')}\r\n\r\n${[`[${SECTION}]`, ...lines, ''].join('\r\n')}`;
  }
  // Sets only the values that differ. If all are right and the list has its entry, the text stays
  // equal, and no backup or write follows.
  return Object.entries(values)
    .filter(([name, value]) => iniValue(own, SECTION, name) !== value)
    .reduce((changed, [name, value]) => setIniValue(changed, SECTION, name, value), listed);
}

/** Takes out the section and its entry in the list, and nothing else. */
export function unregister(text: string): string {
  // Reaches from the header to the line break before the next header, or to the end of the text.
  // Without the m flag, $ means only that end; the pattern for the entry has the flag, so there it
  // ends a line.
  const section = new RegExp(`(^|\\n)\\s*\\[${SECTION}\\][^\\[]*?(?=\\r?\\n\\s*\\[|$)`, 'gi');
  const entry = new RegExp(`^name\\d+\\s*=\\s*${SECTION}\\s*(\\r?\\n|$)`, 'gim');
  return text.replace(section, '').replace(entry, '');
}

/** DS-Win names one program and adds the file, but Node.js would run that file as a script. */
function writeLauncher(): void {
  // In a batch file a single percent sign would start a variable, so a folder "a%b" is written as
  // "a%%b".
  const quoted = (text: string) => `"${text.replaceAll('%', '%%')}"`;
  const call = [process.execPath, process.argv[1]!, '--data', serverFolder()].map(quoted).join(' ');
  // The switch to UTF-8 comes before the call, whose paths may hold letters beyond ASCII. %~1
  // drops the quotes around the argument, so that the new ones don't double them.
  const lines = ['@echo off', 'chcp 65001 >nul', `${call} --patient "%~1"`, 'exit /b %errorlevel%', ''];
  writeFileAtomic(launcher(), lines.join('\r\n'));
}
