/*
 * Turns whatever an export or import threw into a refusal with a code of its own, chosen by error
 * code and direction.
 */
import { Refusal, type RefusalCode, refuse } from '../core/refusal.ts';

const ofDisks: [RegExp, RefusalCode][] = [
  [/^(ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/, 'disk_full'],
  [/^(EIO|ENOENT|ENODEV|ENXIO|ENOTDIR|ETIMEDOUT)$/, 'exchange_drive_gone'],
];
/**
 * The same error can differ by direction: EACCES is exchange_not_writable for an export, but falls
 * through to importFailed for an import.
 */
const known: Record<'export' | 'import', [RegExp, RefusalCode][]> = {
  export: [
    ...ofDisks,
    [/^EFBIG$/, 'exchange_file_too_large'],
    [/^(EACCES|EPERM|EROFS)$/, 'exchange_not_writable'],
    [/^SQLITE_(NOTADB|CORRUPT.*)$/, 'database_damaged'],
  ],
  import: [
    ...ofDisks,
    [/^NOT_A_PACKAGE$/, 'notAPackage'],
    [/^UNSUPPORTED_VERSION$/, 'unsupportedVersion'],
    [/^WRONG_PASSWORD_OR_CORRUPT$/, 'wrongPackagePassword'],
  ],
};

/** Says why an export or import failed. Nothing was changed. */
export function refuseFailure(error: unknown, direction: 'export' | 'import'): never {
  // Already has its reason, so it passes unchanged and unlogged.
  if (error instanceof Refusal) throw error;
  console.error(`data-exchange ${direction} failed`, error);
  const { code, message } = error as NodeJS.ErrnoException;
  // An error without a code is tested as the text undefined, which matches no pattern.
  const reason = known[direction].find(([pattern]) => pattern.test(String(code)))?.[1];
  return refuse(reason ?? `${direction}Failed`, { reason: message });
}
