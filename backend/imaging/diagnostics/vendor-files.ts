/*
 * Gathers what a diagnostics report says about vendor folders and INI files. Both probes work in
 * two steps: `run` looks at the disk and returns plain records, and `write` turns these into
 * indented lines. A path that is missing, or a config file that can't be read, still gives a
 * record, so the others are reported all the same. The records hold file texts as read; `write`
 * passes them through `maskSecrets`.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mark, type Probe } from './probe.ts';

export interface FoundPath {
  path: string;
  exists: boolean;
  isDir: boolean;
  note: string;
  entries?: string[];
}

export const paths: Probe<FoundPath[]> = {
  title: 'PATHS',
  run: async ({ lists }) =>
    lists.folders.map(({ path, note, listsNames }) => {
      const found = statSync(path, { throwIfNoEntry: false });
      const isDir = found?.isDirectory() ?? false;
      const entries = isDir && listsNames ? { entries: namesIn(path) } : {};
      return { path, exists: found !== undefined, isDir, note, ...entries };
    }),
  write: (all = []) =>
    all.flatMap(({ path, exists, note, entries }) => [
      `  ${mark(exists)} ${path}  — ${note}`,
      ...(entries?.length ? [`      ${entries.join(' | ')}`] : []),
    ]),
};

/** A folder that only administrators may read hides none of the others. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

export interface ConfigFile {
  path: string;
  exists: boolean;
  /**
   * Null if the file is absent or couldn't be read; `error` is set only in the second case.
   */
  content: string | null;
  error: string | null;
}

const MOST_CHARACTERS = 20_000;
/**
 * The word must stand in the file's own name, as no slash may follow it: `messages_de.ini`
 * matches, `lang\setup.ini` doesn't.
 */
const TEXT_TABLE = /(error|fehler|lang|language|locale|messages?|strings)[^\\/]*\.ini$/i;

export const configs: Probe<ConfigFile[]> = {
  title: 'VENDOR CONFIG FILES',
  async run({ isWindows, lists }) {
    if (!isWindows) return [];
    // Keyed by the lower-case path, as Windows ignores case: a listed file that its folder shows
    // in another spelling is read once, under the listed one.
    const files = new Map(lists.iniFiles.map((path) => [path.toLowerCase(), path]));
    const unreadable: ConfigFile[] = [];
    for (const folder of lists.iniFolders.filter((path) => existsSync(path))) {
      try {
        for (const name of (await readdir(folder)).filter((name) => /\.ini$/i.test(name))) {
          const path = join(folder, name);
          if (!files.has(path.toLowerCase())) files.set(path.toLowerCase(), path);
        }
      } catch (error) {
        unreadable.push({ path: folder, exists: true, content: null, error: (error as Error).message });
      }
    }
    return [...(await Promise.all([...files.values()].map(readConfig))), ...unreadable];
  },
  write: (all = []) =>
    all.flatMap(({ path, exists, content, error }) => [
      `  ${mark(exists)} ${path}`,
      ...(error === null ? [] : [`      ERROR: ${error}`]),
      ...(content === null ? [] : maskSecrets(content).split(/\r?\n/)).map((line) => `      | ${line}`),
    ]),
};

async function readConfig(path: string): Promise<ConfigFile> {
  const found = { path, exists: existsSync(path), content: null, error: null };
  if (!found.exists) return found;
  if (TEXT_TABLE.test(path)) return { ...found, content: '[skipped: vendor error/localisation table]' };
  try {
    const text = await readFile(path, 'latin1');
    if (text.length <= MOST_CHARACTERS) return { ...found, content: text };
    const note = `... [truncated, ${text.length} chars total]`;
    return { ...found, content: `${text.slice(0, MOST_CHARACTERS)}\n${note}` };
  } catch (error) {
    return { ...found, error: (error as Error).message };
  }
}

const SECRET = 'pass|pwd|kennwort|secret|geheim|token|credential|\\b(?:pw|psw|pin|mdp)\\b';
/**
 * Keeps the line up to the first `=` or `:` after the word: `DbPassword=a;b` becomes
 * `DbPassword=***`. Short words such as `pin` count only on their own, so `Mapping=1` stays.
 */
const secretValue = new RegExp(`((?:${SECRET})[^=:;]*[=:]).*`, 'i');
const secretSection = new RegExp(`^\\s*\\[.*(?:${SECRET}).*\\]`, 'i');

/**
 * Hides the passwords of an INI text, since the report leaves the practice. The rest of a line goes too: a password may
 * hold any sign.
 */
export function maskSecrets(text: string): string {
  // Holds from one section header to the next, so the lines must be taken in order: under
  // `[Passwords]`, `admin=x` becomes `admin=***`.
  let isSecret = false;
  return text
    .split('\n')
    .map((line) => {
      if (/^\s*\[/.test(line)) isSecret = secretSection.test(line);
      return line
        .replace(isSecret ? /(=).*/ : secretValue, '$1***')
        .replace(/(:\/\/[^\s/:@]*:)[^\s/]+@/g, '$1***@');
    })
    .join('\n');
}
