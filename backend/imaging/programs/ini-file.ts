import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, win32 } from 'node:path';
import { type Ini, parseIni } from '#shared/ini.ts';
import { userDataFile } from '../../core/data/installation.ts';

/** Another program's file. One character stands for one byte, so that bytes of any encoding survive a change. */
export interface IniFile {
  text: string;
  ini: Ini;
}

export function readIniFile(path: string): IniFile {
  const text = readFileSync(path, 'latin1');
  return { text, ini: parseIni(text) };
}

/** Changes another program's file, after a copy of what it held. Returns the copy's path. */
export function writeIniFile(path: string, text: string): string {
  const backup = keepCopy(path);
  // In place: a new file would lose the rights that the other program's installation gave this one.
  writeFileSync(path, text, 'latin1');
  return backup;
}

const ENDING = '.vendaliss.bak';

function keepCopy(path: string): string {
  try {
    copyFileSync(path, path + ENDING);
    return path + ENDING;
  } catch {
    // Only an administrator may create files in the Windows folder.
    const backup = userDataFile('imaging-link-backups', ...partsOf(path));
    mkdirSync(dirname(backup), { recursive: true });
    copyFileSync(path, backup);
    return backup;
  }
}

/** "C:\Windows\a.ini" as folders below each other, and "\\server\share\a.ini" below "UNC". */
export function partsOf(path: string): string[] {
  const absolute = path.startsWith('/') ? path : win32.resolve(path);
  const plain = absolute.replace(/^\\\\/, 'UNC\\').replace(/^([a-z]):/i, '$1');
  const parts = plain.split(/[\\/]/).filter(Boolean);
  return `${join(...parts.map((part) => part.replace(/[<>:"|?*]/g, '_')))}${ENDING}`.split(/[\\/]/);
}
