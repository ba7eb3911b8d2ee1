import { writeActivityLog } from '../core/calls/activity-log.ts';
import { filled, flag, text } from '../core/calls/fields.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getStoredUserPassword, setStoredUserPassword } from '../core/data/installation.ts';
import { type Call, operation, type RequestUser } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { firstInstallId } from '../db/install-id.ts';
import { sendDebugSnapshot } from '../error-reports/error-reports.ts';
import { doctorsOnHostOf, findServerAgain } from '../network/discovery.ts';
import { keyOf, sessionOf, setSession } from './sessions.ts';

/** Returns the password's user and the id of the doctor's database, and logs the sign-in. */
const signIn = operation('POST users/signed-in', {
  needs: 'user',
  run: (_, { doctor, db, user }) => {
    const person = { person: user?.userName, number: user?.userId };
    if (user) void writeActivityLog('userSignedIn', doctor, user.userId, 'users', person);
    return { success: true, user, installId: firstInstallId(db) };
  },
});

/** The doctor last chosen in each window, so that a slow answer for an earlier choice opens nothing. */
const chosenIn = new Map<string | null, DoctorCode>();

/** Opening and leaving a doctor's account. */
export const signInOperations = {
  'sign-in': signIn,
  /** Without a typed password, those that this computer holds are tried. */
  'open-doctor': operation('desktop', {
    needs: 'nothing',
    input: { doctor: filled, password: text().optional(), remember: flag.optional() },
    run: async ({ doctor: code, password: typed, remember }, call) => {
      const doctor = DoctorCode.parse(code) ?? refuse('no_doctor');
      chosenIn.set(call.window, doctor);
      const tryIt = async () =>
        typed
          ? { ...(await call.ask(signIn, {}, doctor, typed)), password: typed }
          : await signInByHeldPassword(doctor, call);
      const { user, password, installId } = await tryIt().catch(async (error) => {
        // The practice server's address may have changed.
        const isLost = error instanceof Refusal && error.code === 'server_unreachable';
        if (isLost && (await findServerAgain(doctor, true))) return tryIt();
        throw error;
      });
      if (chosenIn.get(call.window) !== doctor) return;
      if (remember !== undefined) storePassword(doctor, remember ? password : null);
      const account = installId ? { doctor, installId } : undefined;
      const person = typed && user ? keyOf(user) : sessionOf(call.window ?? '').person;
      setSession(call.window ?? '', { doctor, user, password, account, person });
      void sendDebugSnapshot(doctor, call.ask, password);
    },
  }),
  /** Back to the choice of a doctor. The person stays known to the other doctors he may work for. */
  'leave-doctor': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => {
      const { password, person } = sessionOf(window ?? '');
      setSession(window ?? '', { doctor: null, user: null, password, person });
    },
  }),
};

/** People with one password for several doctors type it once. */
async function signInByHeldPassword(
  doctor: DoctorCode,
  { ask, window }: Call,
): Promise<{ user: RequestUser | null; installId?: string; password: string | null }> {
  const own = getStoredUserPassword(doctor);
  // Passwords remembered for another server's doctors are never sent to this one.
  const beside = doctorsOnHostOf(doctor).map(getStoredUserPassword);
  const held = [sessionOf(window ?? '').password, own, ...beside];
  const tries = [...new Set(held.filter((password) => password !== null))];
  for (const password of tries.length ? tries : [null]) {
    try {
      return { ...(await ask(signIn, {}, doctor, password)), password };
    } catch (error) {
      const refused = error instanceof Refusal && error.code === 'invalid_user_password';
      if (!refused) throw error;
      if (password === own) storePassword(doctor, null);
    }
  }
  return refuse('missing_user_password');
}

/** On a full disk people must still get in to read. */
function storePassword(doctor: DoctorCode, password: string | null): void {
  try {
    setStoredUserPassword(doctor, password);
  } catch (error) {
    console.error('[sessions] the remembered password was not changed:', error);
  }
}
