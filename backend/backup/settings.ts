import type { Database, DoctorData } from '../core/database.ts';
import { sealedSetting } from '../db/sealed-setting.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { newRecoveryPhrase } from './keys.ts';

export const switchNames = [
  'isFlashDriveBackupsEnabled',
  'isLocalBackupsEnabled',
  'isLocalFilesBackupsEnabled',
  'isSendBackupsV2',
  'isSendFilesBackupsV2',
  'isSendBackups',
] as const;
export type SwitchName = (typeof switchNames)[number];

export const isOn = (db: Database, name: SwitchName): boolean => Number(readSetting(db, name)) === 1;
export const setSwitch = ({ db, doctor }: DoctorData, name: SwitchName, value: boolean): void =>
  writeSetting(db, doctor, name, Number(value));

export const recoveryPhrase = sealedSetting('backupSeed');
export const backupPassword = sealedSetting('backupPassword');

/** The phrase is made at its first use. */
export async function ensureRecoveryPhrase({ db, doctor }: DoctorData): Promise<string> {
  if (recoveryPhrase.state(db) === 'unset') {
    const phrase = await newRecoveryPhrase();
    // Another call may have been quicker, and its phrase may already be on screen.
    if (recoveryPhrase.state(db) === 'unset') recoveryPhrase.write(db, doctor, phrase);
  }
  return recoveryPhrase.read(db)!;
}

/** Set once somebody has seen the phrase. Until then, nobody could restore a backup. */
export const PHRASE_SHOWN = 'isBackupSeedShown';
