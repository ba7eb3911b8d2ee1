/*
 * Brings a doctor's missing document files back from a backup to the disk. A pass compares the
 * database, the disk and the backup's listing, queues what is absent and hands it to parallel
 * workers; a pass that fails sets a timer for the next one. Meanwhile `fetchNow` serves single
 * documents on demand, and both ways meet in `#download`. Progress is kept in `job`, which is
 * changed in place and saved at intervals, so that a later start can go on. After `stop` the
 * instance can't be used again.
 */
import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { writeActivityLog } from '../../core/calls/activity-log.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { announce } from '../../core/events.ts';
import { requireAnswer } from '../../core/files/disk-answers.ts';
import { inPieces } from '../../core/processes/work.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { filesRootOfDoctor } from '../../files/files.ts';
import { decipherToFile } from '../decipher-to-file.ts';
import { openSpace } from '../destinations/destinations.ts';
import { findBackupRoot } from '../destinations/folder.ts';
import type { BackupSpace } from '../destinations/space.ts';
import { listSystemDrives } from '../drives.ts';
import { inParallel, listStoredDocuments, type StoredDocument } from '../writer.ts';
import { deleteFilesRestoreJob, type FilesRestoreJob, saveFilesRestoreJob } from './job-file.ts';

const WORKERS = 4;
/**
 * Two delays make up to three attempts for each document in a pass.
 */
const ATTEMPT_DELAYS_MS = [500, 2000];
/** A pass stops after this many failures in a row. */
const MOST_FAILURES_IN_A_ROW = 10;
/** A document is given up after failing in this many passes. */
const MOST_FAILED_PASSES = 5;
const SAVE_INTERVAL_MS = 10_000;
const EVENT_INTERVAL_MS = 500;
const ON_DEMAND_WAIT_MS = 25_000;
const ON_DEMAND_BLOCK_MS = 30_000;
const PARALLEL_THUMBNAILS = 2;
/** A list that is scrolled asks for hundreds. */
const MOST_WAITING_THUMBNAILS = 50;
/**
 * Doubles from 30 seconds: 30 s, 60 s, 120 s and so on. The seventh failure would give 32 minutes
 * and is held at 30.
 */
const retryDelayMs = (passFailures: number) => Math.min(30_000 * 2 ** passFailures, 30 * 60_000);

/** "ok", "missing" (it will never come), or what becomes the job's `lastError`. */
type Download =
  'ok' | 'missing' | 'disk_silent' | 'server_unreachable' | 'server_error' | `local_error:${string}`;

/** Fetches a doctor's missing documents in passes, until each is there or given up. */
export class FilesRestore {
  /**
   * Documents whose backup is missing or damaged. They are saved with the job, so a restart
   * doesn't ask for them again.
   */
  readonly #skipped: Set<string>;
  readonly #downloads = new Map<string, Promise<Download>>();
  readonly #stopped = new AbortController();
  #pass: Promise<void> | null = null;
  #retry: { timer: NodeJS.Timeout; at: string } | null = null;
  #passFailures = 0;
  /**
   * A time in milliseconds. Until then `fetchNow` answers false at once, so nobody waits in vain
   * for an unreachable server. A successful listing resets it.
   */
  #blockedUntil = 0;
  /** The documents that somebody opens are fetched before any further thumbnail. */
  #opened = 0;
  #thumbnails = 0;
  /**
   * The functions that wake the waiting thumbnails, oldest first.
   */
  readonly #waitingThumbnails: (() => void)[] = [];
  #savedAt = 0;
  #announcedAt = 0;

  constructor(
    readonly doctor: DoctorCode,
    readonly job: FilesRestoreJob,
  ) {
    this.#skipped = new Set(job.skipped);
  }

  get isActive(): boolean {
    // A failed job is still active, because its next pass may succeed. Only "done" or a stop ends
    // it.
    return this.job.state !== 'done' && !this.#stopped.signal.aborted;
  }

  get status() {
    const { doctorCode, jobId, state, total, restored, failed, missing, lastError, revision } = this.job;
    const nextRetryAt = this.#retry?.at ?? null;
    return { doctorCode, jobId, state, total, restored, failed, missing, nextRetryAt, lastError, revision };
  }

