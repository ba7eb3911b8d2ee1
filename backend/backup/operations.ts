/*
 * Maps the backup settings' routes to handlers, each declared with the permission it needs and,
 * for most reads, the data it depends on. The handlers hold little logic: they pass on to the
 * settings, the runs and the drive list. Whatever reveals or replaces a secret is built by
 * `secretOperation`, and every switch change goes through `changeSwitch`. Notices that a user can
 * close are settings that the closing route sets to null.
 */
import type { z } from 'zod';
import { BACKUP_PASSWORD_LENGTH, normalizeSecret } from '#shared/backup.ts';
import { isDpaAccepted } from '../agreements/agreements.ts';
import { upcomingInvoiceNumber } from '../billing/billing.ts';
import { flag, oneOf, shortText } from '../core/calls/fields.ts';
import { requirePermission } from '../core/calls/permission.ts';
import { practiceOf } from '../core/data/demo-practice.ts';
import { getBackupsPath, heldDoctors } from '../core/data/installation.ts';
import { type Call, type HttpRoute, type Operation, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { UNKNOWN_SINCE } from '../db/take-over.ts';
import { isServiceSetUp } from '../network/services.ts';
import { listUsers } from '../users/users.ts';
import { listBackupDrives } from './drives.ts';
import { checkRecoveryPhrase, newRecoveryPhrase } from './keys.ts';
import { LATER_TEXTS, readLaterTexts } from './restore/later-texts.ts';
import { backUp, backupStatuses } from './runs.ts';
import {
  backupPassword,
  ensureRecoveryPhrase,
  isOn,
  PHRASE_SHOWN,
  recoveryPhrase,
  type SwitchName,
  setSwitch,
  switchNames,
} from './settings.ts';

const needs = 'settings.access';

/** Whoever knows or chooses a backup's secret can read every record in it. */
const secretOperation = <Answer, Shape extends z.ZodRawShape>(
  route: HttpRoute,
  { run, ...declaration }: Omit<Parameters<typeof operation<Answer, Shape>>[1], 'needs'>,
): Operation<Shape, Answer> =>
  operation(route, {
    ...declaration,
    needs,
    // The second permission is checked before the handler, so a refused call neither reads nor
    // writes a secret. `needs` is left out of the accepted declaration, so no caller can choose a
    // weaker one.
    run(input, call) {
      requirePermission(call, 'patients.profile');
      return run(input, call);
    },
  });

const readSwitch = (path: string, name: SwitchName) =>
  operation(`GET settings/${path}`, { needs: 'user', reads: 'settings', run: (_, { db }) => isOn(db, name) });

function changeSwitch(call: Call, name: SwitchName, value: boolean): void {
  // Only switching on needs the agreement; switching off is possible without it. The prefix covers
  // `isSendBackups` and `isSendBackupsV2` but not `isFlashDriveBackupsEnabled`, so the name of a
  // new switch decides whether this rule applies to it.
  if (value && name.startsWith('isSend') && !isDpaAccepted(call.db)) refuse('dpa_not_accepted');
  setSwitch(call, name, value);
}

export const backupOperations = {
  'get-backup-overview': operation('GET settings/backups', {
    needs,
    reads: ['backups', 'settings', 'agreements'],
    run: (_, call) => ({
      destinations: backupStatuses(call),
      switches: Object.fromEntries(switchNames.map((name) => [name, isOn(call.db, name)])) as Record<
        SwitchName,
        boolean
      >,
      folder: getBackupsPath(call.doctor),
      hasRemoteService: isServiceSetUp('remoteBackup'),
      isDpaAccepted: isDpaAccepted(call.db),
      laterTexts: readLaterTexts(call.db),
    }),
  }),

  'close-later-texts': operation('DELETE settings/backups/later-texts', {
    needs,
    run: (_, { db, doctor }) => writeSetting(db, doctor, LATER_TEXTS, null),
  }),

  /** Why nothing can be saved for now, or that the database is damaged. */
  'get-database-problem': operation('GET settings/database/problem', {
    needs: 'user',
    reads: 'databases',
    // Without a problem, the empty value itself is the answer. Otherwise only the code and
    // `savedAs` leave the server, not the rest of the detail.
    run: (_, { db: { problem } }) =>
      problem && { code: problem.code, savedAs: problem.detail.savedAs as string | undefined },
  }),

  /** What to check where an older copy has taken the database's place, and nobody knows what was written since. */
  'get-older-copy': operation('GET settings/database/older-copy', {
    needs: 'admin',
    reads: ['settings', 'users', 'invoices', 'doctors'],
    run(_, { db }) {
      // Three cases are told apart: null means there is nothing to check and answers false, an
      // empty value means that the date is unknown and becomes `since: null`, and anything else is
      // passed on as it is.
      const since = readSetting(db, UNKNOWN_SINCE);
      return (
        since !== null && {
          /** Null if nobody knows. */
          since: since || null,
          nextInvoice: upcomingInvoiceNumber(db),
          people: listUsers(db).map(({ name }) => name),
          /** Whoever first noted a shared patient's allergies has them in his own database. */
          isAlone: practiceOf(heldDoctors()).length < 2,
        }
      );
    },
  }),

  'close-older-copy': operation('DELETE settings/database/older-copy', {
    needs: 'admin',
    run: (_, { db, doctor }) => writeSetting(db, doctor, UNKNOWN_SINCE, null),
  }),

  /** What everybody is warned of. */
  'get-backup-alerts': operation('GET settings/backups/alerts', {
    needs: 'user',
    reads: ['backups', 'settings'],
    async run(_, { db, doctor }) {
      // Drives matter here only while `isSendBackupsV2` is off. With both switches on, a missing
      // drive raises no alert, and the drives aren't even listed.
      const reliesOnDrives = isOn(db, 'isFlashDriveBackupsEnabled') && !isOn(db, 'isSendBackupsV2');
      // A destination that is switched off can't raise an alert, even if its last error is still
      // recorded. A missing drive and a silent disk have flags of their own and are left out of
      // `isFailing`: the error "disk_silent" gives `isDiskSilent` alone. A run without an error
      // still sets that flag if it counted silent documents.
      const statuses = backupStatuses({ db, doctor }).filter((status) => status.isOn);
      return {
        lacksDrive: reliesOnDrives && (await listBackupDrives(doctor)) === null,
        isFailing: statuses.some(
          ({ error }) => error && error !== 'backup_drive_missing' && error !== 'disk_silent',
        ),
        isDiskSilent: statuses.some(
          ({ error, silentDocuments }) => error === 'disk_silent' || !!silentDocuments,
        ),
        hasRemoteService: isServiceSetUp('remoteBackup'),
        isPhraseUnseen: recoveryPhrase.state(db) !== 'unset' && !readSetting(db, PHRASE_SHOWN),
      };
    },
  }),

  'set-backup-switch': operation('PUT settings/backups/:name', {
    needs,
    input: { name: oneOf(...switchNames), value: flag },
    run: ({ name, value }, call) => changeSwitch(call, name, value),
  }),

  'back-up-now': operation('POST settings/backups/run', {
    needs,
    seconds: 3600,
    // The statuses are read after the run has ended, so the answer shows its result. If `backUp`
    // rejects, the caller gets that error and no statuses.
    async run(_, call) {
      await backUp(call.doctor, 'full');
      return backupStatuses(call);
    },
  }),

  'get-drives-for-backup': operation('GET system/drives-for-backup', {
    needs: 'user',
    run: (_, { doctor }) => listBackupDrives(doctor),
  }),
  'get-flash-drive-backups': readSwitch('flash-drive-backups', 'isFlashDriveBackupsEnabled'),
  'get-send-backups-v2': readSwitch('send-backups-v2', 'isSendBackupsV2'),
  'get-send-backups': readSwitch('send-backups', 'isSendBackups'),
  'set-send-backups': operation('POST settings/send-backups', {
    needs,
    input: { value: flag },
    // Uses the same function as `set-backup-switch`, so both routes keep the rule about the
    // agreement.
    run: ({ value }, call) => changeSwitch(call, 'isSendBackups', value),
  }),

  'get-backup-password': secretOperation('GET settings/backup-password', {
    run: (_, { db }) => backupPassword.read(db),
  }),

  'set-backup-password': secretOperation('POST settings/backup-password', {
    input: { value: shortText.min(BACKUP_PASSWORD_LENGTH).regex(/^\S+$/) },
    // `isPhrase` takes any secret with a space for a recovery phrase. The pattern bars whitespace,
    // so a password can't be mistaken for one.
    run: ({ value }, call) => backupPassword.write(call.db, call.doctor, value),
  }),

  'show-recovery-phrase': secretOperation('POST settings/backup-seed/show', {
    async run(_, call) {
      // The phrase is marked as shown only once it exists. The mark ends the `isPhraseUnseen`
      // alert, so setting it first could silence the alert although nobody got a phrase.
      const phrase = await ensureRecoveryPhrase(call);
      writeSetting(call.db, call.doctor, PHRASE_SHOWN, 1);
      return phrase;
    },
  }),

  /** Only replaces a phrase that was sealed on another computer: by the one typed again, or by a new one. */
  'replace-recovery-phrase': secretOperation('PUT settings/backup-seed', {
    input: { seed: shortText.transform(normalizeSecret).optional() },
    async run({ seed }, call) {
      // In any other state the call does nothing and reports no error. This keeps a usable phrase
      // from being overwritten, which matters because the backup keys are derived from it.
      if (recoveryPhrase.state(call.db) !== 'sealed_elsewhere') return;
      // A mistyped phrase is refused before anything is written. An absent or empty seed skips the
      // check and leads to a new phrase below.
      if (seed) await checkRecoveryPhrase(seed);
      recoveryPhrase.write(call.db, call.doctor, seed || (await newRecoveryPhrase()));
      // Clearing the mark brings the `isPhraseUnseen` alert back until the phrase now in force has
      // been shown.
      writeSetting(call.db, call.doctor, PHRASE_SHOWN, null);
    },
  }),
};
