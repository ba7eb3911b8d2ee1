import { isObject, parseJson } from '#shared/json.ts';
import { companion } from '../processes/companion.ts';

/** The drive letters that exist only for the signed-in person, and where each leads. */
export type LogonDriveMap = Record<string, string>;

export interface PathTranslator {
  /** Returns the path as the service can reach it. */
  through(path: string): string;
}

const TIMEOUT_MS = 20_000;

/** Returns null if the letters can't be read. */
export async function readLogonDrives(): Promise<LogonDriveMap | null> {
  const ended = await companion(['session-drives'], null, TIMEOUT_MS);
  if (!ended) return null;
  const answer = parseJson(ended.output.toString().trim());
  const drives = isObject(answer) ? answer.drives : null;
  if (!isObject(drives)) {
    console.error('[vuzo] the drive letters of this logon were not read', ended.errors.trim() || 'no answer');
    return null;
  }
  const isDrive = ([letter, target]: [string, unknown]) => /^[A-Z]$/.test(letter) && target;
  return Object.fromEntries(Object.entries(drives).filter(isDrive)) as LogonDriveMap;
}

/** Returns null if the drive letters can't be read, although one of the paths has a letter. */
export async function pathTranslatorFor(paths: readonly string[]): Promise<PathTranslator | null> {
  if (!paths.some(hasDriveLetter)) return { through: (path) => path };
  const drives = await readLogonDrives();
  return drives && { through: (path) => translate(path, drives) };
}

export const hasDriveLetter = (path: string): boolean => /^[A-Za-z]:/.test(path);

function translate(path: string, drives: LogonDriveMap): string {
  const target = hasDriveLetter(path) && drives[path[0]!.toUpperCase()];
  if (!target) return path;
  const rest = path.slice(2);
  return rest ? `${target.replace(/\\$/, '')}${rest}` : target;
}
