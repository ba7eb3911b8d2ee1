/*
 * Offers the steps by which a doctor takes in a package. A file chosen in open-import goes to
 * open-package, which extracts it into a session and previews it; preview-import repeats the
 * preview with other options, and apply-import writes the records. The session carries the state
 * between these calls: isApplying keeps other work off it, and isCloseRequested says that it has
 * to go. Extraction and previews run in a process of their own, which a cancelled exchange ends.
 */
import { basename } from 'node:path';
import { z } from 'zod';
import { EXCHANGE_PASSWORD_LENGTH, PACKAGE_EXTENSION } from '#shared/exchange.ts';
import { requireRoomForCopy } from '../../backup/backup.ts';
import { filled, flag, rowId, shortText } from '../../core/calls/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { refuse } from '../../core/refusal.ts';
import { refuseFailure } from '../failures.ts';
import { runExchange } from '../running.ts';
import { applyPackage } from './apply-package.ts';
import { importProcess, orderOf, requireOwnDatabase } from './import-process.ts';
import type { ImportOptions } from './import-run.ts';
import {
  closeSession,
  findSession,
  type ImportSession,
  isAnyApplying,
  keepSession,
  newSession,
  previewFolderOf,
  removeFolder,
  removeSession,
} from './import-sessions.ts';
import { goBackBefore, listEarlierImports } from './way-back.ts';

const needs = 'data.exchange';
/** A large practice's documents, from a slow drive. */
const LONGEST_SECONDS = 24 * 3600;
/**
 * Only the upper bound. The minimum length is checked in open-import, before the dialog appears.
 */
const password = z.string().max(1000);

const choice = z.object({
  choice: z.enum(['colleague', 'package', 'both']),
  colleagueText: z.string().nullable(),
});
/**
 * Both maps default to empty, so a first preview needs no more than neverOverwrite. The conflicts
 * it finds are answered by rid in a later call.
 */
const options = z.object({
  neverOverwrite: flag,
  fixedDataChoices: z.record(z.string(), choice).default({}),
  people: z.record(z.string(), z.object({ card: z.string().nullable(), seen: z.string() })).default({}),
});

/** Opens the file that the user has chosen, perhaps in a window of the service. */
const readingOperations = {
  'open-package': operation('computer', {
    needs,
    largeInput: true,
    seconds: LONGEST_SECONDS,
    input: { password, options, path: filled },
    paths: [['path']],
    run({ password, options, path }, call) {
      requireOwnDatabase(call);
      const session = newSession(call, basename(path));
      return runExchange(call.doctor, async ({ progress, signal }) => {
        try {
          progress(null, 'extract');
          const opened = await importProcess(signal).openPackage(
            { path, password, folder: session.folder, file: call.db.file },
            { progress: () => progress(null, 'extract') },
          );
          // Stops before the session is kept if the call was aborted during the extraction. The
          // catch below then removes what was extracted.
          call.signal.throwIfAborted();
          progress(null, 'preview');
          // The await matters: without it, a preview that fails would bypass the catch and leave
          // the extracted records behind. The list of files is empty until the preview fills it.
          return await preview(keepSession({ ...session, opened, files: [] }), options, call, signal);
        } catch (error) {
          await removeSession(session);
          // An aborted exchange can surface as any error, so the signal decides first whether this
          // was a cancellation.
          return signal.aborted ? refuse('cancelled') : refuseFailure(error, 'import');
        }
      });
    },
  }),
};

