import { generateKeyPairSync } from 'node:crypto';
import { z } from 'zod';
import { filled, oneOf } from '../core/calls/fields.ts';
import { type Call, operation } from '../core/operation.ts';
import { getEsanteAuthState } from '../esante/operations.ts';
import { open, seal } from '../online/online.ts';
import { isSafeForPassword } from './addresses.ts';
import type { Credentials } from './sign-in.ts';

const credentials = z.object({ username: z.string(), password: z.string() });

/** The doctor's eHealth name and password, for the back end of the computer where he signs in. */
export const credentialsOperation = operation('GET esante/sign-in', {
  needs: 'patients.profile',
  input: {
    /** The portals' pages, or the services of this program; the doctor allows each on its own. */
    use: oneOf('portal', 'services'),
    /** An X25519 key in base64, for this answer only. Nobody else can read it on its way. */
    publicKey: filled,
  },
  run({ use, publicKey }, { db }) {
    const { auto, autoPortal, username, password } = getEsanteAuthState(db);
    if (!(use === 'portal' ? autoPortal : auto) || !username || !password) return { sealed: null };
    return { sealed: seal(Buffer.from(JSON.stringify({ username, password })), publicKey) };
  },
});

/** Without readable credentials, the doctor signs in by hand. */
export async function readCredentials(call: Call, use: 'portal' | 'services'): Promise<Credentials | null> {
  if (!isSafeForPassword()) return null;
  const { publicKey, privateKey } = generateKeyPairSync('x25519');
  const raw = (key: typeof publicKey, field: 'x' | 'd') =>
    Buffer.from(key.export({ format: 'jwk' })[field]!, 'base64url').toString('base64');
  try {
    const { sealed } = await call.ask(credentialsOperation, { use, publicKey: raw(publicKey, 'x') });
    if (!sealed) return null;
    return credentials.parse(JSON.parse(String(open(sealed, raw(privateKey, 'd')).plaintext)));
  } catch (error) {
    console.warn('[esante] the sign-in data could not be read:', (error as Error).name);
    return null;
  }
}

/** Only a matricule of 13 digits can get its code by e-mail. */
export function forCode(given: Credentials | null): Credentials | null {
  const username = given?.username.replace(/\s/g, '') ?? '';
  return given?.password && /^\d{13}$/.test(username) ? { username, password: given.password } : null;
}
