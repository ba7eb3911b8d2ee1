import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import type { OpenedPackage } from './import-package.ts';
import type { FileToCopy } from './importer.ts';

/** A package that was opened: its records lie unpacked in a folder of this account, until the session is closed. */
export interface OpenedSession {
  id: string;
  doctor: DoctorCode;
  window: string | null;
  folder: string;
  fileName: string;
  opened: OpenedPackage;
  /** The documents that the last preview found missing here. */
  files: readonly FileToCopy[];
}

export interface ImportSession extends OpenedSession {
  isApplying: boolean;
  isCloseRequested: boolean;
}

const sessions = new Map<string, ImportSession>();

const workingFolder = () => userDataFile('exchange-import');

/** Nothing that was unpacked stays: neither after use nor after a crash. */
export const removeUnpacked = (): Promise<void> => removeFolder(workingFolder());

/** Where a preview tries the import on a copy of the database. */
export const previewFolderOf = (folder: string): string => `${folder}-preview`;

/** A process that was just ended may hold its files for a moment. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 });

export function newSession({ doctor, window }: Pick<Call, 'doctor' | 'window'>, fileName: string) {
  const id = randomUUID();
  return { id, doctor, window, fileName, folder: userDataFile('exchange-import', `import-${id}`) };
}

/** The service doesn't hear when a window is closed. Nobody looks at a preview for longer than a day's work. */
const LONGEST_MS = 12 * 3600_000;

export function keepSession(opened: OpenedSession): ImportSession {
  const session = { ...opened, isApplying: false, isCloseRequested: false };
  sessions.set(session.id, session);
  if (!session.window) setTimeout(() => closeUnasked(session), LONGEST_MS).unref();
  return session;
}

/** Another doctor's window can neither see nor use it. */
export function findSession(id: string, doctor: DoctorCode): ImportSession {
  const session = sessions.get(id);
  if (session?.doctor !== doctor) refuse('sessionExpired');
  return session!;
}

export const isAnyApplying = (): boolean => [...sessions.values()].some(({ isApplying }) => isApplying);

/** While it is applied, closing waits for the end. */
export async function closeSession(id: string, doctor: DoctorCode): Promise<void> {
  const session = sessions.get(id);
  if (session?.doctor !== doctor) return;
  session.isCloseRequested = true;
  if (!session.isApplying) await removeSession(session);
}

export async function removeSession({ id, folder }: Pick<ImportSession, 'id' | 'folder'>): Promise<void> {
  sessions.delete(id);
  await removeFolder(folder);
}

/** A closed window can't close what it opened. */
export function closeSessionsOf(window: string): void {
  for (const session of [...sessions.values()].filter((each) => each.window === window))
    closeUnasked(session);
}

const closeUnasked = ({ id, doctor }: ImportSession): void =>
  void closeSession(id, doctor).catch((error) =>
    console.error('data-exchange: unpacked records were not removed', error),
  );
