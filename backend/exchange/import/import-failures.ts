/*
 * Turns whatever an import threw into a refusal: a Refusal passes through as it is, any other
 * error is logged and its code matched against a table of patterns.
 */
import { Refusal, type RefusalCode, refuse } from '../../core/refusal.ts';

const known: [RegExp, RefusalCode][] = [
  [/^NOT_A_PACKAGE$/, 'notAPackage'],
  [/^UNSUPPORTED_VERSION$/, 'unsupportedVersion'],
  [/^WRONG_PASSWORD_OR_CORRUPT$/, 'wrongPackagePassword'],
  [/^(ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/, 'disk_full'],
  [/^(EIO|ENOENT|ENODEV|ENXIO|ENOTDIR|ETIMEDOUT)$/, 'exchange_drive_gone'],
];

/** Says why an import failed. Nothing was changed. */
export function refuseImportFailure(error: unknown): never {
  if (error instanceof Refusal) throw error;
  console.error('data-exchange import failed', error);
  const { code, message } = error as NodeJS.ErrnoException;
  // Without a code, "undefined" is tested, which matches no pattern and gives importFailed.
  return refuse(known.find(([pattern]) => pattern.test(String(code)))?.[1] ?? 'importFailed', {
    reason: message,
  });
}
