/*
 * Lets a user preview an export of the doctor's records and write it to a password-protected
 * package. Each preview, name and package starts from orderOf, which either refuses or gathers the
 * plain data that a separate process works from. On the desktop, an export asks for a file name,
 * shows the save dialog and only then has the package written at the chosen path. Previews share a
 * map of abort controllers, so that a newer one ends its predecessor.
 */
import { z } from 'zod';
import { localMoment } from '#shared/dates.ts';
import {
  EXCHANGE_PASSWORD_LENGTH,
  type ExchangeOptions,
  exchangeCategories,
  PACKAGE_EXTENSION,
  periodModes,
} from '#shared/exchange.ts';
import { decidePermission } from '#shared/permissions.ts';
import { isRestoringFiles } from '../../backup/backup.ts';
import { filled, flag, listOf } from '../../core/calls/fields.ts';
import { getIsClient, getMachineHash, heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { type Call, operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { askProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { requireDocumentsDisk, resolveStoredFile } from '../../files/files.ts';
import { declaredTables } from '../catalogue.ts';
import { refuseFailure } from '../failures.ts';
import { lastExportTime, readExchangeDoctor } from '../log.ts';
import { runExchange } from '../running.ts';
import type { exportTasks } from './export.child.ts';
import type { ExportOrder, ExportResult } from './export-package.ts';
import { resolveExchangePeriod } from './selection.ts';
import { noteUnfinished, removeUnfinished } from './unfinished.ts';

const needs = 'data.exchange';

const optionsInput = z.object({
  period: z.object({ mode: z.enum(periodModes), from: z.string().nullish(), to: z.string().nullish() }),
  categories: listOf(z.enum(exchangeCategories)),
  includeFiles: flag,
});

/** Only such a file is ever written. */
const packagePath = filled.refine((path) => path.toLowerCase().endsWith(`.${PACKAGE_EXTENSION}`));
/**
 * Has no minimum here, so that export-package can answer a short password with its own refusal.
 * write-package adds the minimum to its input.
 */
const password = z.string().max(1000);

/**
 * The running preview of each window, or of the doctor when a call has no window.
 */
const previews = new Map<string, AbortController>();

/** A large practice's documents, on a slow drive. */
const LONGEST_SECONDS = 24 * 3600;

/** What an export does on either side of the choice of a place, which a window of the service shows itself. */
const writingOperations = {
  /** Refuses what can't be exported before the user chooses. */
  'name-package': operation('computer', {
    needs,
    input: { options: optionsInput },
    run: async ({ options }, call) => fileNameOf(await orderOf(call, options)),
  }),

  'write-package': operation('computer', {
    needs,
    seconds: LONGEST_SECONDS,
    input: { options: optionsInput, password: password.min(EXCHANGE_PASSWORD_LENGTH), path: packagePath },
    paths: [['path']],
    async run({ options, password, path }, call): Promise<ExportedPackage> {
      // Built anew rather than taken over from name-package: access, disk or period may have
      // changed while the save dialog was open.
      const order = await orderOf(call, options);
      return runExchange(call.doctor, async ({ progress, signal }) => {
        progress(null, 'select');
        await removeUnfinished(call.doctor);
        noteUnfinished(call.doctor, path);
        try {
          // The two callbacks run in this process, on request of the child. The order is completed
          // here with what only the call and this installation know.
          const result = await exportProcess(signal).exportPackage(
            { ...order, path, password, machineHash: getMachineHash(), userId: call.user?.userId ?? null },
            { progress, fetchFile: (file) => resolveStoredFile(call.doctor, file) },
          );
          // get-exchange-status reads "exchange", and its lastExportAt may have changed. The child
          // has tried to log the export before it returns.
          announce('exchange', call.doctor);
          // Splits at both kinds of separator, whatever system the path comes from: "D:\out\a.vnx"
          // and "/out/a.vnx" both give "a.vnx".
          return { ...result, filePath: path, fileName: path.split(/[\\/]/).at(-1)! };
        } catch (error) {
          // Cancelling makes the call to the child fail too, so the signal is asked before the
          // error is taken for a failure.
          return signal.aborted ? refuse('cancelled') : refuseFailure(error, 'export');
        } finally {
          await removeUnfinished(call.doctor);
        }
      });
    },
  }),
};

/** Records leave only where the databases are, for the person at that computer. */
export const exportOperations = {
  ...writingOperations,

  /** Whether this window may exchange data, or why not. */
  'get-exchange-status': operation('computer', {
    needs: 'user',
    reads: ['exchange', 'doctors'],
    run(_, call) {
      // The database is read only if this isn't a client and the call has a doctor. A user without
      // the permission still gets the doctor's code and name, but no time of the last export.
      const reason = whyUnavailable(call);
      const known = reason === 'client' || !call.doctorIfAny ? null : readExchangeDoctor(call.db);
      return {
        available: !reason && known !== null,
        reason: reason ?? (known ? null : ('no-doctor' as const)),
        doctorCode: known?.code ?? null,
        doctorName: known?.name ?? null,
        lastExportAt: !reason && known ? lastExportTime(call.db) : null,
      };
    },
  }),

  'preview-export': operation('computer', {
    needs,
    seconds: 600,
    input: { options: optionsInput },
    async run({ options }, call) {
      // Comes before the abort below, so that options which are refused leave the earlier preview
      // running.
      const order = await orderOf(call, options);
      // Whoever changes the options waits only for the last answer.
      const asker = call.window ?? call.doctor;
      previews.get(asker)?.abort();
      const latest = new AbortController();
      previews.set(asker, latest);
      // A preview that was replaced finds the controller of its successor under its key and must
      // leave it there, or the next change of options couldn't end that one.
      return exportProcess(latest.signal)
        .previewExport(order)
        .catch((error) => (latest.signal.aborted ? refuse('cancelled') : refuseFailure(error, 'export')))
        .finally(() => previews.get(asker) === latest && previews.delete(asker));
    },
  }),

  'export-package': operation('desktop', {
    needs,
    input: { options: optionsInput, password },
    async run({ options, password }, { ask }): Promise<ExportedPackage | { cancelled: true }> {
      // Asked before the dialog opens. The check in write-package would come only after the user
      // had chosen a place.
      if (password.length < EXCHANGE_PASSWORD_LENGTH) refuse('passwordTooShort');
      // The name is awaited before the dialog is shown, so whatever orderOf refuses shows up
      // first.
      const path = await desktop().dialogs.save({
        title: 'Vuzo',
        name: await ask(writingOperations['name-package'], { options }),
        filters: [{ name: 'Vuzo exchange package', extensions: [PACKAGE_EXTENSION] }],
      });
      if (!path) return { cancelled: true };
      // The service may know the place by another name.
      return {
        ...(await ask(writingOperations['write-package'], { options, password, path })),
        filePath: path,
      };
    },
  }),
};

export interface ExportedPackage extends ExportResult {
  filePath: string;
  fileName: string;
}

/**
 * The first reason that applies counts, and null means that nothing stands in the way. The
 * permission is tested here as well because get-exchange-status needs only "user" and has to give
 * the reason.
 */
function whyUnavailable(call: Call): 'client' | 'no-access' | 'no-doctor' | null {
  if (getIsClient()) return 'client';
  if (!call.doctorIfAny || !heldDoctors().includes(call.doctorIfAny)) return 'no-doctor';
  return decidePermission(needs, call.user) ? null : 'no-access';
}

const refusalOf = {
  client: 'clientMode',
  'no-access': 'permission_denied',
  'no-doctor': 'no_doctor',
} as const;

async function orderOf(call: Call, options: ExchangeOptions): Promise<ExportOrder> {
  const reason = whyUnavailable(call);
  if (reason) refuse(refusalOf[reason]);
  const { db, doctor } = call;
  // A doctor can be held here although his database doesn't say who he is. The package couldn't
  // name its source then.
  if (!readExchangeDoctor(db)) refuse('no_doctor');
  // Otherwise all documents would pass for missing.
  if (options.includeFiles) await requireDocumentsDisk(doctor);
  // Only plain values, since the order goes to another process: the path of the database stands
  // for the connection, which the child opens itself.
  return {
    doctor,
    file: db.file,
    declared: declaredTables(),
    options,
    period: resolveExchangePeriod(db, options.period),
    isRestoring: isRestoringFiles(doctor),
  };
}

/** Such as "vendaliss-90123456-20260131-0930-since-2026-01-01.vnx". */
function fileNameOf({ doctor, period }: ExportOrder): string {
  // "2026-01-31 09:30:12" is cut to the minute and becomes "20260131-0930". Colons couldn't stand
  // in a file name on Windows.
  const time = localMoment().slice(0, 16).replaceAll(/[-:]/g, '').replace(' ', '-');
  // A limited period without a lower bound gives "since-start".
  const since = period.mode === 'all' ? 'all' : `since-${period.fromUtc?.slice(0, 10) ?? 'start'}`;
  return `vendaliss-${doctor}-${time}-${since}.${PACKAGE_EXTENSION}`;
}

/** Flushing a large file to a slow drive takes minutes, without a sign of life. */
const SILENCE_MS = 10 * 60_000;

/** A process of its own, which can be ended: a drive that was pulled may never answer. */
const exportProcess = (signal?: AbortSignal) =>
  askProcess<typeof exportTasks>('exchange-export', {
    silenceMs: SILENCE_MS,
    signal,
    env: { VUZO_DATA_FOLDER: userDataFile() },
  });
