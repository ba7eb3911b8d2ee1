import type { DoctorCode } from '../data/doctor-code.ts';
import { writeActivityLog } from './activity-log.ts';

const MINUTE = 60_000;
const MOST_PER_MINUTE = 20;
const LONGEST_TEXT = 200;

interface RefusedAccess extends Record<string, unknown> {
  authError: string;
  /** Null for a window of this computer. */
  remoteAddress: string | null;
}

const rates = new Map<string, { since: number; logged: number; skipped: number }>();

/**
 * Logs a refused access in the doctor's activity log. Strangers must not be able to fill the disk, so texts are cut
 * and each address is throttled. The next entry that is written says how many were skipped.
 */
export async function logRefusedAccess(
  doctor: DoctorCode,
  userId: number | null,
  details: RefusedAccess,
): Promise<void> {
  const key = `${doctor} ${details.remoteAddress} ${details.authError}`;
  const rate = rates.get(key) ?? { since: 0, logged: 0, skipped: 0 };
  rates.set(key, rate);
  if (Date.now() - rate.since >= MINUTE) Object.assign(rate, { since: Date.now(), logged: 0 });
  if (rate.logged >= MOST_PER_MINUTE) {
    rate.skipped++;
    return;
  }
  const cut = Object.entries(details).map(([name, value]) => [
    name,
    typeof value === 'string' ? value.slice(0, LONGEST_TEXT) : value,
  ]);
  const entry = { ...Object.fromEntries(cut), skippedBefore: rate.skipped || undefined };
  Object.assign(rate, { logged: rate.logged + 1, skipped: 0 });
  await writeActivityLog('unauthorizedAccessAttempt', doctor, userId, 'access', entry);
}
