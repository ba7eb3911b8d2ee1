import { isSealedElsewhere, unseal } from '../../core/data/sealed.ts';
import type { Database } from '../../core/database.ts';
import { parseHealthNetServer } from './address.ts';
import { connectionRow, sealedPassword } from './connection.ts';
import { type HealthNetTransport, type Login, TransportError } from './transport.ts';

/** Signs in and opens the directory. Throws a `TransportError` that says how far it came. */
export async function connect(login: Login): Promise<HealthNetTransport> {
  if (login.address.protocol === 'sftp') return (await import('./sftp.ts')).createSftpTransport(login);
  return (await import('./ftp.ts')).createFtpTransport(login);
}

/** The doctor's own connection; without one, the server that the installation names. Null if there is none. */
export function loginOf(db: Database): Login | null {
  const row = connectionRow(db);
  const { VUZO_HEALTHNET = '', VUZO_HEALTHNET_KEY = null } = process.env;
  const server = row?.server || VUZO_HEALTHNET;
  const sealed = sealedPassword(row);
  if (!server || !row?.username || !sealed) return null;
  return {
    address: parseHealthNetServer(server),
    username: row.username,
    password: passwordOf(sealed),
    trustedKey: row.server ? row.trusted_key : (row.trusted_key ?? VUZO_HEALTHNET_KEY),
  };
}

function passwordOf(sealed: string): string {
  try {
    return unseal(sealed);
  } catch (error) {
    if (isSealedElsewhere(error)) throw new TransportError('passwordLost');
    throw error;
  }
}