  /** Starts a pass unless one is running. Resolves at its end, and never rejects. */
  run(): Promise<void> {
    if (!this.isActive) return Promise.resolve();
    // Callers during a pass share its promise. It is cleared at the end, so that the retry timer
    // can start a new pass.
    this.#pass ??= this.#runPass().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** Stops all downloads. The job file stays, so that the next start goes on. */
  async stop(): Promise<void> {
    this.#stopped.abort();
    clearTimeout(this.#retry?.timer);
    // The folder is removed only after the pass and all transfers have settled, since they still
    // write there. Aborting first makes them settle soon.
    await Promise.all([this.#pass, ...this.#downloads.values()]);
    await rm(this.#temporaryFolder, { recursive: true, force: true });
  }

  /** Fetches a document that somebody is waiting for. Returns whether it is there now. */
  async fetchNow(document: StoredDocument, { isThumbnail = false } = {}): Promise<boolean> {
    if (!this.#canFetch(document)) return false;
    // The time starts before the queue, so waiting for a turn and downloading share the same 25
    // seconds.
    const patience = wait(ON_DEMAND_WAIT_MS, null, { ref: false });
    if (!isThumbnail) this.#opened++;
    else if (!(await this.#waitForTurn(patience))) return false;
    try {
      // The line may have broken down while a thumbnail waited.
      if (!this.#canFetch(document)) return false;
      // If patience runs out first, the outcome is null and the answer false, but the download
      // goes on. A later call finds the file or joins the transfer.
      const outcome = await Promise.race([this.#download(document, true), patience]);
      if (outcome === 'server_unreachable') this.#blockedUntil = Date.now() + ON_DEMAND_BLOCK_MS;
      return outcome === 'ok';
    } finally {
      // Gives back the place that `#startThumbnails` counted, or the one taken above for an opened
      // document. Either may let waiting thumbnails start.
      if (isThumbnail) this.#thumbnails--;
      else this.#opened--;
      this.#startThumbnails();
    }
  }

  #canFetch({ uuid }: StoredDocument): boolean {
    return this.isActive && !this.#skipped.has(uuid) && Date.now() >= this.#blockedUntil;
  }

  /** Returns false for a thumbnail that is given up: too many wait, or it has waited too long. */
  async #waitForTurn(patience: Promise<null>): Promise<boolean> {
    const line = this.#waitingThumbnails;
    if (line.length >= MOST_WAITING_THUMBNAILS) return false;
    const { promise: turn, resolve: start } = Promise.withResolvers<void>();
    line.push(start);
    this.#startThumbnails();
    await Promise.race([turn, patience]);
    // Being gone from the line means that `#startThumbnails` has given this thumbnail a place,
    // even if its patience ended at the same moment. It must then return true, so that `fetchNow`
    // gives the place back.
    const place = line.indexOf(start);
    if (place >= 0) line.splice(place, 1);
    return place < 0;
  }

  #startThumbnails(): void {
    while (!this.#opened && this.#thumbnails < PARALLEL_THUMBNAILS && this.#waitingThumbnails.length) {
      // Counted here and not by the woken waiter, which runs only later: otherwise the loop would
      // see free places and empty the whole line.
      this.#thumbnails++;
      this.#waitingThumbnails.shift()!();
    }
  }

  get #space(): BackupSpace {
    return openSpace(this.job.root, this.job.secretPublicKey);
  }

  /** A pulled drive must not read as an empty backup, and it may come back under another letter. */
  async #findDrive(): Promise<void> {
    const { root, secretPublicKey } = this.job;
    // A null root has no drive to look for. A root that still holds this backup is kept without
    // listing the drives.
    if (root === null || (await findBackupRoot(root, secretPublicKey))) return;
    const drives = await listSystemDrives();
    const found = await Promise.all(drives.map((drive) => findBackupRoot(drive, secretPublicKey)));
    this.job.root = found.find((each) => each !== null) ?? refuse('backup_drive_missing');
  }

  get #temporaryFolder(): string {
    return join(filesRootOfDoctor(this.doctor), 'restore.tmp');
  }

  async #runPass(): Promise<void> {
    const { job, doctor } = this;
    // A pass can also be started while a retry is pending. The old timer must go, or it would
    // start one more pass later.
    clearTimeout(this.#retry?.timer);
    this.#retry = null;
    Object.assign(job, { state: 'running', lastError: null });
    this.#publish(true);
    const failure = await this.#fetchMissing().catch((error): string => {
      console.warn('[files-restore] pass failed:', error.message);
      // Refusals such as "backup_drive_missing" keep their own code here, while service codes and
      // other errors are reduced to a general cause.
      return error instanceof Refusal && !error.code.startsWith('service') ? error.code : causeOf(error);
    });
    // After a stop the state isn't changed, so the job isn't taken for finished or failed.
    if (this.#stopped.signal.aborted) return;
    job.state = failure ? 'failed' : 'done';
    // `#buildQueue` may have noted an empty listing, which must outlast a pass that ends without a
    // failure.
    job.lastError = failure ?? job.lastError;
    // An outdated server won't answer differently by itself.
    if (failure && failure !== 'server_outdated') {
      const delay = retryDelayMs(this.#passFailures++);
      this.#retry = {
        timer: setTimeout(() => this.run(), delay).unref(),
        at: new Date(Date.now() + delay).toISOString(),
      };
    }
    this.#publish(true);
    if (failure) return;
    // The file is deleted after the last `#publish`, which would otherwise save it again.
    deleteFilesRestoreJob(doctor);
    await rm(this.#temporaryFolder, { recursive: true, force: true }).catch(() => {});
    const { total, restored, missing, failed, lastError } = job;
    const details = { total, restored, missing, failed, ...(lastError && { lastError }) };
    await writeActivityLog('backup.remote.files.restoreFinished', doctor, null, 'backup', details);
  }

  /** Returns why another pass is needed, or null. */
  async #fetchMissing(): Promise<string | null> {
    const { job } = this;
    const queue = await this.#buildQueue();
    const failures = new Map<string, Download>();
    let fetched = 0;
    let inARow = 0;
    let stoppedBy = null as Download | null;

    await inParallel(queue, WORKERS, async (document) => {
      // The queue can't be cut short, so the workers run through what is left without downloading.
      if (stoppedBy || this.#stopped.signal.aborted) return;
      const outcome = await this.#downloadWithRetries(document);
      const hadFailed = document.uuid in job.failures;
      if (outcome === 'ok' || outcome === 'missing') {
        // "missing" also ends the row of failures, because the backup did answer. The count is
        // shared by all workers.
        inARow = 0;
        fetched += Number(outcome === 'ok');
        job[outcome === 'ok' ? 'restored' : 'missing']++;
        // A document that failed in an earlier pass is already in `failed`, so it moves from
        // there: with 3 failed and 70 restored, its success gives 2 and 71.
        job.failed -= Number(hadFailed);
        delete job.failures[document.uuid];
      } else {
        failures.set(document.uuid, outcome);
        job.failed += Number(!hadFailed);
        // A full, read-only, forbidden or silent disk would fail the next documents too, so one
        // such outcome is enough to stop.
        if (++inARow >= MOST_FAILURES_IN_A_ROW || /ENOSPC|EROFS|EACCES|disk_silent/.test(outcome))
          stoppedBy ??= outcome;
      }
      this.#publish(false);
    });

    // Any document that came through resets the delay, so the next retry waits 30 seconds again.
    if (fetched) this.#passFailures = 0;
    // Returns before the failures are counted, so a fault of the local disk brings no document
    // nearer to being given up.
    if (stoppedBy && /^(local_error|disk_silent)/.test(stoppedBy)) return stoppedBy;
    // A line that is down says nothing about the documents.
    for (const [uuid, cause] of failures)
      if (fetched || cause !== 'server_unreachable') job.failures[uuid] = (job.failures[uuid] ?? 0) + 1;
    // Once every failed document has used up its 5 passes, the restore ends as done and `failed`
    // still tells how many are lacking. Documents not counted because the line was down stand at
    // 0, so they keep it going.
    const canRetry = [...failures.keys()].some((uuid) => (job.failures[uuid] ?? 0) < MOST_FAILED_PASSES);
    if (!canRetry && !stoppedBy) return null;
    const isAllUnreachable = [...failures.values()].every((cause) => cause === 'server_unreachable');
    if (!fetched && (stoppedBy || isAllUnreachable))
      return isAllUnreachable ? 'server_unreachable' : 'server_error';
    return `files_failed:${job.failed}`;
  }

  /** Counts what is here and what will never come, and returns the rest: fewest failures first, then newest first. */
  async #buildQueue(): Promise<StoredDocument[]> {
    const { job } = this;
    await this.#findDrive();
    const listed = await this.#space.listDocuments();
    // The listing has just succeeded, so documents may be fetched on demand again.
    this.#blockedUntil = 0;
    // `existsSync` also says false when the disk fails, which would make every document look
    // absent. So the disk is asked first.
    await requireAnswer(filesRootOfDoctor(this.doctor));
    const documents = listStoredDocuments(databaseOf(this.doctor), this.doctor);
    const absent: StoredDocument[] = [];
    await inPieces(function* () {
      for (const document of documents) {
        if (!existsSync(document.path)) absent.push(document);
        yield;
      }
    });
    const wanted = absent.filter(({ uuid }) => listed.has(uuid) && !this.#skipped.has(uuid));
    const failuresOf = ({ uuid }: StoredDocument) => job.failures[uuid] ?? 0;
    // Keeps the counts of wanted documents only; those that have arrived, were deleted or are
    // skipped drop out.
    job.failures = Object.fromEntries(
      wanted.filter(failuresOf).map((document) => [document.uuid, failuresOf(document)]),
    );
    job.total = documents.length;
    // With 100 documents, 30 of them absent and 25 of those in the backup, this gives 70 restored
    // and 5 missing.
    job.restored = documents.length - absent.length;
    job.missing = absent.length - wanted.length;
    job.failed = Object.keys(job.failures).length;
    // Nothing is listed although files are absent: the backups tell whether only the documents are
    // lacking or the whole space is empty.
    if (!listed.size && absent.length)
      job.lastError = (await this.#space.listBackups()).length ? 'empty_listing' : 'empty_seed';
    this.#publish(true);
    // Sorting is stable, so documents with equally many failures keep the order in which they were
    // listed.
    return wanted
      .filter((document) => failuresOf(document) < MOST_FAILED_PASSES)
      .sort((a, b) => failuresOf(a) - failuresOf(b));
  }

  async #downloadWithRetries(document: StoredDocument): Promise<Download> {
    let outcome = await this.#download(document, false);
    for (const delay of ATTEMPT_DELAYS_MS) {
      // Only server trouble is worth another try within seconds. A disk error or a missing
      // document would come out the same.
      if (!outcome.startsWith('server') || this.#stopped.signal.aborted) break;
      await wait(delay, null, { signal: this.#stopped.signal }).catch(() => {});
      outcome = await this.#download(document, false);
    }
    return outcome;
  }

  /** A document has one download at a time, shared by the pass and by those who open it. */
  #download(document: StoredDocument, isUrgent: boolean): Promise<Download> {
    const { uuid } = document;
    // Whoever comes second joins the running transfer, and its urgency stays as the first caller
    // set it.
    const download =
      this.#downloads.get(uuid) ??
      this.#transfer(document, isUrgent).finally(() => this.#downloads.delete(uuid));
    this.#downloads.set(uuid, download);
    return download;
  }

  async #transfer({ uuid, path }: StoredDocument, isUrgent: boolean): Promise<Download> {
    const temporary = join(this.#temporaryFolder, uuid);
    try {
      await requireAnswer(filesRootOfDoctor(this.doctor));
      // The file may have arrived since the queue was built, for instance because somebody opened
      // it.
      if (existsSync(path)) return 'ok';
      for (const each of [temporary, path]) await mkdir(dirname(each), { recursive: true });
      const payload = await this.#space.getDocument(uuid, { isUrgent, signal: this.#stopped.signal });
      if (!payload) throw new Refusal('backup_missing');
      await decipherToFile(payload, this.job, uuid, temporary);
      // The document gets its real path only when it is completely deciphered. A partial file
      // there would pass for restored in the next pass.
      await rename(temporary, path);
      // A document that was deleted meanwhile must not come back.
      if (!databaseOf(this.doctor).value`SELECT 1 FROM files WHERE uuid = ${Buffer.from(uuid, 'hex')}`)
        await rm(path, { force: true });
      return 'ok';
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {});
      // Only these two codes speak against the document itself and skip it for good. Any other
      // error leaves it for a later attempt.
      if (!(error instanceof Refusal) || !['backup_missing', 'backup_damaged'].includes(error.code))
        return causeOf(error);
      console.warn(`[files-restore] ${uuid} skipped: ${error.code}`);
      this.#skipped.add(uuid);
      return 'missing';
    }
  }

  /** Saves and announces the progress, at intervals unless the state changed. */
  #publish(atOnce: boolean): void {
    if (this.#stopped.signal.aborted) return;
    const now = Date.now();
    // Counts every change, also those that are neither saved nor announced.
    this.job.revision++;
    if (atOnce || now - this.#savedAt > SAVE_INTERVAL_MS) {
      this.#savedAt = now;
      Object.assign(this.job, { updatedAt: new Date().toISOString(), skipped: [...this.#skipped] });
      // If the job can't be saved, the restore stops as with `stop`: nothing is downloaded or
      // published any more.
      if (!saveFilesRestoreJob(this.doctor, this.job)) this.#stopped.abort();
    }
    if (atOnce || now - this.#announcedAt > EVENT_INTERVAL_MS) {
      this.#announcedAt = now;
      announce('filesRestore', this.doctor);
    }
  }
}

function causeOf(error: unknown): Download {
  // `Object` lets even null or undefined be taken apart. Both fields are then undefined, and the
  // cause is "server_error".
  const { code, syscall } = Object(error);
  if (code === 'service_not_sent' || code === 'service_not_set_up' || code === 'backup_drive_missing')
    return 'server_unreachable';
  if (code === 'disk_silent') return code;
  // File errors and network errors both carry a `syscall`, so the code decides: ENOSPC becomes
  // "local_error:ENOSPC", while ECONNRESET becomes "server_error".
  return syscall && !/^(ECONN|EPIPE|ETIMEDOUT)/.test(code) ? `local_error:${code}` : 'server_error';
}
