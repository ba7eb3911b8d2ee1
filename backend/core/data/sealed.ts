import { OtherComputerError, SilentKeyringError } from '#desktop/desktop.ts';
import { desktop } from '../processes/desktop.ts';
import { Refusal, refuse } from '../refusal.ts';

/** Encrypts a secret for storage. Only this computer and account can read it again. */
export const seal = (secret: string): string => desktop().secure.encrypt(secret);

/**
 * Decrypts a stored secret. Refuses with "sealed_elsewhere" if it must be entered again, as after a restore on another
 * computer, and with "keyring_silent" while the system's keyring doesn't answer.
 */
export function unseal(sealed: string): string {
  try {
    return desktop().secure.decrypt(sealed);
  } catch (error) {
    if (error instanceof SilentKeyringError) refuse('keyring_silent');
    if (!(error instanceof OtherComputerError))
      console.error('[sealed] a stored secret is not readable:', (error as Error).message);
    return refuse('sealed_elsewhere');
  }
}

export const isSealedElsewhere = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'sealed_elsewhere';

export const isKeyringSilent = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'keyring_silent';

export type SealedState = 'unset' | 'readable' | 'sealed_elsewhere' | 'keyring_silent';

/** For screens and lists, which must not see the secret. */
export function sealedState(sealed: string | null | undefined): SealedState {
  if (!sealed) return 'unset';
  try {
    unseal(sealed);
    return 'readable';
  } catch (error) {
    return isSealedElsewhere(error) ? 'sealed_elsewhere' : 'keyring_silent';
  }
}

/** False if there is no secret, or it must be entered again. A keyring that is silent right now still holds its key. */
export const hasSecret = (sealed: string | null | undefined): boolean =>
  ['readable', 'keyring_silent'].includes(sealedState(sealed));
