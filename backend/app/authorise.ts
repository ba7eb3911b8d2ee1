import { decidePermission } from '#shared/permissions.ts';
import { practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getIsClientWithNullForSetuppingProcess,
  getStoredUserPassword,
  knownDoctors,
} from '../core/data/installation.ts';
import {
  type Caller,
  isAtServer,
  isLocal,
  type Needs,
  type Operation,
  type RequestUser,
} from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { asRefusal } from '../db/database-file.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { findCallingUser, hasUsers, requestUserOf } from '../users/users.ts';

/** Returns the owner of a password at a doctor, wherever his data lie; null if that doctor has no users. */
type FindUser = (doctor: DoctorCode, password: string | null) => Promise<RequestUser | null>;
type Right = Exclude<Needs, 'nothing' | 'token' | 'delegated' | 'first-start' | 'start-page'>;

/** Refuses the call unless the caller has what the operation `needs`. Returns the user that the check found. */
export async function authorise(
  { needs, route, executors }: Pick<Operation, 'needs' | 'route' | 'executors'>,
  caller: Caller,
  findUserAnywhere: FindUser,
): Promise<RequestUser | null> {
  const { doctor, password, address, executor } = caller;
  if (executor && !executors) refuse('permission_denied');
  // No person stands behind an executor of this computer. From a workstation it has its user's password, and his rights.
  if (executor && !address) return null;
  // The practice server checks the token before a request gets here.
  if (needs === 'nothing' || needs === 'token' || needs === 'delegated') return null;
  if (needs === 'start-page' && !doctor) return null;
  // No page can ask for a password before the computer's role is chosen.
  const isHere = isAtServer(caller);
  if (needs === 'first-start' && isHere && getIsClientWithNullForSetuppingProcess() === null) return null;
  const right = needs === 'first-start' ? 'settings.access' : needs === 'start-page' ? 'user' : needs;

  const runsHere = isLocal(route);
  const concernsComputer = runsHere ? right === 'settings.access' || !doctor : needs === 'first-start';
  if (concernsComputer && isHere) return authoriseAtComputer(right, caller, findUserAnywhere, needs);

  if (!doctor) refuse('no_doctor');
  const user = await (runsHere ? findUserAnywhere(doctor, password) : authenticate(doctor, caller));
  return holds(user, right) ? user : refuseRight(right, user);
}

/** Returns the caller's user in a database of this computer; null if it has no users. */
async function authenticate(doctor: DoctorCode, caller: Caller): Promise<RequestUser | null> {
  const db = databaseOf(doctor);
  if (!hasUsers(db)) return null;
  if (!caller.password) refuse('missing_user_password');
  const found = await findCallingUser({ doctor, db }, caller, caller.password);
  return requestUserOf(found ?? refuse('invalid_user_password'));
}

/**
 * For what concerns all doctors of this computer. Once one of them has users, the person must hold the right at such
 * a doctor: an account without users, or the demo beside a real practice, opens nothing.
 */
async function authoriseAtComputer(
  right: Right,
  caller: Caller,
  findUser: FindUser,
  needs: Needs,
): Promise<RequestUser | null> {
  const doctors = practiceOf(knownDoctors());
  const outcomes = await Promise.allSettled(doctors.map((doctor) => findUser(doctor, caller.password)));
  // What is remembered on this computer speaks only for somebody who has no account anywhere.
  if (!usersIn(outcomes).length) {
    const remembered = doctors.flatMap((doctor) => {
      const password = caller.others ? caller.others.passwordAt(doctor) : getStoredUserPassword(doctor);
      return password && password !== caller.password ? findUser(doctor, password) : [];
    });
    outcomes.push(...(await Promise.allSettled(remembered)));
  }
  const users = usersIn(outcomes);
  if (users[0]) return users.find((user) => holds(user, right)) ?? refuseRight(right, users[0]);

  // A damaged database may open, and fail only when its users are read.
  const errors = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? [asRefusal(outcome.reason, 'db.db')] : [],
  );
  if (errors.some(isOneOf('missing_user_password', 'invalid_user_password'))) refuse('unknown_person');
  // A workstation that has lost its server must still be able to change its role, and a computer that has lost its
  // database to restore it.
  const isCutOff = errors.every(
    isOneOf('server_unreachable', 'missing_token', 'invalid_token', 'database_missing', 'database_damaged'),
  );
  if (errors.length && !(needs === 'first-start' && isCutOff)) throw errors[0];
  return holds(null, right) ? null : refuseRight(right, null);
}

const usersIn = (outcomes: PromiseSettledResult<RequestUser | null>[]): RequestUser[] =>
  outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' && outcome.value) || []);

const isOneOf =
  (...codes: string[]) =>
  (error: unknown) =>
    error instanceof Refusal && codes.includes(error.code);

/** Whoever works on a database without users may also create its first one. */
function holds(user: RequestUser | null, right: Right): boolean {
  if (right === 'user') return true;
  return right === 'admin' ? (user?.isAdmin ?? true) : decidePermission(right, user);
}

function refuseRight(right: Right, user: RequestUser | null): never {
  const { userId = null, deniedPermissions = [] } = user ?? {};
  const requiredPermission = right === 'admin' ? undefined : right;
  return refuse('permission_denied', { requiredPermission, deniedPermissions, userId });
}
