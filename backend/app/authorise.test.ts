/*
 * Checks who may call which operation, by trying the declared operations as different people and
 * in different ways against a test server. Most tests replace the work of an operation with a spy,
 * so they see whether a call gets past the check without any effect on the practice. Others read
 * the declarations alone, and the last one runs real operations on the patients inserted here. The
 * practice is shared by all tests and set up once.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { allPermissions } from '#shared/permissions.ts';
import { setDoctorName, setIsClient } from '../core/data/installation.ts';
import { type Caller, isLocal, type Needs, type Operation, type Operations } from '../core/operation.ts';
import { EXECUTOR_HEADER, requestOf } from '../network/routes.ts';
import { record } from '../record/feature.ts';
import { startTestServer } from '../server/testing.ts';
import { createUser, setUserDeniedPermissions } from '../users/users.ts';
import { dispatch, runCall } from './dispatch.ts';
import { operations } from './operations.ts';

const declared = Object.entries(operations as Operations);

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer();
  setIsClient(false);
  for (const here of practice.doctors) {
    const { doctor, db } = here;
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
      VALUES ('Dr', 'Anna', 'Weber', '', ${doctor})`;
    // The last test looks for this surname in the answers.
    db.run`INSERT INTO patients (title, name, surname, matricule, address)
      VALUES ('', 'Élise', 'Muller', 1985031512345, '')`;
    setDoctorName('Dr Weber', doctor);
    await createUser(here, 'admin');
    // This user can sign in but has every permission denied, which separates operations for any
    // user from those that need a permission.
    setUserDeniedPermissions(here, (await createUser(here, 'denied')).id, allPermissions);
  }
});
afterAll(() => practice.stop());

/** In a window, "nobody" has no doctor open, and "token" names a doctor without having signed in. */
const people = ['nobody', 'token', 'denied', 'admin'] as const;
/**
 * The order of `people` is part of the test: it runs from the weakest to the strongest, and
 * positions in it are compared.
 */
type Person = (typeof people)[number];
/**
 * The users were created with these same words, so the name of the person serves as the password.
 */
const passwordOf = (person: Person) => (person === 'denied' || person === 'admin' ? person : null);

/**
 * Turns the declared `needs` into the first person in the order of `people` who gets through. A
 * token is asked for only over HTTP, so in a window "nobody" passes there. Whatever isn't named
 * here is a permission, which "denied" lacks and "admin" has.
 */
function weakestAllowed(needs: Needs, way: string): Person {
  if (needs === 'nothing' || needs === 'delegated') return 'nobody';
  if (needs === 'token') return way === 'HTTP' ? 'token' : 'nobody';
  return needs === 'user' || needs === 'start-page' ? 'denied' : 'admin';
}

/**
 * Only these codes count as a refusal. Another error, such as one about the empty input, shows
 * that the call got past the check.
 */
const refusedByCheck = [
  ...['missing_token', 'missing_user_password', 'permission_denied'],
  ...['no_doctor', 'unknown_person'],
];

/** Whether a call gets past the check. Its input is validated only after that. */
const ways: Record<string, (name: string, operation: Operation, person: Person) => Promise<boolean>> = {
  window: (name, _, person) => passesInWindow(name, person),
  /** A window at the server whose back end runs in another process. */
  'window with an address': (name, _, person) =>
    passesInWindow(name, person, { window: null, address: '127.0.0.1', isAtServer: true }),
  async HTTP(_, operation, person) {
    const { port, token } = practice.doctors[0];
    const { method, path } = requestOf(operation, {});
    const headers = {
      ...(person !== 'nobody' && { authorization: token }),
      'x-user-password': passwordOf(person) ?? '',
    };
    const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, { method, headers });
    // Reads the body to its end, so that the connection is free again for the many calls that
    // follow.
    await answer.arrayBuffer();
    // The header alone marks a refusal by the check; an error status can also come from the empty
    // input.
    return !answer.headers.has('x-auth-error');
  },
};

const passesInWindow = (name: string, person: Person, as?: Partial<Caller>) =>
  askInWindow(name, {}, person, as).then(
    () => true,
    (error) => !refusedByCheck.includes(error.code),
  );

/**
 * `as` comes last, so it can turn the caller from a window into one with an address.
 */
function askInWindow(name: string, input: object, person: Person, as?: Partial<Caller>) {
  const doctor = person === 'nobody' ? null : practice.doctors[0].doctor;
  return dispatch(name, input, { window: 'w', address: null, doctor, password: passwordOf(person), ...as });
}

// Three ways and four people make twelve tests, each of which goes through the declared
// operations.
test.each(Object.keys(ways).flatMap((way) => people.map((person) => [way, person] as const)))(
  'by %s, "%s" reaches exactly the operations that allow it',
  async (way, person) => {
    // Collects names instead of stopping at the first, so that a failure lists every operation
    // concerned.
    const wrong: string[] = [];
    for (const [name, operation] of declared) {
      // Local operations can't be reached over HTTP.
      if (way === 'HTTP' && isLocal(operation.route)) continue;
      // For "user" the weakest allowed is "denied" at position 2, so "token" at 1 must fail and
      // "admin" at 3 must pass. The start page is the exception to this order: a window with no
      // doctor open may use it, but one that has a doctor open without a password may not.
      const isAllowed =
        people.indexOf(person) >= people.indexOf(weakestAllowed(operation.needs, way)) ||
        (operation.needs === 'start-page' && way !== 'HTTP' && person === 'nobody');
      // The work itself could quit the application or delete the doctor.
      const run = vi.spyOn(operation, 'run').mockReturnValue(undefined);
      const hasPassed = await ways[way]!(name, operation, person);
      // A refused call is also wrong if the work ran all the same, whatever the caller was told.
      if (hasPassed !== isAllowed || (!isAllowed && run.mock.calls.length)) wrong.push(name);
      run.mockRestore();
    }
    expect(wrong).toEqual([]);
  },
);

