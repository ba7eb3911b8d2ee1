import type { z } from 'zod';
import { doctorCode, listOf } from '../core/calls/fields.ts';
import { practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsClient, knownDoctors } from '../core/data/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { doctorsOnHostOf } from '../network/discovery.ts';
import { type PracticeUserStep, practiceUserSteps, userOperations } from '../users/operations.ts';
import { changingPasswords, replacePassword, sessionOf, setSession, spreadPassword } from './sessions.ts';
import { whoAmI } from './signed-in-people.ts';

/** The people of the whole practice, for a window. It needs no account open, and no password goes back to its page. */
export const practicePeopleOperations = {
  'get-practice-users': operation('desktop', {
    needs: 'delegated',
    reads: ['users', 'doctors', 'session'],
    run: async (_, call) => {
      const { view, served } = await askPractice('list', {}, call);
      // Earlier servers don't tell whom they serve.
      const isElsewhere = (doctor: DoctorCode) => getIsClient() && served?.includes(doctor) === false;
      return {
        ...view,
        /** The doctors of other practice servers, whose people aren't in this view. */
        elsewhere: practiceOf(knownDoctors()).filter(isElsewhere),
      };
    },
  }),
  /** Those of the given doctors who have passwords. One who doesn't answer may have some. */
  'get-doctors-with-passwords': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['users', 'doctors'],
    input: { doctors: listOf(doctorCode) },
    run: async ({ doctors }, call) => {
      const { answers, failed } = await call.ofPractice(userOperations['get-users-status'], {});
      const found = [...answers.filter(({ answer }) => answer.hasUsers), ...failed];
      return doctors.filter((doctor) => found.some((one) => one.doctor === doctor));
    },
  }),
  'get-sign-in-log': operation('desktop', {
    needs: 'delegated',
    input: practiceUserSteps.log.input,
    run: async (data, call) => (await askPractice('log', data, call)).entries,
  }),
  'create-practice-user': changeOperation('create'),
  'save-practice-user': changeOperation('person-save'),
  'remove-practice-user': changeOperation('remove-all'),
  'join-practice-users': changeOperation('join'),
  'separate-practice-user': changeOperation('separate'),
  'add-first-sign-in': changeOperation('first-at'),
  'add-practice-sign-in': changeOperation('signin-add'),
  'remove-practice-sign-in': changeOperation('signin-remove'),
};

type Steps = typeof practiceUserSteps;
type Change = Exclude<PracticeUserStep, 'list' | 'log'>;

/** Updates the passwords held on this computer before any window calls again. */
function changeOperation<Op extends Change>(op: Op) {
  return operation<void, Steps[Op]['input'] & z.ZodRawShape>('desktop', {
    needs: 'delegated',
    input: practiceUserSteps[op].input,
    run: (data, call) =>
      changingPasswords(async () => {
        const { passwordChanges = [], remember } = await askPractice<Change>(op, data, call);
        for (const { from, to } of passwordChanges) replacePassword(from, to);
        if (!remember) return;
        spreadPassword(remember.password, remember.doctors);
        await goOnAs(remember.password, call);
      }),
  });
}

/** A user who has just set the account's first password stays signed in with it. */
async function goOnAs(password: string, { window, ask }: Call): Promise<void> {
  const { doctor, user: known } = sessionOf(window ?? '');
  if (!window || known) return;
  const user = doctor && (await ask(whoAmI, {}, doctor, password).catch(() => null));
  if (sessionOf(window).doctor === doctor) setSession(window, { ...sessionOf(window), user, password });
}

/** Refusals after which another doctor may still give access to the practice. */
const closed = ['missing_user_password', 'invalid_user_password', 'missing_token', 'invalid_token'];

/** Asks through the first doctor who lets the person in, with the passwords for the doctors of that machine alone. */
async function askPractice<Op extends PracticeUserStep>(
  op: Op,
  data: object,
  call: Call,
): Promise<Awaited<ReturnType<Steps[Op]['run']>>> {
  const { doctorIfAny: own } = call;
  const refusals: Refusal[] = [];
  const doctors = practiceOf(knownDoctors());
  for (const doctor of doctors.toSorted((one, other) => Number(other === own) - Number(one === own))) {
    const passwords: Record<string, string | null> = {};
    for (const each of doctorsOnHostOf(doctor)) passwords[each] = await call.passwordAt(each);
    const answer = await call
      .ask(userOperations['practice-users'], { op, data, passwords }, doctor, passwords[doctor])
      .catch((error) => {
        // A change that wasn't answered in time may have been made.
        const isAway = ['server_unreachable', 'database_missing', 'database_damaged'].includes(error.code);
        if (!closed.includes(error.code) && (!isAway || error.detail.timedOut)) throw error;
        refusals.push(error);
      });
    if (answer) return answer.ok ? (answer as never) : refuse(answer.refusal.code, answer.refusal.detail);
  }
  if (refusals.some(({ code }) => code.endsWith('user_password'))) refuse('unknown_person');
  throw refusals[0] ?? new Refusal('no_doctor');
}
