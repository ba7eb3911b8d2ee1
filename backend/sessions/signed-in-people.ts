import { filled, flag } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getStoredUserPassword, knownDoctors, setStoredUserPassword } from '../core/data/installation.ts';
import { type Call, operation, type RequestUser } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { forgetPassword, keyOf, sessionOf, setSession } from './sessions.ts';

export const whoAmI = operation('GET users/signed-in', { needs: 'user', run: (_, { user }) => user });

/** Who is known at this computer: by what he typed in this window, or left here to be remembered. */
export const signedInPeopleOperations = {
  'get-signed-in-user': whoAmI,
  'get-signed-in-people': operation('desktop', {
    needs: 'nothing',
    reads: ['session', 'users'],
    run: async (_, call) => {
      const people = new Map((await peopleHere(call)).map(({ user }) => [keyOf(user), user]));
      const { user: own } = sessionOf(call.window ?? '');
      return [...people].map(([key, { userName: name, userId: number }]) => ({
        key,
        name,
        number,
        /** Works in this window; the others are only remembered at this computer. */
        isHere: own !== null && keyOf(own) === key,
      }));
    },
  }),
  /** Whether every doctor who can be reached asks for a password, so that the practice's pages have nothing to show. */
  'must-sign-in': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['session', 'users', 'doctors'],
    async run(_, call) {
      const { answers, failed } = await call.ofPractice(whoAmI, {});
      const refused = failed.filter(({ code }) => code !== 'server_unreachable');
      const isAsked = refused.length > 0 && refused.every(({ code }) => code.endsWith('_user_password'));
      return answers.length === 0 && isAsked;
    },
  }),
  /**
   * Makes this computer forget a person's passwords, and closes the account that he has open in this window. His other
   * windows work on.
   */
  'sign-out': operation('desktop', {
    needs: 'nothing',
    input: { key: filled },
    run: async ({ key }, call) => {
      for (const { user, password } of await peopleHere(call)) {
        if (keyOf(user) === key) forgetPassword(password, call.window ?? '');
      }
    },
  }),
  /** For the practice-wide pages, while no account is open: the password applies wherever it is valid. */
  'enter-password': operation('desktop', {
    needs: 'nothing',
    input: { password: filled, remember: flag },
    run: async ({ password, remember }, call) => {
      const asked = await Promise.allSettled(
        knownDoctors().map(async (doctor) => ({
          doctor,
          user: await call.ask(whoAmI, {}, doctor, password),
        })),
      );
      const known = asked.flatMap((one) =>
        one.status === 'fulfilled' && one.value.user
          ? { doctor: one.value.doctor, person: keyOf(one.value.user) }
          : [],
      );
      const failure = asked.find((one) => one.status === 'rejected');
      if (!known[0]) throw failure?.reason ?? refuse('invalid_user_password');
      if (remember) for (const { doctor } of known) setStoredUserPassword(doctor, password);
      setSession(call.window ?? '', { ...sessionOf(call.window ?? ''), password, person: known[0].person });
    },
  }),
};

/** The owner of each password that this computer holds, as far as a doctor can say it now. */
async function peopleHere({ window, ask }: Call): Promise<{ password: string; user: RequestUser }[]> {
  const session = sessionOf(window ?? '');
  const people = new Map<string, RequestUser>();
  if (session.password && session.user) people.set(session.password, session.user);
  const ownerAt = (doctor: DoctorCode, password: string) =>
    ask(whoAmI, {}, doctor, password).catch(() => null);
  for (const doctor of knownDoctors()) {
    for (const password of [session.password, getStoredUserPassword(doctor)]) {
      if (!password || people.has(password)) continue;
      const user = await ownerAt(doctor, password);
      if (user) people.set(password, user);
    }
  }
  return [...people].map(([password, user]) => ({ password, user }));
}
