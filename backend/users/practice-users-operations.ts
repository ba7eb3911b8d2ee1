import { z } from 'zod';
import { allPermissions } from '#shared/permissions.ts';
import { day, filled, listOf, oneOf, text } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { getPracticeUsers, readSignInLog } from './practice-users.ts';
import {
  addPracticeSignIn,
  createPracticeUser,
  joinPracticeUsers,
  removePracticeSignIn,
  removePracticeUser,
  savePracticeUser,
  separateSignIn,
} from './practice-users-changes.ts';

const denied = listOf(oneOf(...allPermissions));
const password = text();
const uuid = filled;
const signIn = { doctor: filled, uuid };

/**
 * The people of the whole practice. The caller needs no account open: he is known at each doctor by the passwords
 * that his computer holds, and may do there what he may do there.
 */
const ofPractice = { access: 'station', others: true } as const;

export const practiceUserOperations = {
  'get-practice-users': operation('POST practice-users/list', {
    ...ofPractice,
    reads: ['users', 'doctors', 'session'],
    run: (_, call) => getPracticeUsers(call),
  }),
  'get-sign-in-log': operation('POST practice-users/log', {
    ...ofPractice,
    input: { doctor: filled, date: day },
    run: ({ doctor, date }, call) => readSignInLog(call, doctor, date),
  }),
  'create-practice-user': operation('POST practice-users/create', {
    ...ofPractice,
    input: { name: text(), password, deniedPermissions: denied, doctors: listOf(filled) },
    run: (input, call) => createPracticeUser(call, input),
    newPassword: ({ password }, own) => (own && password ? { ...own, password } : null),
  }),
  'save-practice-user': operation('POST practice-users/person-save', {
    ...ofPractice,
    input: {
      uuid,
      name: text().optional(),
      password: password.optional(),
      rights: z.record(z.string(), denied).default({}),
    },
    run: (input, call) => savePracticeUser(call, input),
    newPassword: ({ password }, own) => (own && password ? { ...own, password } : null),
  }),
  'remove-practice-user': operation('POST practice-users/remove-all', {
    ...ofPractice,
    input: { uuid },
    run: (input, call) => removePracticeUser(call, input.uuid),
  }),
  'join-practice-users': operation('POST practice-users/join', {
    ...ofPractice,
    input: { uuid, otherUuid: uuid, passwordOf: uuid },
    run: (input, call) => joinPracticeUsers(call, input),
  }),
  'separate-practice-user': operation('POST practice-users/separate', {
    ...ofPractice,
    input: { ...signIn, password },
    run: (input, call) => separateSignIn(call, input),
  }),
  'add-practice-sign-in': operation('POST practice-users/signin-add', {
    ...ofPractice,
    input: signIn,
    run: (input, call) => addPracticeSignIn(call, input),
  }),
  'remove-practice-sign-in': operation('POST practice-users/signin-remove', {
    ...ofPractice,
    input: signIn,
    run: (input, call) => removePracticeSignIn(call, input),
  }),
};