/** Records come in only where the databases are, for the person at that computer. */
export const importOperations = {
  ...readingOperations,

  'open-import': operation('desktop', {
    needs,
    largeInput: true,
    input: { password, options },
    async run({ password, options }, { ask }) {
      if (password.length < EXCHANGE_PASSWORD_LENGTH) refuse('passwordTooShort');
      const [path] = await desktop().dialogs.open({
        title: 'Vuzo',
        filters: [{ name: 'Vuzo exchange package', extensions: [PACKAGE_EXTENSION] }],
      });
      return path
        ? ask(readingOperations['open-package'], { password, options, path })
        : { cancelled: true as const };
    },
  }),

  'preview-import': operation('computer', {
    needs,
    largeInput: true,
    seconds: LONGEST_SECONDS,
    input: { sessionId: shortText, options },
    run({ sessionId, options }, call) {
      requireOwnDatabase(call);
      const session = findSession(sessionId, call.doctor);
      if (session.isApplying) refuse('importBusy');
      return runExchange(call.doctor, async ({ progress, signal }) => {
        progress(null, 'preview');
        // Unlike in open-package, a failure leaves the session in place, so that the preview can
        // be repeated with other options.
        return preview(session, options, call, signal).catch((error) => refuseFailure(error, 'import'));
      });
    },
  }),

  'apply-import': operation('computer', {
    needs,
    largeInput: true,
    seconds: LONGEST_SECONDS,
    input: { sessionId: shortText, options },
    async run({ sessionId, options }, call) {
      requireOwnDatabase(call);
      const session = findSession(sessionId, call.doctor);
      // Wider than the check in preview-import: an import applied in any session blocks this one.
      // The flag is set before the first await, so two calls can't both get past the check.
      if (isAnyApplying()) refuse('importBusy');
      session.isApplying = true;
      try {
        const order = await orderOf(session, options, call);
        // Cancellation is recognised here, where the signal of the exchange is in reach. The outer
        // catch also covers failures of orderOf.
        const answer = await runExchange(call.doctor, (tools) =>
          applyPackage(session, order, tools).catch((error) =>
            tools.signal.aborted ? refuse('cancelled') : refuseFailure(error, 'import'),
          ),
        );
        // Only success asks for the session to be closed. After a failure it stays for another
        // attempt, unless a close was requested meanwhile.
        session.isCloseRequested = true;
        return answer;
      } catch (error) {
        return refuseFailure(error, 'import');
      } finally {
        session.isApplying = false;
        if (session.isCloseRequested) await closeSession(sessionId, call.doctor);
      }
    },
  }),

  'list-earlier-imports': operation('computer', {
    needs,
    reads: ['exchange'],
    run(_, call) {
      requireOwnDatabase(call);
      return listEarlierImports(call);
    },
  }),

  /** The restart is the caller's. */
  'go-back-before-import': operation('computer', {
    needs,
    input: { id: rowId },
    run({ id }, call) {
      requireOwnDatabase(call);
      if (isAnyApplying()) refuse('importBusy');
      return goBackBefore(call, id);
    },
  }),

  'close-import': operation('computer', {
    needs: 'user',
    input: { sessionId: shortText },
    run: ({ sessionId }, call) => closeSession(sessionId, call.doctor),
  }),
};

async function preview(session: ImportSession, options: ImportOptions, call: Call, signal: AbortSignal) {
  const order = await orderOf(session, options, call);
  // The preview works on a full copy of the database, so the room for it is checked before the
  // process starts.
  requireRoomForCopy(order.file, session.folder);
  const {
    changedPatients: _,
    changedPrescriptions: _prescriptions,
    filesToCopy,
    ...result
  } = await importProcess(signal)
    .previewImport(order)
    .finally(() => removeFolder(previewFolderOf(session.folder)));
  // The page was left meanwhile, and the records are gone.
  if (session.isCloseRequested) refuse('sessionExpired');
  // The session keeps the full list, while the page gets only the count and the sum: files of 300
  // and 200 bytes are reported as 2 and 500.
  session.files = filesToCopy;
  const { doctor, exportedAt, period, categories, filesCount, filesBytes, filesMissing } =
    session.opened.manifest;
  // Here doctorCode is the doctor who receives the records, and source the one named in the
  // package's manifest.
  return {
    ...result,
    ...{ sessionId: session.id, fileName: session.fileName, doctorCode: call.doctor, source: doctor },
    ...{ exportedAt, period, categories, filesCount, filesBytes, filesMissing },
    filesToCopy: filesToCopy.length,
    bytesToCopy: filesToCopy.reduce((sum, { size }) => sum + size, 0),
  };
}
