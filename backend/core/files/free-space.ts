import { statfsSync } from 'node:fs';

/** How many bytes this user may still write on the disk of a file or folder. */
export function freeBytesAt(path: string): number {
  const { bavail, bsize } = statfsSync(path);
  return bavail * bsize;
}
