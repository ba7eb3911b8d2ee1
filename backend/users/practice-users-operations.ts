/*
 * Serves the calls about a practice's people under one route, where the last part of the path
 * picks a step. A step checks its data against a schema before its work runs. Steps that change
 * something go through a wrapper that afterwards scans the practice again and adds the new view to
 * the answer. What a step throws is caught in one place and becomes an answer with ok: false, a
 * short word and the full refusal.
 */
import { z } from 'zod';
import { allPermissions } from '#shared/permissions.ts';
import { day, filled, text } from '../core/calls/fields.ts';
import { reportError } from '../core/calls/reports.ts';
import { heldDoctors } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { attempts, sourceOf } from './attempts.ts';
import {
  type Asking,
  buildPracticeUsersView,
  getPracticeUsers,
  readSignInLog,
  scanPracticeUsers,
} from './practice-users.ts';
import {
  addFirstSignIn,
  addPracticeSignIn,
  createPracticeUser,
  joinPracticeUsers,
  type PasswordNews,
  removePracticeSignIn,
  removePracticeUser,
  savePracticeUser,
  separateSignIn,
} from './practice-users-changes.ts';

/**
 * Unknown keys drop out without an error, and the result follows the order of allPermissions,
 * whatever order was sent.
 */
const denied = z.array(z.string()).transform((keys) => allPermissions.filter((key) => keys.includes(key)));
const password = text('');
const uuid = filled;
/**
 * A person keeps one uuid at several doctors, so an account is named by doctor and uuid together.
 */
const signIn = { doctor: filled, uuid };

/** What may be asked about the people of the whole practice, each with its data. */
export const practiceUserSteps = {
  list: step({}, async (asking) => ({ view: await getPracticeUsers(asking), served: heldDoctors() })),
  log: step({ doctor: filled, date: day }, async (asking, { doctor, date }) => ({
    entries: await readSignInLog(asking, doctor, date),
  })),
  create: change(
    { name: text(''), password, deniedPermissions: denied.default([]), doctors: z.array(filled).default([]) },
    createPracticeUser,
  ),
  'person-save': change(
    {
      uuid,
      name: text().optional(),
      password: text().optional(),
      rights: z.record(z.string(), denied).default({}),
    },
    savePracticeUser,
  ),
  'remove-all': change({ uuid }, (asking, { uuid }) => removePracticeUser(asking, uuid)),
  join: change({ uuid, otherUuid: uuid, passwordOf: text('') }, joinPracticeUsers),
  separate: change({ ...signIn, password }, separateSignIn),
  'first-at': change(signIn, addFirstSignIn),
  'signin-add': change(signIn, addPracticeSignIn),
  'signin-remove': change(signIn, removePracticeSignIn),
};
export type PracticeUserStep = keyof typeof practiceUserSteps;

/**
 * Any doctor of a computer answers for all its people. The caller is known at each doctor by the passwords that he
 * brings, and may do there what he may do there.
 */
export const runPracticeUserOperation = operation('POST practice-users/:op', {
  needs: 'user',
  input: { op: text(), data: z.unknown().optional(), passwords: z.record(z.string(), z.unknown()).catch({}) },
  run: async ({ op, data, passwords }, call) => {
    const { doctor, passwordAt } = call;
    const address = sourceOf(call);
    // Awaited once here, because passwordsAt has to answer without a promise.
    const own = await passwordAt(doctor);
    // The scan takes the first password that fits, so the one sent for this doctor goes before the
    // caller's own. With passwords { 20000002: 'anna' } and own 'lea', 20000002 gives ['anna',
    // 'lea'] and 10000001 gives ['lea']. The values arrive unchecked, so anything but a filled
    // string is dropped.
    const candidates = (code: string) =>
      [passwords[code], own].filter((one): one is string => typeof one === 'string' && one !== '');
    try {
      // Looks at own keys only: 'constructor' is inherited by every plain object and would
      // otherwise pass as a step.
      if (!Object.hasOwn(practiceUserSteps, op)) refuse('unknown_operation');
      if (address && !attempts.allowsAttempt(address)) refuse('too_many_attempts');
      const { run } = practiceUserSteps[op as PracticeUserStep];
      return { ok: true as const, ...(await run({ address, passwordsAt: candidates }, data)) };
    } catch (error) {
      // A refusal is an expected answer. Other errors are logged and reported, since the caller
      // learns no more of them than 'failed'.
      if (!(error instanceof Refusal)) {
        console.error('[users] operation failed:', error);
        reportError(error, 'practice-users', doctor);
      }
      return { ok: false as const, ...failureOf(error) };
    }
  },
});

function step<Shape extends z.ZodRawShape, Answer>(
  input: Shape,
  work: (asking: Asking, data: z.output<z.ZodObject<Shape>>) => Promise<Answer>,
) {
  const schema = z.object(input);
  const run = (asking: Asking, data: unknown) => {
    // Omitted or null data counts as an empty object, so a step without required fields, such as
    // list, can be called without any.
    const read = schema.safeParse(data ?? {});
    // Names the field of the first issue only: date 'today' gives 'date', which callers read as
    // 'invalid date'. Data that are no object have an empty path, so no field is named.
    return read.success
      ? work(asking, read.data)
      : refuse('invalid_input', { field: read.error.issues[0]?.path[0] });
  };
  return { input, run };
}

/** A change answers the practice as it is now, to the caller under the password that he has now. */
function change<Shape extends z.ZodRawShape>(
  input: Shape,
  work: (asking: Asking, data: z.output<z.ZodObject<Shape>>) => Promise<PasswordNews>,
) {
  return step(input, async (asking, data) => {
    const news = await work(asking, data);
    const { passwordChanges = [], remember } = news;
    // The caller still holds the passwords from before the change. With a change from 'old' to
    // 'anna', his ['old'] becomes ['anna']; otherwise the new scan wouldn't recognise him and the
    // view would show him no rights. A password to remember goes first, at the doctors it is meant
    // for.
    const passwordsAt: Asking['passwordsAt'] = (doctor) => [
      ...(remember?.doctors.includes(doctor) ? [remember.password] : []),
      ...asking.passwordsAt(doctor).map((old) => passwordChanges.find(({ from }) => from === old)?.to ?? old),
    ];
    // Built from the scan directly, because getPracticeUsers would refuse a caller whom no doctor
    // knows any more, although his change was made.
    return { ...news, view: buildPracticeUsersView(await scanPracticeUsers({ ...asking, passwordsAt })) };
  });
}

/** Other programs know a refusal by a short word and its detail. Our own windows get all of it. */
function failureOf(thrown: unknown) {
  const { code, detail } = thrown instanceof Refusal ? thrown : new Refusal('people_failed');
  // The whole table is built for each failure, so detail is read for codes that lack these fields
  // too; only the chosen entry counts. A code without an entry, such as done_later, reads 'failed'
  // and stays recognisable in refusal.
  const words: Record<string, [error: string, detail?: unknown]> = {
    unknown_person: ['password', detail.isMissing ? 'missing' : undefined],
    too_many_attempts: ['paused'],
    permission_denied: ['denied'],
    person_not_found: ['not_found'],
    password_in_use: ['password_in_use'],
    practice_incomplete: ['unavailable'],
    unknown_operation: ['invalid'],
    invalid_input: ['invalid', detail.field],
    password_blank: ['invalid', 'password'],
    person_is_admin: ['invalid', 'admin'],
    people_overlap: ['invalid', `overlap:${detail.code}`],
    practice_changed: ['invalid', detail.what],
  };
  const [error, more] = words[code] ?? ['failed'];
  return { error, detail: more, refusal: { code, detail } };
}
