import type { Readable } from 'node:stream';
import type { Payload } from '../payload.ts';

export interface RemoteBackupEntry {
  /** "FOLDER/FILE". Each computer writes into a folder of its own. */
  id: string;
  createdAt: string;
  size: number;
  fileName: string;
  machineHashPrefix: string | null;
  machineUserName: string | null;
}

/** The backups of one key at one destination. A payload appears there whole or not at all. */
export interface BackupSpace {
  /** Newest first. */
  listBackups(): Promise<RemoteBackupEntry[]>;
  putBackup(id: string, payload: Payload): Promise<void>;
  getBackup(id: string): Promise<Readable | null>;
  removeBackup(id: string): Promise<void>;
  /** The sizes of the payloads by uuid, as 32 hexadecimal digits. */
  listDocuments(): Promise<Map<string, number>>;
  putDocument(uuid: string, payload: Payload): Promise<void>;
  getDocument(uuid: string, options?: { isUrgent?: boolean; signal?: AbortSignal }): Promise<Readable | null>;
}

/** Two names that can't leave their folder. */
export const isBackupId = (id: string): boolean => /^[^./\\:][^/\\:]*\/[^./\\:][^/\\:]*$/.test(id);

/** "3fa2b1c4-anna/2026-12-26T17-05-00Z.zuv" */
export const backupIdOf = (machine: string, time: Date): string =>
  `${machine}/${time.toISOString().slice(0, 19).replaceAll(':', '-')}Z.zuv`;