test('an AI executor reaches only what is open to it, and from a workstation only with a password', async () => {
  const { doctor, port, token } = practice.doctors[0];
  const wrong: string[] = [];
  const allowed: string[] = [];
  for (const [name, operation] of declared) {
    const run = vi.spyOn(operation, 'run').mockReturnValue(undefined);
    // Calls in this process carry the name of the executor and no password, which must be enough
    // for the operations open to it.
    const caller = { window: null, address: null, doctor, password: null, executor: 'helper' };
    // The input is empty, so operations with required fields end in "invalid_input". That error
    // comes after the check and counts as passed.
    const passesHere = await runCall(operation, {}, caller).then(
      () => true,
      (error) => error.code === 'invalid_input',
    );
    if (passesHere) allowed.push(name);
    if (passesHere !== (operation.executors === true)) wrong.push(name);
    // Over HTTP the same executor is tried without a password and with a valid one. Local
    // operations have no such route and are left out.
    for (const password of isLocal(operation.route) ? [] : ['', 'admin']) {
      const { method, path } = requestOf(operation, {});
      const headers = { authorization: token, 'x-user-password': password, [EXECUTOR_HEADER]: 'helper' };
      const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, { method, headers });
      await answer.arrayBuffer();
      const passes = !answer.headers.has('x-auth-error');
      // An empty password must fail even where `executors` is true, and a valid one must not open
      // an operation where it isn't.
      if (passes !== (operation.executors === true && password !== '')) wrong.push(`${name} by HTTP`);
    }
    run.mockRestore();
  }
  expect(wrong).toEqual([]);
  // Written out in full, so that opening another operation to executors fails here until the list
  // is changed on purpose.
  expect(allowed.sort()).toMatchInlineSnapshot(`
    [
      "claim-task",
      "comment-task",
      "create-task",
      "find-patients-for-ai",
      "get-fixed-data-by-patient-id",
      "get-task",
      "get-task-context",
      "get-task-settings",
      "list-waiting-ai-tasks",
      "note-ai-seen",
      "note-ai-step",
      "read-file-for-ai",
      "read-record-part",
      "read-task-document",
      "split-scan",
      "update-task",
    ]
  `);
});

test('over the network, only reads are open to strangers, and nothing relies on a later check', () => {
  // Looks for network routes that are "delegated", or that need "nothing" and aren't a GET. The
  // list must stay empty.
  const open = declared.filter(
    ([, { route, needs }]) =>
      !isLocal(route) && (needs === 'delegated' || (needs === 'nothing' && !route.startsWith('GET '))),
  );
  expect(open.map(([name]) => name)).toEqual([]);
});

test('whatever the medical record knows of a patient needs "patients.profile"', () => {
  // Goes by the names of the input fields: `patientId`, `patient_id` and whatever begins with
  // "matricule" count, in any case. An operation that takes a patient under another name isn't
  // noticed.
  const unguarded = Object.entries(record.operations as Operations).filter(
    ([, { needs, input }]) =>
      Object.keys(input.shape).some((field) => /^patient_?id|^matricule/i.test(field)) &&
      !['patients.profile', 'delegated'].includes(needs),
  );
  expect(unguarded.map(([name]) => name)).toEqual([]);
});

// Pins the level of single operations. The test above follows whatever is declared, so it wouldn't
// notice if one of these were given weaker `needs`.
test.each<[keyof typeof operations, Person]>([
  ['choose-role', 'admin'],
  ['set-is-server', 'admin'],
  ['get-multi-ports', 'admin'],
  ['load-nomenclature', 'admin'],
  ['update-cns-index', 'admin'],
  ['add-cns-codes', 'admin'],
  ['add-payment-method', 'admin'],
  ['update-doctor-health-id', 'admin'],
  ['get-patient-usage-details', 'admin'],
  ['get-recent-patients', 'denied'],
  ['search-patients', 'denied'],
  ['get-patient', 'denied'],
  ['add-facture-classique', 'denied'],
  ['get-printed-invoice', 'denied'],
])('%s is open from "%s" upwards', (name, person) => {
  expect(weakestAllowed(operations[name].needs, 'window')).toBe(person);
});

// These run for real, without a spy, because the rule concerns what their answers contain.
test.each<[keyof typeof operations, object]>([
  ['search-practice-patients', { q: 'mul' }],
  ['get-practice-cards', { cards: [{ doctorCode: '10000001', patientId: 1 }] }],
  ['get-compared-patients', { id: 'any', tab: 'all' }],
])('%s, which asks other operations, names patients only to a user', async (name, input) => {
  // The whole answer as text, so that the name is found at any depth.
  const answerTo = async (person: Person) => JSON.stringify(await askInWindow(name, input, person));
  expect(await answerTo('denied')).toContain('Muller');
  // The call must still succeed for "nobody": a refusal would reject and fail the test. Only the
  // name has to be absent.
  expect(await answerTo('nobody')).not.toContain('Muller');
});
