import { randomUUID } from 'node:crypto';
import { closeSync, openSync, readFileSync, readSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ListOrigin, ListPerson } from '#shared/imports/lists/person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { refuse } from '../../core/refusal.ts';
import type { ListResult } from './write-list.ts';

/** The list that is being reviewed for a doctor. It names patients, so it goes with the next start at the latest. */
export interface StagedList {
  id: string;
  kind: ListOrigin;
  /** Entries that are no persons to import, by reason. */
  leftOut: Record<string, number>;
  strayQuotes?: readonly number[];
  persons: ListPerson[];
}
interface Head extends Pick<StagedList, 'id' | 'kind'> {
  /** Behind the first line stands what the import has done, no longer the persons. */
  isImported?: true;
}

export const listsFolder = () => userDataFile('imports-lists');
export const stagedListFile = (doctor: DoctorCode) => join(listsFolder(), `${doctor}.json`);

/** The parts of a list that is still being sent. */
export const partsFile = (doctor: DoctorCode) => join(listsFolder(), `${doctor}.parts.json`);

/** The file's first line names the list, so that nobody waits for the persons behind it. */
export const stagedText = ({ id, kind, ...list }: StagedList): string =>
  `${JSON.stringify({ id, kind })}\n${JSON.stringify(list)}`;

/** Takes the list's place, so that nobody misses what became of it if the answer gets lost. */
export const importedText = ({ id, kind }: Head, result: ListResult): string =>
  `${JSON.stringify({ id, kind, isImported: true } satisfies Head)}\n${JSON.stringify(result)}`;

/** What the import of the list has done; null if it isn't imported yet. */
export const readListResult = (doctor: DoctorCode): ListResult | null =>
  readStagedHead(doctor)?.isImported
    ? JSON.parse(readFileSync(stagedListFile(doctor), 'utf8').split('\n')[1]!)
    : null;

export function readStagedList(file: string): StagedList {
  const [head, list] = readFileSync(file, 'utf8').split('\n') as [string, string];
  return { ...JSON.parse(head), ...JSON.parse(list) };
}

export const readStagedHead = (doctor: DoctorCode): Head | null => readHead(stagedListFile(doctor));

export function readHead(path: string): Head | null {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch {
    return null;
  }
  try {
    const bytes = Buffer.alloc(1000);
    const text = bytes.toString('utf8', 0, readSync(file, bytes));
    return JSON.parse(text.slice(0, text.indexOf('\n')));
  } finally {
    closeSync(file);
  }
}

/** Somebody may have made many choices in a list under review: only who names it in `replaces` may load another one. */
export function requireReplaceable(doctor: DoctorCode, replaces: string | undefined): void {
  const list = readStagedHead(doctor);
  if (list && !list.isImported && list.id !== replaces) refuse('import_list_reviewed', { id: list.id });
}

/** Opens the list that `read` writes into a file for the review. */
export async function stageList<Found>(
  doctor: DoctorCode,
  replaces: string | undefined,
  read: (file: string) => Promise<Found>,
): Promise<Found> {
  requireReplaceable(doctor, replaces);
  const file = join(listsFolder(), `${randomUUID()}.json`);
  try {
    const found = await read(file);
    // A colleague may have been faster.
    requireReplaceable(doctor, replaces);
    renameSync(file, stagedListFile(doctor));
    return found;
  } finally {
    rmSync(file, { force: true });
  }
}

export const discardStagedLists = () => rmSync(listsFolder(), { recursive: true, force: true });
