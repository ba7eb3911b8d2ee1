/*
 * Downloads the national directory of doctors, keeps a copy on disk and in memory, and searches it
 * by the beginnings of words. A sync replaces both copies; readers take the one in memory and load
 * the file only when there is none. A failed refresh is logged and leaves the earlier copy in use.
 */
import { z } from 'zod';
import { fold } from '#shared/text.ts';
import { getIsClient, userDataFile } from '../core/data/installation.ts';
import { readJsonIfWhole, writeJson } from '../core/files/files.ts';
import { callService, isServiceSetUp, textOf } from '../network/services.ts';

/** An entry of the national directory of doctors. */
const entry = z.object({
  id: z.number(),
  t: z.string().catch(''),
  n: z.string().catch(''),
  s: z.string(),
  sp: z.array(z.string()).catch([]),
  h_num: z.string().catch(''),
  st: z.string().catch(''),
  p: z.string().catch(''),
  c: z.string().catch(''),
  sex: z.number().nullable().catch(null),
});
export type DoctorDirectoryEntry = z.output<typeof entry>;

/** Malformed entries are skipped. */
const entries = z.array(entry.nullable().catch(null)).transform((all) => all.filter((each) => each !== null));

const copy = () => userDataFile('doctorDirectory.json');
/**
 * Undefined until the first read or sync. An empty list counts as loaded, so the file isn't read
 * again before the next sync.
 */
let held: DoctorDirectoryEntry[] | undefined;

export async function refreshDoctorDirectory(): Promise<void> {
  if (!isServiceSetUp('fileHost') || getIsClient()) return;
  await syncDoctorDirectory().catch((error: Error) =>
    console.warn('[directory] sync failed:', error.message),
  );
}

export async function syncDoctorDirectory(): Promise<void> {
  const response = await callService('fileHost', { path: '/doctors.json' });
  const published = entries.parse(JSON.parse(textOf(response)));
  // Thrown before anything is written, so an empty publication can't replace a good copy.
  if (!published.length) throw new Error('the published directory is empty');
  writeJson(copy(), published);
  held = published;
}

/** Returns the last downloaded copy, or an empty list. */
export function getDoctorDirectory(): readonly DoctorDirectoryEntry[] {
  // A copy may be left over from the demo's stand-in.
  if (!isServiceSetUp('fileHost')) return [];
  // Content that isn't a list gives an empty directory instead of an error.
  held ??= entries.catch([]).parse(readJsonIfWhole(copy()));
  return held;
}

/** Each typed word must begin a name or a speciality. Surname matches come first. */
export function searchDoctorDirectory(typed: string, most = 10): DoctorDirectoryEntry[] {
  const words = wordsOf(typed);
  if (typed.trim().length < 2) return [];
  const found = getDoctorDirectory().filter(({ t, s, n, sp }) => {
    const known = wordsOf([s, n, t, ...sp].join(' '));
    return words.every((word) => known.some((each) => each.startsWith(word)));
  });
  // Only the first typed word decides the rank: "weber pedia" puts surnames beginning with "weber"
  // first.
  const isSurname = ({ s }: DoctorDirectoryEntry) => wordsOf(s).some((word) => word.startsWith(words[0]!));
  return found
    .sort(
      (one, other) =>
        Number(isSurname(other)) - Number(isSurname(one)) ||
        `${one.s} ${one.n}`.localeCompare(`${other.s} ${other.n}`),
    )
    .slice(0, most);
}

/**
 * Splits at hyphens and other signs too, so "Weber-Roth" is found by "roth".
 */
const wordsOf = (text: string) => fold(text).match(/[a-z\d]+/g) ?? [];
