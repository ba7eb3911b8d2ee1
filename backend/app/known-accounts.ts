import type { DoctorCode } from '../core/data/doctor-code.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { onChange } from '../core/events.ts';

/** Short, because a change of the users may get lost with the connection. */
const KEPT_MS = 60_000;

interface Answer {
  hasAccount: boolean;
  since: number;
}
let answers = new Map<string, Answer>();
// A question that is still on its way then leaves its old answer in the old map.
onChange(({ kind }) => {
  if (kind === 'users') answers = new Map();
});

/**
 * Whether somebody at a doctor has this password. The answer is kept, because asking his server each time would double
 * the requests of a workstation.
 */
export async function hasAccountAt(
  doctor: DoctorCode,
  password: string,
  ask: () => Promise<boolean>,
): Promise<boolean> {
  const key = sha256Hex(`${doctor} ${password}`);
  const current = answers;
  const kept = current.get(key);
  if (kept && Date.now() - kept.since < KEPT_MS) return kept.hasAccount;
  const since = Date.now();
  const hasAccount = await ask();
  current.set(key, { hasAccount, since });
  return hasAccount;
}
