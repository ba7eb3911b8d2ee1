import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { flushFolder, foldersIn, readJson, writeJson } from '../../core/files/files.ts';
import { askProcess } from '../../core/processes/process.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { type GroupContent, type GroupProblem, type ImageSource, imageSources, PICTURES } from './arrival.ts';
import { fileGroup } from './file-group.ts';
import { listKnownKeys, rememberKeys } from './keys.ts';
import { logImaging } from './log.ts';
import { readManifest } from './manifest.ts';
import type { readerTasks } from './reader.child.ts';

/** A group of files from a device or its program, in a folder of its own until its documents are stored. */
export interface Group {
  source: ImageSource;
  /** The folder's name. */
  name: string;
}

/** A group that couldn't be filed, or not all of it. It waits until somebody has it tried again or deletes it. */
export interface FailedGroup extends Group {
  at: string;
  problems: GroupProblem[];
}

/** A long ultrasound loop has thousands of frames, but none of them takes this long. */
const SILENCE_MS = 60_000;
const TRIES = 3;
const PROBLEM_FILE = 'problem.json';

const queue = new SerialQueue<DoctorCode>();
let closed = new AbortController();

/** Takes over a complete group: its folder moves into the doctor's inbox, and its documents are stored soon after. */
export function takeGroup(doctor: DoctorCode, { source, name }: Group, folder: string): void {
  const target = folderOf(doctor, { source, name });
  mkdirSync(dirname(target), { recursive: true });
  renameSync(folder, target);
  flushFolder(dirname(target));
  void fileSoon(doctor, { source, name });
}

/** Files what waits, for example since a crash, or while a doctor's drive was away. */
export function fileWaitingGroups(): void {
  for (const doctor of heldDoctors())
    for (const group of listGroups(doctor)) if (!problemOf(doctor, group)) void fileSoon(doctor, group);
}

export function openInbox(): void {
  closed = new AbortController();
  fileWaitingGroups();
}

export async function closeInbox(): Promise<void> {
  closed.abort();
  await queue.settled();
}

export const listFailedGroups = (doctor: DoctorCode): FailedGroup[] =>
  listGroups(doctor).flatMap((group) => {
    const problem = problemOf(doctor, group);
    return problem ? { ...group, ...problem } : [];
  });

export function retryGroup(doctor: DoctorCode, group: Group): Promise<void> {
  rmSync(join(existingFolderOf(doctor, group), PROBLEM_FILE), { force: true });
  announce('imaging-inbox', doctor);
  return fileSoon(doctor, group);
}

export function deleteGroup(doctor: DoctorCode, group: Group): void {
  const folder = existingFolderOf(doctor, group);
  const { source } = group;
  // Its images still lie in the watched folder, from where they would come again.
  if (source !== 'dicom') rememberKeys(databaseOf(doctor), source, [readManifest(folder).groupKey], null);
  rmSync(folder, { recursive: true, force: true });
  logImaging(`${group.source} ${group.name}: deleted by a user`);
  announce('imaging-inbox', doctor);
}

/** The keys of the images that a folder watcher needn't send, because they are stored, refused or waiting. */
export function listKeysForWatcher(doctor: DoctorCode, source: ImageSource): string[] {
  const waiting = listGroups(doctor)
    .filter((group) => group.source === source)
    .map((group) => readManifest(folderOf(doctor, group)).groupKey);
  return [...listKnownKeys(databaseOf(doctor), source), ...waiting];
}

const folderOf = (doctor: DoctorCode, { source, name }: Group) =>
  userDataFile('imaging-inbox', doctor, source, name);

export const hasGroup = (doctor: DoctorCode, { source, name }: Group): boolean =>
  listGroups(doctor).some((group) => group.source === source && group.name === name);

/** The name comes from a window, so it must be one of the list. */
const existingFolderOf = (doctor: DoctorCode, group: Group) =>
  hasGroup(doctor, group) ? folderOf(doctor, group) : refuse('not_found');

const listGroups = (doctor: DoctorCode): Group[] =>
  imageSources.flatMap((source) =>
    foldersIn(userDataFile('imaging-inbox', doctor, source)).map((name) => ({ source, name })),
  );

function problemOf(doctor: DoctorCode, group: Group): Omit<FailedGroup, keyof Group> | undefined {
  return readJson(join(folderOf(doctor, group), PROBLEM_FILE)) as Omit<FailedGroup, keyof Group> | undefined;
}

/** A group whose outcome can't even be noted, on a full disk, is tried again by the clock. */
const fileSoon = (doctor: DoctorCode, group: Group): Promise<void> =>
  queue
    .run(doctor, () => processGroup(doctor, group))
    .catch((error) => console.error(`[imaging] the group ${group.name} waits:`, error));

async function processGroup(doctor: DoctorCode, group: Group): Promise<void> {
  if (closed.signal.aborted || !hasGroup(doctor, group) || problemOf(doctor, group)) return;
  const folder = folderOf(doctor, group);
  let data: { db: ReturnType<typeof databaseOf>; doctor: DoctorCode };
  try {
    data = { db: databaseOf(doctor), doctor };
  } catch (error) {
    logImaging(
      `doctor ${doctor}: cannot open the database, received images wait — ${(error as Error).message}`,
    );
    return;
  }
  let problems: GroupProblem[];
  try {
    const content = await readGroup(group.source, folder, listKnownKeys(data.db, group.source));
    await fileGroup(data, group.source, content, closed.signal);
    problems = content.problems;
  } catch (error) {
    if (closed.signal.aborted) return;
    console.error(`[imaging] the group ${group.source}/${group.name} failed:`, error);
    problems = [{ name: '', reason: (error as { code?: string }).code ?? (error as Error).message }];
  }
  rmSync(join(folder, PICTURES), { recursive: true, force: true });
  if (problems.length) {
    const reasons = problems.map(({ name, reason }) => `${name} (${reason})`).join('; ');
    logImaging(`${group.source} ${group.name}: FAILED, files kept in ${folder} — ${reasons}`);
    writeJson(join(folder, PROBLEM_FILE), { at: new Date().toISOString(), problems });
  } else rmSync(folder, { recursive: true, force: true });
  announce('imaging-inbox', doctor);
}

/**
 * Reads a group in a process of its own. An image at which that hangs, or ends twice, is left out, so that it doesn't hold
 * back the others. A process that ends once may have been killed for its memory, or by somebody: that is no fault of an
 * image.
 */
async function readGroup(source: ImageSource, folder: string, known: Set<string>): Promise<GroupContent> {
  const options = { silenceMs: SILENCE_MS, signal: closed.signal };
  const leftOut = new Set<string>();
  let triesLeft = TRIES;
  let [opened, openedBefore] = ['', ''];
  const progress = {
    async opens(image: string) {
      opened = image;
    },
  };
  for (;;) {
    try {
      const reader = askProcess<typeof readerTasks>('imaging-reader', options);
      return await reader.read(source, folder, known, leftOut, progress);
    } catch (error) {
      if (closed.signal.aborted) throw error;
      const isHung = (error as { code?: string }).code === 'ETIMEDOUT';
      if (opened && (isHung || opened === openedBefore)) leftOut.add(opened);
      else if (!--triesLeft) throw error;
      [opened, openedBefore] = ['', opened];
    }
  }
}
