import { setTimeout as wait } from 'node:timers/promises';
import { areColleagues, practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  heldDoctors,
  isDoctorArchived,
  knownDoctors,
  setIsDoctorArchived,
} from '../core/data/installation.ts';
import type { Call, Caller, OfPractice } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { doctorOperations } from '../doctors/operations.ts';
import { haveOneServer, isFrozenBeside } from '../network/discovery.ts';
import { isServerAway } from '../network/practice-client.ts';

/** Calls an operation at every doctor of the practice in parallel, each with the caller's password there. */
export function ofPractice(
  { doctor: own, others, address }: Caller,
  { ask, passwordAt }: Pick<Call, 'ask' | 'passwordAt'>,
): Call['ofPractice'] {
  return async (operation, input, { colleaguesOnly = false, patienceMs } = {}) => {
    const known = others?.doctors ?? [...knownDoctors(), ...heldDoctors()];
    const colleagues = own ? known.filter((doctor) => areColleagues(doctor, own)) : practiceOf(known);
    const doctors = new Set([...(own ? [own] : []), ...colleagues]);
    if (own && colleaguesOnly) doctors.delete(own);
    const outcome: OfPractice<Awaited<ReturnType<typeof operation.run>>> = { answers: [], failed: [] };
    const askOne = async (doctor: DoctorCode) => {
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
    };
    const slow: unknown[] = [];
    const askInTime = async (doctor: DoctorCode) => {
      const late = { doctor, code: 'server_unreachable' };
      const one = await Promise.race([askOne(doctor), wait(patienceMs, late, { ref: false })]);
      if (one === late) slow.push(late);
      return one;
    };
    const asking = [...doctors].map((doctor) =>
      patienceMs && own && doctor !== own ? askInTime(doctor) : askOne(doctor),
    );
    for (const one of await Promise.all(asking)) {
      if (one.code !== undefined) outcome.failed.push(one);
      else outcome.answers.push(one);
    }
    // On the practice's pages, no account may be open.
    const present = own ?? outcome.answers[0]?.doctor;
    const silent = outcome.failed.filter((each) => !slow.includes(each));
    const removed = present ? await findRemoved(present, silent, ask) : [];
    return { ...outcome, failed: outcome.failed.filter(({ doctor }) => !removed.includes(doctor)) };
  };
}

/**
 * A workstation goes on knowing a doctor who was removed from the practice. He counts as removed if the server that held his
 * data answers, and doesn't know him any more. Until he is served again, he is listed with the archived ones: the pages of
 * the whole practice would still ask him.
 */
async function findRemoved(
  own: DoctorCode,
  failed: OfPractice<unknown>['failed'],
  ask: Call['ask'],
): Promise<DoctorCode[]> {
  const silent = failed.flatMap(({ doctor, code }) =>
    code === 'server_unreachable' && haveOneServer(own, doctor) ? doctor : [],
  );
  if (!silent.length || silent.includes(own)) return [];
  const present = await ask(doctorOperations['get-doctors'], {}, own).catch(() => null);
  const codes = present?.map(({ codePrestataire }) => codePrestataire);
  const missing = codes ? silent.filter((doctor) => !codes.includes(doctor)) : [];
  // A doctor may have a server of his own on the same computer.
  const areFrozen = await Promise.all(missing.map((doctor) => isFrozenBeside(own, doctor)));
  const removed = missing.filter((_, index) => !areFrozen[index]);
  for (const doctor of removed) if (!isDoctorArchived(doctor)) setIsDoctorArchived(true, doctor);
  return removed;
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
