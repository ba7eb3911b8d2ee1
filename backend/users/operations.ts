/*
 * Declares the calls that list, create, change, delete and recognise the users of one doctor's
 * database, and adds the practice-wide operation beside them. Each `run` takes input already
 * checked against its fields and hands the work to `users.ts`. Where a password is set, the check
 * that it is free and the write share one `oneChangeAtATime` callback, because people sign in by
 * password alone. Answers to other programs, recognised by their address, differ in two ways: the
 * password comes back, and denials they don't know are kept.
 */
import { allPermissions } from '#shared/permissions.ts';
import { listOf, oneOf, rowId, text } from '../core/calls/fields.ts';
import { type Call, operation } from '../core/operation.ts';
import { runPracticeUserOperation } from './practice-users-operations.ts';
import {
  createUser,
  deleteUser,
  findCallingUser,
  getUserById,
  hasUsers,
  listUsers,
  oneChangeAtATime,
  requireFreePassword,
  setUserDeniedPermissions,
  setUserName,
  setUserPassword,
  type UserRecord,
} from './users.ts';

export { type PracticeUserStep, practiceUserSteps } from './practice-users-operations.ts';

const permissions = listOf(oneOf(...allPermissions)).default([]);
const name = text().nullable().default(null);
const password = text('');
const passwordInUse = { password_in_use: [409, { error: 'password_in_use' }] } as const;

/** The practice users, of one doctor's database and of the whole practice. */
export const userOperations = {
  'practice-users': runPracticeUserOperation,
  'get-users-status': operation('GET users/status', {
    needs: 'nothing',
    reads: 'users',
    run: (_, { db }) => ({ hasUsers: hasUsers(db) }),
  }),
  /** Whose password it is, for a workstation that signs a person in. */
  'validate-user-password': operation('GET users/validate', {
    needs: 'nothing',
    refusals: { too_many_attempts: [429, { success: false, error: 'too_many_attempts' }] },
    run: async (_, { db, doctor, address, window, passwordAt }) => {
      const password = (await passwordAt(doctor)) ?? '';
      const user = await findCallingUser({ doctor, db }, { address, window }, password);
      // A wrong password is an ordinary answer with `success: false`, not a refusal; only too many
      // attempts give an error status.
      return user ? { success: true, user: withPassword(user, password, address) } : { success: false };
    },
  }),
  'get-users': operation('GET users', {
    needs: 'admin',
    reads: 'users',
    run: (_, call) => listUsers(call.db),
  }),
  'create-user': operation('POST users', {
    needs: 'admin',
    refusals: passwordInUse,
    input: { password, deniedPermissions: permissions, name },
    run: ({ password, ...options }, call) => {
      return oneChangeAtATime(async () => {
        // A new user has no uuid yet, hence null. The check has to come first, as `createUser`
        // writes the row.
        await requireFreePassword(call, password, null, { isNewUser: true });
        return withPassword(await createUser(call, password, options), password, call.address);
      });
    },
  }),
  'update-user-password': operation('PUT users/:id/password', {
    needs: 'admin',
    refusals: passwordInUse,
    input: { id: rowId, password },
    run: ({ id, password }, call) => {
      return oneChangeAtATime(async () => {
        // The id counts only in this doctor's database, while the uuid names the person across
        // doctors. An unknown id gives null here.
        const person = getUserById(call.db, id)?.practiceUserUuid ?? null;
        await requireFreePassword(call, password, person);
        return setUserPassword(call, id, password);
      });
    },
  }),
  'update-user-name': operation('PUT users/:id/name', {
    needs: 'admin',
    input: { id: rowId, name },
    run: ({ id, name }, call) => setUserName(call, id, name),
  }),
  'update-user-permissions': operation('PUT users/:id/permissions', {
    needs: 'admin',
    input: { id: rowId, deniedPermissions: permissions },
    run: ({ id, deniedPermissions }, call) => {
      // The new list replaces the stored one, so denials the client doesn't know must be added
      // again. If 'tasks.boards' is stored and an older program sends an empty list,
      // 'tasks.boards' stays denied. Nothing gets in twice, since denials are kept only when the
      // client named none of them.
      return setUserDeniedPermissions(call, id, [
        ...deniedPermissions,
        ...keptDenials(id, deniedPermissions, call),
      ]);
    },
  }),
  'delete-user': operation('DELETE users/:id', {
    needs: 'admin',
    input: { id: rowId },
    run: ({ id }, call) => {
      deleteUser(call, id);
      return { success: true };
    },
  }),
};

/** Another program gets back the password that it has just sent, and goes on with it. No page does. */
const withPassword = (user: UserRecord, password: string, address: string | null): UserRecord =>
  address ? Object.assign({ password }, user) : user;

/** Permissions that the first client versions don't know. */
const sinceTasks = ['tasks.boards', 'tasks.ai_instructions', 'tasks.new_results'];

/** A client that names none of the newer permissions doesn't know them, and can't have meant to grant them. */
function keptDenials(id: number, asked: readonly string[], { db, address }: Call): string[] {
  // One newer permission in the list is enough for it to be taken literally: sending only
  // 'tasks.boards' lifts a stored denial of 'tasks.new_results'. Without an address, even an empty
  // list lifts them all.
  if (!address || asked.some((key) => sinceTasks.includes(key))) return [];
  return getUserById(db, id)?.deniedPermissions.filter((key) => sinceTasks.includes(key)) ?? [];
}
