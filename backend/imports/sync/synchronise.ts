/*
 * Brings the patients of another program into a doctor's database, on request or every hour. A
 * reader for that program writes a list into a temporary folder, the worker compares it with the
 * database, and importList writes the parts that come out of this. Persons in question go to a
 * waiting file, which reviewWaitingPersons later moves into the review of lists. The last outcome
 * for each doctor is kept in memory, and is stored before the change is announced.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import {
  type ExternalSystemSettings,
  isSynchronised,
  type SynchronisedSystem,
} from '#shared/external-systems.ts';
import type { ListRules } from '#shared/imports/lists/person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, heldDoctors, isDoctorArchived } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { requireAnswer } from '../../core/files/disk-answers.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { askProcess } from '../../core/processes/process.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { importList } from '../lists/background.ts';
import type { listTasks } from '../lists/lists.worker.ts';
import type { readTasks } from '../lists/read.child.ts';
import { listsFolder, requireReplaceable, stagedListFile, stagedText } from '../lists/staged-list.ts';
import { runningImport } from '../run/run.ts';
import { describeExternalSystem, getExternalSystemSettings } from './external-system.ts';

/** It completes cards and adds who is new. Whoever must be asked about waits in a list of his own. */
const rules: ListRules = { known: 'complete', groups: [], creates: true };

/**
 * The counts are filled in together after the import, so a run that fails leaves them at zero
 * beside its error.
 */
interface LastSync {
  at: string;
  /** The refusal's code, or what went wrong. */
  error?: string;
  reason?: string;
  created: number;
  updated: number;
  /** How many persons somebody must look at. */
  open: number;
}
/**
 * It lives in memory: after a restart there is no outcome until the next run, although a waiting
 * file may still be there.
 */
const last = new Map<DoctorCode, LastSync>();

export const lastSynchronisation = (doctor: DoctorCode): LastSync | null => last.get(doctor) ?? null;

/**
 * It lies outside the run's own folder, which is removed at the end, and so outlasts the run.
 */
const waitingFile = (doctor: DoctorCode) => join(listsFolder(), `${doctor}.waiting.json`);

const compare = askWorker<typeof listTasks>('imports-lists');

/** Takes over the patients of the program with which the doctor also works, without anybody watching. */
export async function synchronisePatients(doctor: DoctorCode): Promise<LastSync> {
  const db = databaseOf(doctor);
  const { name } = describeExternalSystem(db);
  // This comes before the try, so the refusal leaves the previous outcome as it is and announces
  // nothing.
  if (!isSynchronised(name)) return refuse('sync_not_set_up');
  const outcome: LastSync = { at: new Date().toISOString(), created: 0, updated: 0, open: 0 };
  const folder = join(listsFolder(), randomUUID());
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const list = join(folder, 'list.json');
    await readers[name](getExternalSystemSettings(db, name), folder, list);
    const { parts, open } = await compare.synchronise(db.file, list, waitingFile(doctor), rules);
    const { created, updated, errors } = await importList(doctor, { kind: name, rules, parts, isSync: true });
    // Persons whose import failed need a look too: two waiting and one error make three open.
    Object.assign(outcome, { created, updated, open: open + errors.length });
  } catch (error) {
    outcome.error = error instanceof Refusal ? error.code : 'sync_failed';
    // A refusal's own reason comes first, such as the folder error that fromFolder passes on;
    // otherwise the error's message is kept.
    outcome.reason = String((error instanceof Refusal && error.detail?.reason) || (error as Error).message);
    throw error;
  } finally {
    // With force, a folder that mkdir never made raises no error here, which would hide the first
    // one and skip the outcome.
    await rm(folder, { recursive: true, force: true });
    last.set(doctor, outcome);
    announce('imports', null);
  }
  return outcome;
}

/**
 * The whole name must match, in capitals or not: 'Patients.XML' does, 'patients_old.db' doesn't.
 */
const fileNames: Record<'gestomed' | 'praxis', RegExp> = {
  gestomed: /^clients\.dbf$/i,
  praxis: /^patients?\.(db|xml)$/i,
};

/** Reads a copy, so that the other program can write meanwhile. The folder with it goes at the end. */
const fromFolder =
  (kind: 'gestomed' | 'praxis') =>
  async ({ folder: source = '' }: ExternalSystemSettings, folder: string, list: string) => {
    if (!source) refuse('sync_not_set_up');
    await requireAnswer(source);
    const names = await readdir(source).catch((error) =>
      refuse('sync_no_connection', { reason: error.message }),
    );
    const name =
      names.find((each) => fileNames[kind].test(each)) ?? refuse('sync_no_table', { folder: source });
    const path = join(folder, `table${extname(name)}`);
    await copyFile(join(source, name), path);
    const reader = askProcess<typeof readTasks>('imports-read', { timeoutMs: 10 * 60_000, heapMb: 2048 });
    await reader.read({ id: randomUUID(), kind }, [{ name, path }], { columns: {}, flags: {} }, list);
  };

const readers: Record<
  SynchronisedSystem,
  (settings: ExternalSystemSettings, folder: string, list: string) => Promise<void>
> = {
  gestomed: fromFolder('gestomed'),
  praxis: fromFolder('praxis'),
  async provisu(settings, _, list) {
    const { readProvisuPersons } = await import('./provisu.ts');
    const persons = await readProvisuPersons(settings);
    writeFileAtomic(list, stagedText({ id: randomUUID(), kind: 'provisu', leftOut: {}, persons }));
  },
};

/** Opens the persons whom the last synchronisation has left, in the review of lists. */
export async function reviewWaitingPersons(doctor: DoctorCode, replaces?: string): Promise<void> {
  // This is checked first, because the rename puts the waiting list in the place of a staged one.
  requireReplaceable(doctor, replaces);
  // The file is moved, not copied, so it can be opened once: a second call finds none and refuses.
  await rename(waitingFile(doctor), stagedListFile(doctor)).catch(() => refuse('changed_meanwhile'));
  const known = last.get(doctor);
  if (known) last.set(doctor, { ...known, open: 0 });
  announce('imports', null);
}

/** Every hour, while the program is chosen. */
export async function runScheduledSynchronisations(): Promise<void> {
  if (getIsClient()) return;
  for (const doctor of heldDoctors()) {
    // The running import is looked up again for each doctor, as one may start while an earlier
    // doctor is being synchronised.
    if (isDoctorArchived(doctor) || runningImport()) continue;
    const { name, isPaused } = describeExternalSystem(databaseOf(doctor));
    if (!isSynchronised(name) || isPaused) continue;
    // One doctor's failure is logged, and the next one still gets his turn.
    await synchronisePatients(doctor).catch((error) =>
      console.error(`[imports] synchronising the patients of ${doctor} failed:`, error),
    );
  }
}
