import { freeBytesAt } from '../../core/files/free-space.ts';
import { refuse } from '../../core/refusal.ts';

/** What must stay free on the disk of the databases, however much an export unpacks to. */
const FREE_BYTES = 2 * 1024 ** 3;

export function requireRoom(folder: string, bytes = 0): void {
  const [needed, free] = [bytes + FREE_BYTES, freeBytesAt(folder)];
  if (free < needed) refuse('import_disk_short', { disk: folder, ...inGigabytes(needed, free) });
}

/** Rounded so that whoever frees what is missing has enough. */
export const inGigabytes = (needed: number, free: number) => ({
  needed: Math.ceil(needed / 1024 ** 3),
  free: Math.floor(free / 1024 ** 3),
});
