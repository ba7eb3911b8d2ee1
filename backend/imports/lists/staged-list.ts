import { closeSync, openSync, readFileSync, readSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ListOrigin, ListPerson } from '#shared/imports/lists/person.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { userDataFile } from '../../core/installation.ts';

/** The list that is being reviewed for a doctor. It names patients, so it goes with the next start at the latest. */
export interface StagedList {
  id: string;
  kind: ListOrigin;
  /** Entries that are no persons to import, by reason. */
  leftOut: Record<string, number>;
  persons: ListPerson[];
}
type Head = Pick<StagedList, 'id' | 'kind'>;

export const listsFolder = () => userDataFile('imports-lists');
export const stagedListFile = (doctor: DoctorCode) => join(listsFolder(), `${doctor}.json`);

/** The file's first line names the list, so that nobody waits for the persons behind it. */
export const stagedText = ({ id, kind, ...list }: StagedList): string =>
  `${JSON.stringify({ id, kind })}\n${JSON.stringify(list)}`;

export function readStagedList(file: string): StagedList {
  const [head, list] = readFileSync(file, 'utf8').split('\n') as [string, string];
  return { ...JSON.parse(head), ...JSON.parse(list) };
}

export function readStagedHead(doctor: DoctorCode): Head | null {
  let file: number;
  try {
    file = openSync(stagedListFile(doctor), 'r');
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

export const discardStagedLists = () => rmSync(listsFolder(), { recursive: true, force: true });
