import { setTimeout as wait } from 'node:timers/promises';
import { areColleagues, practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorClientToken,
  getIsRemovedAtServer,
  getServerComputer,
  heldDoctors,
  knownDoctors,
  setIsDoctorArchived,
  setIsRemovedAtServer,
} from '../core/data/installation.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { onChange } from '../core/events.ts';
import type { Call, Caller, OfPractice } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { isServerAway } from '../network/practice-client.ts';
import { serverOperations } from '../server/operations.ts';

/** Calls an operation at every doctor of the practice in parallel, each with the caller's password there. */
export function ofPractice(
  { doctor: own, others, address }: Caller,
  { ask, passwordAt }: Pick<Call, 'ask' | 'passwordAt'>,
): Call['ofPractice'] {
  return async (operation, input, { colleaguesOnly = false, patienceMs } = {}) => {
    const served = knownDoctors().filter((doctor) => !getIsRemovedAtServer(doctor));
    const known = others?.doctors ?? [...served, ...heldDoctors()];
    const colleagues = own ? known.filter((doctor) => areColleagues(doctor, own)) : practiceOf(known);
    const doctors = new Set([...(own ? [own] : []), ...colleagues]);
    if (own && colleaguesOnly) doctors.delete(own);
    const outcome: OfPractice<Awaited<ReturnType<typeof operation.run>>> = { answers: [], failed: [] };
    const askOne = async (doctor: DoctorCode) => {
      if (doctor !== own && isServerAway(doctor)) return { doctor, code: 'server_unreachable' };
      const password = await passwordAt(doctor);
      const key = `${address}/${doctor}`;
      if (isStranger(key, password)) return { doctor, code: 'invalid_user_password' };
      const current = strangers;
      try {
        return { doctor, answer: await ask(operation, input, doctor, password) };
      } catch (error) {
        if (!(error instanceof Refusal)) console.error(`Doctor ${doctor} could not be asked:`, error);
        const code = error instanceof Refusal ? error.code : 'fault';
        if (ofStrangers.includes(code)) current.set(key, { password, since: Date.now() });
        return { doctor, code };
      }
    };
    const askInTime = (doctor: DoctorCode) => {
      const late = { doctor, code: 'server_unreachable' };
      return Promise.race([askOne(doctor), wait(patienceMs, late, { ref: false })]);
    };
    const asking = [...doctors].map((doctor) =>
      patienceMs && own && doctor !== own ? askInTime(doctor) : askOne(doctor),
    );
    for (const one of await Promise.all(asking)) {
      if (one.code !== undefined) outcome.failed.push(one);
      else outcome.answers.push(one);
    }
    const removed = await findRemoved(own, outcome, ask);
    return { ...outcome, failed: outcome.failed.filter(({ doctor }) => !removed.includes(doctor)) };
  };
}

/**
 * A workstation goes on knowing a doctor who was removed from the practice. Only the computer that served him can tell that,
 * through a colleague who is still there; whoever else is silent is named. From then on he is listed with the archived ones.
 */
async function findRemoved(
  own: DoctorCode | null,
  { answers, failed }: OfPractice<unknown>,
  ask: Call['ask'],
): Promise<DoctorCode[]> {
  // Asking somebody who is silent himself would only double the wait.
  const isOwnThere = own && !failed.some(({ doctor }) => doctor === own);
  const present = [...(isOwnThere ? [own] : []), ...answers.map(({ doctor }) => doctor)];
  const isRemoved = async (doctor: DoctorCode) => {
    const [computer, password] = [getServerComputer(doctor), getDoctorClientToken(doctor)];
    const beside = present.find((each) => !computer || getServerComputer(each) === computer);
    if (!beside || !password) return false;
    const removed = await ask(serverOperations['get-removed-doctors'], {}, beside).catch(() => null);
    return removed?.includes(sha256Hex(password)) ?? false;
  };
  const silent = failed.filter(({ doctor, code }) => doctor !== own && code === 'server_unreachable');
  const outcomes = await Promise.all(silent.map(({ doctor }) => isRemoved(doctor)));
  const removed = silent.filter((_, index) => outcomes[index]).map(({ doctor }) => doctor);
  for (const doctor of removed) {
    setIsRemovedAtServer(true, doctor);
    setIsDoctorArchived(true, doctor);
  }
  return removed;
}

const ofStrangers = ['invalid_user_password', 'target_doctor_unauthorized'];
/**
 * Caches recently refused passwords: retrying them at every keystroke would trigger the rate limiter. The cache is per
 * workstation, because the fault may be that workstation's token.
 */
let strangers = new Map<string, { password: string | null; since: number }>();
const MINUTE = 60_000;
// A refused password may be right from now on. A refusal that is still on its way goes into the old map.
onChange(({ kind }) => {
  if (kind === 'users') strangers = new Map();
});

function isStranger(key: string, password: string | null): boolean {
  const stranger = strangers.get(key);
  return stranger?.password === password && Date.now() - stranger.since < 5 * MINUTE;
}
