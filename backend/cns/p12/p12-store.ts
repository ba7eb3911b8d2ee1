/*
 * Keeps the doctor's two PKCS#12 files and their pass phrases as one sealed setting, with the
 * expiry dates unsealed beside them. Saving opens both files first, and takes the dates from the
 * certificates found inside. Whoever needs the files unseals them, while the list of certificates
 * is made from the dates alone.
 */
import { X509Certificate } from 'node:crypto';
import { z } from 'zod';
import { isSealedElsewhere, seal, unseal } from '../../core/data/sealed.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { readJsonSetting, writeSetting } from '../../db/settings.ts';
import { openPkcs12 } from '../../doctors/doctors.ts';

/** The doctor's two PKCS#12 files for the eConnector. They never leave the back end. */
export interface EconnectorSaasP12Settings {
  p12AuthBase64: string;
  p12AuthPassword: string;
  p12SignBase64: string;
  p12SignPassword: string;
}

const KEY = 'econnectorSaasP12Settings';
const EXPIRING_DAYS = 30;
const stored = z.object({
  /** The settings as JSON. */
  sealed: z.string(),
  notAfter: z.object({ auth: z.string(), sign: z.string() }),
});
/**
 * A missing setting and one of another shape both give undefined, so callers treat either as
 * nothing stored.
 */
const read = (db: Database) => stored.safeParse(readJsonSetting(db, KEY)).data;

export const hasEconnectorSaasP12Settings = (db: Database): boolean => Boolean(read(db));

/** Returns the unsealed files and pass phrases, or null if there are none. */
export function getEconnectorSaasP12Settings(db: Database): EconnectorSaasP12Settings | null {
  const setting = read(db);
  try {
    return setting ? JSON.parse(unseal(setting.sealed)) : null;
  } catch (error) {
    // A setting sealed elsewhere becomes a refusal that the user can be told about; other errors
    // pass unchanged.
    throw isSealedElsewhere(error) ? new Refusal('p12_not_readable_here') : error;
  }
}

/** Stores both files once each has opened with its pass phrase. */
export async function saveEconnectorSaasP12Settings(
  { db, doctor }: DoctorData,
  settings: EconnectorSaasP12Settings,
): Promise<void> {
  // Both files are opened before the write below, so a refusal leaves the earlier setting as it
  // was.
  const notAfter = {
    auth: await validUntil('auth', settings.p12AuthBase64, settings.p12AuthPassword),
    sign: await validUntil('sign', settings.p12SignBase64, settings.p12SignPassword),
  };
  const sealed = seal(JSON.stringify(settings));
  writeSetting(db, doctor, KEY, JSON.stringify({ sealed, notAfter }));
}

export function listEconnectorCertificates(db: Database) {
  return Object.entries(read(db)?.notAfter ?? {}).map(([kind, notAfter]) => {
    const left = Date.parse(notAfter) - Date.now();
    // Rounds down, so 36 hours left count as 1 day, and a certificate that ran out an hour ago has
    // -1. `expired` therefore looks at the milliseconds.
    const daysLeft = Math.floor(left / 86_400_000);
    const expired = left <= 0;
    const expiringSoon = !expired && daysLeft < EXPIRING_DAYS;
    return { kind: kind as 'auth' | 'sign', notAfter, expired, expiringSoon, daysLeft };
  });
}

async function validUntil(kind: 'auth' | 'sign', base64: string, password: string): Promise<string> {
  try {
    const { cert } = await openPkcs12(Buffer.from(base64, 'base64'), password);
    return new Date(new X509Certificate(Buffer.from(cert, 'base64')).validTo).toISOString();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    // Only a wrong pass phrase gets a code of its own for each file; other refusals keep their
    // code, and `kind` in the detail tells which file it was.
    const code = error.code === 'pkcs12_password' ? (`p12_${kind}_password` as const) : error.code;
    return refuse(code, { ...error.detail, kind });
  }
}
