import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { connect, loginOf } from './connect.ts';
import { problemOf } from './run.ts';
import { TransportError } from './transport.ts';

export interface ConnectionTest {
  /** The server has answered, and has accepted user name and password. */
  server: boolean;
  credentials: boolean;
  error: string | null;
  /** The fingerprint of the server's key, for the user to confirm. */
  key?: string;
}

export async function testConnection(here: DoctorData, trustedKey?: string): Promise<ConnectionTest> {
  const { db, doctor } = here;
  try {
    const login = loginOf(db);
    if (!login) return { server: false, credentials: false, error: 'notConfigured' };
    const transport = await connect({ ...login, trustedKey: trustedKey ?? login.trustedKey });
    transport.close();
    // Only a key with which the server has accepted the password is kept.
    if (trustedKey) {
      db.run`UPDATE healthnet_connections SET trusted_key = ${trustedKey} WHERE id = 1`;
      announce('healthnet', doctor);
    }
    return { server: true, credentials: true, error: null };
  } catch (error) {
    const problem = problemOf(error);
    return {
      server: ['credentials', 'keyUnknown', 'keyChanged', 'directory'].includes(problem),
      credentials: problem === 'directory',
      error: problem,
      key: error instanceof TransportError ? error.key : undefined,
    };
  }
}
