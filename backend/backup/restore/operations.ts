/*
 * Offers the calls by which a user lists backups, restores a database and fetches missing
 * documents. A secret, typed in or taken from the doctor's settings, becomes keys; the public key
 * finds the places that hold matching backups, and those are asked for their lists. A database
 * restore is only staged here and takes effect at a restart, whereas a document restore begins at
 * once and is followed, retried or cancelled through the shared map of restores. Throughout, a
 * root of null means the remote service and a string a folder or drive.
 */
import { existsSync } from 'node:fs';
import { isCompleteSecret, normalizeSecret } from '#shared/backup.ts';
import { writeActivityLog } from '../../core/calls/activity-log.ts';
import { count, doctorCode, flag, shortText } from '../../core/calls/fields.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getBackupsPath, heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { isThere, requireAnswer } from '../../core/files/disk-answers.ts';
import { foldersIn } from '../../core/files/files.ts';
import { type Call, operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { filesRootOfDoctor } from '../../files/files.ts';
import { isServiceSetUp } from '../../network/services.ts';
import { canRestart, restartApplication } from '../../workstation/workstation.ts';
import { openSpace } from '../destinations/destinations.ts';
import { findBackupRoot } from '../destinations/folder.ts';
import { isBackupId } from '../destinations/space.ts';
import { listSystemDrives } from '../drives.ts';
import { checkRecoveryPhrase, deriveBackupKeys, isPhrase } from '../keys.ts';
import { ensureRecoveryPhrase } from '../settings.ts';
import { codeOf, listStoredDocuments } from '../writer.ts';
import { cancelFilesRestore, filesRestores, startFilesRestore } from './files-restores.ts';
import { failedRestores, type RestoreOrder, stageDatabaseRestore } from './stage.ts';

const seed = shortText.transform(normalizeSecret).refine(isCompleteSecret);
const paging = { offset: count(0, 1_000_000), limit: count(10) };
/** A backup in a list: its id, and the folder or drive that holds it unless it is remote. */
const chosenBackup = { id: shortText.refine(isBackupId), root: shortText.nullable().default(null) };

/**
 * Only a phrase is checked first; a complete secret of another form goes straight to the
 * derivation.
 */
async function keysOf(secret: string) {
  if (isPhrase(secret)) await checkRecoveryPhrase(secret);
  return deriveBackupKeys(secret);
}

/** Another workstation's right was checked at one doctor only, and it may not name folders of this computer. */
function checkReach(
  { isAtServer, doctorIfAny }: Call,
  doctor: DoctorCode | null,
  folder?: string | null,
): void {
  // At the server everything passes. Elsewhere a folder is refused outright, and a doctor must be
  // the one of the call; null for the doctor leaves only the folder to check.
  if (!isAtServer && (folder || (doctor && doctor !== doctorIfAny))) refuse('permission_denied');
}

/** Looks at the remote service, in the backups folders, on the drives, and in the folder that the user chose. */
async function findRoots(secretPublicKey: string, folder?: string): Promise<(string | null)[]> {
  const backups = userDataFile('backups');
  // Folders whose names aren't doctor codes drop out, and a backups folder that isn't there counts
  // as empty.
  const own = ((await isThere(backups)) ? foldersIn(backups) : [])
    .flatMap((name) => DoctorCode.parse(name) ?? [])
    .map(getBackupsPath);
  const folders = [...(folder ? [folder] : []), ...(await listSystemDrives()), ...own];
  const found = await Promise.all(folders.map((each) => findBackupRoot(each, secretPublicKey)));
  // Here null still means that a folder holds no matching backup. It has to be filtered out before
  // null is added with its other meaning, the remote service. The set also drops a root that was
  // found by two ways, such as a chosen folder on a listed drive.
  const roots = new Set<string | null>(found.filter((root) => root !== null));
  if (isServiceSetUp('remoteBackup')) roots.add(null);
  return [...roots];
}

/** Returns the place that has most of the documents that are missing here. It may hold no database at all. */
async function findDocumentsRoot(doctor: DoctorCode, secretPublicKey: string, folder?: string) {
  if (!heldDoctors().includes(doctor)) refuse('doctor_not_found');
  // An unreachable folder would make existsSync below return false for each document, and all
  // would count as missing. So the folder has to answer first.
  await requireAnswer(filesRootOfDoctor(doctor));
  const absent = listStoredDocuments(databaseOf(doctor), doctor).filter(({ path }) => !existsSync(path));
  const places = await Promise.all(
    (await findRoots(secretPublicKey, folder)).map(async (root) => {
      // A failed listing becomes null, which keeps one dead place from ending the whole search.
      const listed = await openSpace(root, secretPublicKey)
        .listDocuments()
        .catch(() => null);
      // A place that doesn't answer may still have them, unlike one that is known to have none.
      return { root, found: listed ? absent.filter(({ uuid }) => listed.has(uuid)).length : 0.5 };
    }),
  );
  // If three places score 12, 0 and 0.5, the order is 12, 0.5, 0 and the first wins. The refusal
  // is for an empty list of places only: it tests the place and not its root, because a root of
  // null is a valid answer.
  return (places.sort((a, b) => b.found - a.found)[0] ?? refuse('backup_missing')).root;
}

async function findBackups(secretPublicKey: string, folder?: string) {
  const roots = await findRoots(secretPublicKey, folder);
  // A place that fails is noted here with its code and yields no list, so the others still show
  // their backups.
  const failed: { root: string | null; code: string }[] = [];
  const lists = await Promise.all(
    roots.map((root) =>
      openSpace(root, secretPublicKey)
        .listBackups()
        .then(
          (entries) => entries.map((entry) => ({ ...entry, root })),
          (error) => void failed.push({ root, code: codeOf(error) }),
        ),
    ),
  );
  // Newest first, across all places. The same backup in two places appears twice, each time with
  // its own root.
  return {
    failed,
    all: lists.flatMap((list) => list ?? []).sort((a, b) => b.createdAt.localeCompare(a.createdAt)),
  };
}

async function listPage(
  secret: string,
  { offset, limit }: { offset: number; limit: number },
  folder?: string,
) {
  const { all, failed } = await findBackups((await keysOf(secret)).secretPublicKey, folder);
  // Each page searches all places again and is cut out afterwards. With 23 backups, offset 20 and
  // limit 10 give 3 items and a total of 23.
  return { items: all.slice(offset, offset + limit), total: all.length, failed };
}

async function restore(call: Call, action: string, order: Omit<RestoreOrder, 'keys'>) {
  // Refused before any key is derived or anything is staged.
  if (!call.isAtServer) refuse('Database restore requires the computer that holds the database');
  const { doctor, id, secret } = order;
  // The log entry comes after staging, so a restore that fails here isn't logged as done.
  await stageDatabaseRestore({ ...order, keys: await keysOf(secret) });
  await writeActivityLog(action, doctor, call.user?.userId ?? null, 'backup', {
    backupId: id,
    doctorCode: doctor,
  });
  // If the application can't restart itself, the answer says so, and the staged database waits for
  // the next start.
  const isRestarting = canRestart();
  // Once this answer has reached the window.
  if (isRestarting) setTimeout(restartApplication, 1000);
  return { success: true, isRestarting };
}

/**
 * Null means that no restore is registered: none was begun or resumed since the start, or it was
 * cancelled.
 */
const statusOf = (doctor: DoctorCode) => filesRestores.get(doctor)?.status ?? null;

/** A restore must work where no account can be opened: on a new computer, or beside a damaged database. */
export const restoreOperations = {
  'list-backups-by-seed': operation('POST settings/remote-backups/by-seed', {
    needs: 'first-start',
    seconds: 120,
    input: { seed, ...paging, folder: shortText.optional() },
    paths: [['folder']],
    run({ seed, folder, ...page }, call) {
      // No doctor is named in this call, so only the folder can be out of reach.
      checkReach(call, null, folder);
      return listPage(seed, page, folder);
    },
  }),

  'list-own-backups': operation('GET settings/remote-backups', {
    needs: 'settings.access',
    reads: 'backups',
    seconds: 120,
    input: paging,
    // There is no folder to choose here, so the search covers the drives, the backups folders and
    // the remote service if it is set up.
    run: async (page, call) => listPage(await ensureRecoveryPhrase(call), page),
  }),

  'restore-backup-by-seed': operation('POST settings/remote-backups/restore-by-seed', {
    needs: 'first-start',
    input: { seed, ...chosenBackup, doctorCode, doctorName: shortText.trim().min(1) },
    paths: [['root']],
    // The doctor comes from the input, since no account need be open. His name is required here,
    // while the call for one's own backup passes null.
    run: ({ seed, doctorCode, ...chosen }, call) =>
      restore(call, 'backup.remote.restoreBySeed', { ...chosen, doctor: doctorCode, secret: seed }),
  }),

  'restore-own-backup': operation('POST settings/remote-backups/restore', {
    needs: 'settings.access',
    input: chosenBackup,
    run: async (chosen, call) =>
      restore(call, 'backup.remote.restore', {
        ...chosen,
        doctor: call.doctor,
        doctorName: null,
        secret: await ensureRecoveryPhrase(call),
      }),
  }),

  'choose-backup-folder': operation('desktop', {
    needs: 'first-start',
    run: () => desktop().dialogs.folder({}),
  }),

  'restore-files-by-seed': operation('POST settings/remote-backups/files/restore-by-seed', {
    needs: 'first-start',
    seconds: 120,
    input: { seed, doctorCode, folder: shortText.optional() },
    paths: [['folder']],
    async run({ seed, doctorCode, folder }, call) {
      // Checked before the search, which would otherwise read the named folder on behalf of
      // another workstation.
      checkReach(call, doctorCode, folder);
      const keys = await keysOf(seed);
      const root = await findDocumentsRoot(doctorCode, keys.secretPublicKey, folder);
      // The answer is the status right after the start; the restore itself goes on in the
      // background.
      return startFilesRestore(doctorCode, keys, root).status;
    },
  }),

  'get-files-restore-status': operation('POST settings/remote-backups/files/restore-status', {
    needs: 'start-page',
    reads: 'filesRestore',
    input: { doctorCode, includeRestoreNotice: flag.optional() },
    run({ doctorCode, includeRestoreNotice }, call) {
      checkReach(call, doctorCode);
      const status = statusOf(doctorCode);
      // The answer has two shapes: the bare status, or an object around it with cancelledRestore.
      // The second comes only if the caller asked for the notice and a restore for this doctor has
      // failed.
      return includeRestoreNotice && failedRestores.has(doctorCode)
        ? { status, cancelledRestore: true }
        : status;
    },
  }),

  'retry-files-restore': operation('POST settings/remote-backups/files/restore-retry', {
    needs: 'first-start',
    input: { doctorCode },
    run({ doctorCode }, call) {
      checkReach(call, doctorCode);
      // Runs the registered restore again with its own job, keys and root. Without one nothing
      // happens and the answer is null. The run isn't awaited, so its outcome has to be read from
      // the status later.
      void filesRestores.get(doctorCode)?.run();
      return statusOf(doctorCode);
    },
  }),

  'cancel-files-restore': operation('POST settings/remote-backups/files/restore-cancel', {
    needs: 'first-start',
    input: { doctorCode },
    run({ doctorCode }, call) {
      checkReach(call, doctorCode);
      // The promise is handed on, so the window gets its answer once the restore has stopped.
      return cancelFilesRestore(doctorCode);
    },
  }),
};
