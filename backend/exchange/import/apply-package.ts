/*
 * Carries out an import around the process that writes the rows. Control goes from the doctor's
 * backup and the placing of documents to the row import, which calls back just before its commit,
 * and then to the colleagues' databases and the hooks. Up to that callback a failure or an abort
 * ends the import; afterwards failures at colleagues or in hooks are logged, and those of
 * colleagues are also returned. The placed documents are settled at the end, whatever the outcome.
 */
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { installedFeatures } from '../../core/feature.ts';
import { inPieces } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { holdWrites } from '../../db/hold-writes.ts';
import { settleUploads, takeInFileTypes } from '../../files/files.ts';
import type { ColleagueField } from './colleague-fixed-data.ts';
import type { ImportOrder } from './import-package.ts';
import { importProcess } from './import-process.ts';
import type { Warning } from './import-run.ts';
import type { ImportSession } from './import-sessions.ts';
import type { ImportResult } from './importer.ts';
import { PlacedFiles } from './placed-files.ts';
import { copyBeforeImport } from './way-back.ts';

interface Tools {
  /**
   * `part` is null where a step starts or has no measured share, as with the backup.
   */
  progress(part: number | null, step: string): void;
  signal: AbortSignal;
}

interface ColleagueBackup {
  doctorCode: DoctorCode;
  doctorName: string | null;
  path: string;
}

/**
 * Takes a package in: first the copies and the documents, then all of the doctor's rows at once, then what belongs to
 * colleagues. If that last part fails, importing the same package again completes it.
 */
export async function applyPackage(session: ImportSession, order: ImportOrder, { progress, signal }: Tools) {
  const { doctor } = session;
  const own = { doctor, db: databaseOf(doctor) };
  progress(null, 'backup');
  const { id: copy, file: backupPath } = await copyBeforeImport(doctor, 'exchange');
  const colleagueBackups: ColleagueBackup[] = [];
  const files = new PlacedFiles(doctor, session.folder);
  // The import process listens to this controller, not to `signal`, so that cancelling can be cut
  // off before the commit by removing the listener.
  const stopped = new AbortController();
  const stop = () => stopped.abort();
  signal.addEventListener('abort', stop);
  try {
    await files.place(session.files, (part) => progress(part, 'files'));
    // An abort during the backup came before the listener was added and never reaches `stopped`,
    // so it has to be caught here.
    signal.throwIfAborted();
    progress(null, 'apply');
    const { result, fields } = await holdWrites([doctor], () =>
      importProcess(stopped.signal).applyImport(order, {
        progress: (part) => progress(part, 'apply'),
        async beforeCommit(colleagues, missing) {
          // Copies are made one after another while the doctor's rows are still uncommitted. One
          // that fails refuses the import before any colleague is written to.
          for (const colleague of colleagues) colleagueBackups.push(await backUpColleague(colleague));
          await files.place(missing);
          // The last chance to cancel, after the slow copies. It must come before the listener is
          // removed.
          signal.throwIfAborted();
          // From here on it is too late to cancel.
          signal.removeEventListener('abort', stop);
          const colleaguesWritten = colleagueBackups.map(({ doctorCode }) => doctorCode);
          return { filesCopied: files.placed, filesFailed: files.failed, copy, colleaguesWritten };
        },
      }),
    );
    // Runs after the doctor's hold on writes has ended; each colleague's database is held
    // separately.
    const { colleaguesFailed, warnings } = await writeToColleagues(fields);
    await tellOthers(own, result);
    return {
      ...{ stats: result.categoryStats, totals: result.totals, leftPeople: result.leftPeople },
      ...{ filesCopied: files.placed, filesFailed: files.failed },
      ...{ backupPath, colleagueBackups, colleaguesFailed },
      warnings: [...result.warnings, ...warnings],
    };
  } finally {
    // Removes the documents whose rows weren't committed. What can't be removed now goes at the next start.
    await settleUploads(own, files.all);
  }
}

async function backUpColleague(doctorCode: DoctorCode): Promise<ColleagueBackup> {
  const doctorName = getDoctorName(doctorCode);
  try {
    return { doctorCode, doctorName, path: (await copyBeforeImport(doctorCode, 'colleague-exchange')).file };
  } catch (error) {
    console.error('data-exchange colleague backup failed', error);
    return refuse('colleagueBackupFailed', { name: doctorName ?? doctorCode });
  }
}

/**
 * A colleague whose write fails is noted by name, or by code if there is no name, and the others
 * still get theirs. Fields for A, A and B make two writes, one per database.
 */
async function writeToColleagues(fields: readonly ColleagueField[]) {
  const warnings: Warning[] = [];
  const colleaguesFailed: string[] = [];
  for (const [doctor, theirs] of Map.groupBy(fields, (field) => field.doctor)) {
    try {
      const { file } = databaseOf(doctor);
      // No signal is passed, since the doctor's own rows are already committed and this part can't
      // be cancelled.
      const changed = await holdWrites([doctor], () => importProcess().writeToColleague(file, theirs));
      // One warning per colleague, however many fields were affected.
      if (changed) warnings.push({ code: 'colleagueFixedDataChanged', detail: null });
      announce('fixedData', doctor);
    } catch (error) {
      console.error('data-exchange: fixed data not written to a colleague', error);
      colleaguesFailed.push(getDoctorName(doctor) ?? doctor);
    }
  }
  return { warnings, colleaguesFailed };
}

/** The rows are committed, so nothing here may fail the import. */
async function tellOthers(
  own: DoctorData,
  { changedPatients, changedPrescriptions }: ImportResult,
): Promise<void> {
  const { doctor, db } = own;
  // Logs an error instead of passing it on, so one failing hook doesn't keep the remaining
  // patients and prescriptions from being announced.
  const attempt = (what: string, run: () => void) => {
    try {
      run();
    } catch (error) {
      console.error(`data-exchange ${what} failed`, error);
    }
  };
  attempt('merge of file types', () => takeInFileTypes(own));
  await inPieces(function* () {
    for (const patientId of changedPatients) {
      // Each patient has a transaction of its own, so a failure concerns that patient alone. The
      // yield after it lets the work be split up.
      attempt('broadcast', () =>
        db.transaction(() => runHooks('patient-changed', db, { doctor, patientId })),
      );
      yield;
    }
    for (const { table, id } of changedPrescriptions) {
      attempt('notice of a prescription', () =>
        db.transaction(() => {
          // The import result names just table and id, so the patient is looked up here for the
          // hook.
          const patientId = db.value<number>`SELECT patient_id FROM ${sql.named(table)} WHERE id = ${id}`!;
          const change = { doctor, table, id, patientId, staleCopyId: null, isImport: true };
          runHooks('prescription-changed', db, change);
        }),
      );
      yield;
    }
  });
  // Features that list no `changes` count as an empty list.
  for (const kind of installedFeatures().flatMap(({ changes = [] }) => changes)) announce(kind, doctor);
}
