import { Refusal, refuse } from '../../core/refusal.ts';

/** Says which file couldn't be read, or that the disk is full. Anything else is a fault of ours. */
export function refuseUnreadable(error: unknown, path: string): never {
  if (error instanceof Refusal) throw error;
  const { code: given, path: file = path } = error as NodeJS.ErrnoException;
  // That of a cancelled reading is a number.
  const code = String(given ?? '');
  if (code === 'ENOSPC' || code.startsWith('SQLITE_FULL')) refuse('disk_full');
  if (/^(ENOENT|ENOTDIR|EACCES|EPERM|EIO|ENXIO|ENODEV|ESTALE|EBUSY|ETIMEDOUT)$/.test(code))
    refuse('import_unreadable', { file });
  throw error;
}
