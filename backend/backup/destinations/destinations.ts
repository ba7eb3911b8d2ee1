import { folderSpace } from './folder.ts';
import { remoteSpace } from './remote.ts';
import type { BackupSpace } from './space.ts';

/** A folder or drive by its path, or the remote service for null. */
export const openSpace = (root: string | null, secretPublicKey: string): BackupSpace =>
  root === null ? remoteSpace(secretPublicKey) : folderSpace(root, secretPublicKey);
