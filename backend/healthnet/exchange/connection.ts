import type { HealthNetConnection } from '#shared/healthnet/records.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { hasSecret, seal } from '../../core/data/sealed.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { providerCode } from '../records/people.ts';
import { parseHealthNetServer } from './address.ts';

export interface ConnectionRow {
  server: string | null;
  username: string | null;
  password: Uint8Array | string | null;
  association_code: string | null;
  last_ok_at: string | null;
  last_error: string | null;
  /** The fingerprint of the host key or certificate that the user has confirmed. */
  trusted_key: string | null;
}

export const connectionRow = (db: Database): ConnectionRow | undefined =>
  db.get<ConnectionRow>`SELECT * FROM healthnet_connections WHERE id = 1`;

export function readConnection(db: Database): HealthNetConnection {
  const row = connectionRow(db);
  return {
    server: row?.server ?? '',
    username: row?.username ?? '',
    associationCode: row?.association_code ?? '',
    hasPassword: hasSecret(sealedPassword(row)),
    lastOkAt: row?.last_ok_at ?? null,
    lastError: row?.last_error ?? null,
  };
}

/** The column may hold the sealed text as bytes. */
export const sealedPassword = (row: ConnectionRow | undefined): string | null =>
  row?.password
    ? typeof row.password === 'string'
      ? row.password
      : Buffer.from(row.password).toString()
    : null;

interface ConnectionInput {
  server: string;
  username: string;
  associationCode: string;
  password: string;
}

export function saveHealthNetConnection(here: DoctorData, typed: ConnectionInput): HealthNetConnection {
  const { db, doctor } = here;
  const server = typed.server.trim().slice(0, 300);
  const username = typed.username.trim().slice(0, 200);
  const associationCode = typed.associationCode.replace(/\D/g, '').slice(0, 8) || null;
  if (isAssociationShared(doctor, associationCode)) refuseHealthNet('associationShared');
  const sealed = typed.password ? seal(typed.password) : null;
  return db.transaction(() => {
    const before = connectionRow(db);
    const isSameHost = hostOf(before?.server) === hostOf(server);
    // The stored password must never go to another server than the one for which it was typed.
    const password = sealed ?? (isSameHost ? sealedPassword(before) : null);
    db.run`
      INSERT INTO healthnet_connections (id, server, username, password, association_code, trusted_key, updated_at)
      VALUES (1, ${server}, ${username}, ${password}, ${associationCode}, NULL, datetime('now'))
      ON CONFLICT DO UPDATE SET server = excluded.server, username = excluded.username, password = excluded.password,
        association_code = excluded.association_code, trusted_key = iif(${isSameHost}, trusted_key, NULL),
        updated_at = excluded.updated_at`;
    announce('healthnet', doctor);
    return readConnection(db);
  });
}

/** Protocol, host and port; an address that can't be read is its own. */
function hostOf(server: string | null | undefined): string {
  if (!server?.trim()) return '';
  try {
    const { protocol, host, port } = parseHealthNetServer(server);
    return `${protocol}://${host}:${port}`;
  } catch {
    return server;
  }
}

/**
 * Another doctor of this installation sends under the same association. Both would name their files and number their
 * memos alike, and each would book the other's payments.
 */
export function isAssociationShared(doctor: DoctorCode, associationCode: string | null): boolean {
  if (!associationCode) return false;
  return otherDoctors(doctor).some(({ db }) => connectionRow(db)?.association_code === associationCode);
}

/** The code under which this practice's files are sent. */
export const billerCodeOf = (db: Database): string => connectionRow(db)?.association_code || providerCode(db);
