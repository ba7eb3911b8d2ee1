import { areColleagues, practiceOf } from '../core/data/demo-practice.ts';
import { heldDoctors, knownDoctors } from '../core/data/installation.ts';
import type { Call, Caller, OfPractice } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { isServerAway } from '../network/practice-client.ts';

/** Calls an operation at every doctor of the practice in parallel, each with the caller's password there. */
export function ofPractice(
  { doctor: own, others, address }: Caller,
  { ask, passwordAt }: Pick<Call, 'ask' | 'passwordAt'>,
): Call['ofPractice'] {
  return async (operation, input, { colleaguesOnly = false } = {}) => {
    const known = others?.doctors ?? [...knownDoctors(), ...heldDoctors()];
    const colleagues = own ? known.filter((doctor) => areColleagues(doctor, own)) : practiceOf(known);
    const doctors = new Set([...(own ? [own] : []), ...colleagues]);
    if (own && colleaguesOnly) doctors.delete(own);
    const outcome: OfPractice<Awaited<ReturnType<typeof operation.run>>> = { answers: [], failed: [] };
    const asking = [...doctors].map(async (doctor) => {
      if (doctor !== own && isServerAway(doctor)) return { doctor, code: 'server_unreachable' };
      const password = await passwordAt(doctor);
      const key = `${address}/${doctor}`;
      if (isStranger(key, password)) return { doctor, code: 'invalid_user_password' };
      try {
        return { doctor, answer: await ask(operation, input, doctor, password) };
      } catch (error) {
        if (!(error instanceof Refusal)) console.error(`Doctor ${doctor} could not be asked:`, error);
        const code = error instanceof Refusal ? error.code : 'fault';
        if (ofStrangers.includes(code)) strangers.set(key, { password, since: Date.now() });
        return { doctor, code };
      }
    });
    for (const one of await Promise.all(asking)) {
      if (one.code !== undefined) outcome.failed.push(one);
      else outcome.answers.push(one);
    }
    return outcome;
  };
}

const ofStrangers = ['invalid_user_password', 'target_doctor_unauthorized'];
/**
 * Caches recently refused passwords: retrying them at every keystroke would trigger the rate limiter. The cache is per
 * workstation, because the fault may be that workstation's token.
 */
const strangers = new Map<string, { password: string | null; since: number }>();
const MINUTE = 60_000;

function isStranger(key: string, password: string | null): boolean {
  const stranger = strangers.get(key);
  return stranger?.password === password && Date.now() - stranger.since < 5 * MINUTE;
}
