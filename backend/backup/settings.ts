import { OtherComputerError } from '#desktop/desktop.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { desktop } from '../core/desktop.ts';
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

export type SecretName = 'backupSeed' | 'backupPassword';

/** Throws if the secret was sealed on another computer. */
export function readSecret(db: Database, name: SecretName): string | null {
  const sealed = readSetting(db, name);
  return sealed ? desktop().secure.decrypt(sealed) : null;
}

export const saveSecret = ({ db, doctor }: DoctorData, name: SecretName, secret: string): void =>
  writeSetting(db, doctor, name, desktop().secure.encrypt(secret));

export const isSealedElsewhere = (error: unknown): boolean => error instanceof OtherComputerError;

/** The phrase is made at its first use. */
export async function ensureRecoveryPhrase(data: DoctorData): Promise<string> {
  if (!readSetting(data.db, 'backupSeed')) {
    const phrase = await newRecoveryPhrase();
    // Another call may have been quicker, and its phrase may already be on screen.
    if (!readSetting(data.db, 'backupSeed')) saveSecret(data, 'backupSeed', phrase);
  }
  return readSecret(data.db, 'backupSeed')!;
}

/** Set once somebody has seen the phrase. Until then, nobody could restore a backup. */
export const PHRASE_SHOWN = 'isBackupSeedShown';
