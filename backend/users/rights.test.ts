/*
 * Calls the listed operations as three people with different denied rights, by two roads, and
 * compares who gets past the rights check with the names in the table. Setup starts one test
 * server and creates the people in its first practice; all cases then share that state and run
 * against it. A call that passes the check really runs, so the inputs mostly point at id 99 or
 * carry empty values. Being allowed here doesn't mean that the operation succeeded.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Permission } from '#shared/permissions.ts';
import { dispatch } from '../app/dispatch.ts';
import { operations } from '../app/operations.ts';
import type { Operation } from '../core/operation.ts';
import { passwordHeader, requestOf } from '../network/routes.ts';
import { startTestServer } from '../server/testing.ts';
import { createUser, setUserDeniedPermissions } from './users.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
/**
 * Each key serves as the person's password and as the name in the table; the value is the exact
 * list of denied rights. The order counts: createUser makes the first user of a database without
 * users its administrator, which is why chef stands at the top.
 */
const people: Record<string, Permission[]> = {
  chef: [],
  secrétaire: ['invoice.delete', 'settings.access', 'patient.delete'],
  collègue: ['patient.delete', 'invoice.edit_created_at', 'patients.profile'],
};

beforeAll(async () => {
  practice = await startTestServer();
  const [here] = practice.doctors;
  here.db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
    VALUES ('Dr', 'Anna', 'Weber', '', ${here.doctor})`;
  for (const [password, denied] of Object.entries(people)) {
    // Awaited one by one, since hashing is asynchronous and parallel creations could finish in
    // another order and make somebody else the first user.
    const { id } = await createUser(here, password);
    // Overwrites what createUser stored. It adds the default denied rights to everyone after the
    // first user, and with those left in place the table would test the defaults as well.
    setUserDeniedPermissions(here, id, denied);
  }
});
afterAll(() => practice.stop());

type Name = keyof typeof operations;
/** Whether the call got past the check of rights; what it did then is no matter here. */
const roads: Record<string, (name: Name, input: object, password: string) => Promise<boolean>> = {
  async window(name, input, password) {
    const caller = { window: 'w', address: null, doctor: practice.doctors[0].doctor, password };
    // A refusal may come as an answer with error "denied" or as a rejection with code
    // "permission_denied". Other rejections, and an answer of undefined, count as past the check.
    return dispatch(name, input, caller).then(
      (answer) => (answer as { error?: string } | undefined)?.error !== 'denied',
      (error) => error.code !== 'permission_denied',
    );
  },
  async HTTP(name, input, password) {
    // Method, path and body are derived from the operation itself, so the table needs no routes of
    // its own.
    const { method, path, body } = requestOf(operations[name] as Operation, input);
    const { port, token: authorization } = practice.doctors[0];
    const headers = {
      authorization,
      'x-user-password': passwordHeader(password),
      ...(body && { 'content-type': 'application/json' }),
    };
    const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, { method, headers, body });
    // Matches "authError":"permission_denied" as well as "error":"denied". Searching the raw text
    // instead of parsing it keeps a body that isn't JSON from throwing.
    return !/"(authError":"permission_|error":")denied"/.test(await answer.text());
  },
};

const anna = { title: 'Dr', name: 'Anna', surname: 'Weber' };
const letter = { patientId: 99, kind: 'letters', documentId: 99 };
const everybody = Object.keys(people);

/** Who may do what: a person who isn't named is refused, in a window and over HTTP alike. */
test.each<[Name, object, string[]]>([
  ['get-doctor', {}, everybody],
  ['delete-patient', { id: 99 }, ['chef']],
  ['mark-invoices-as-deleted', { ids: [99] }, ['chef', 'collègue']],
  ['mark-invoices-as-fully-deleted', { ids: [99] }, ['chef', 'collègue']],
  ['update-doctor', anna, ['chef', 'collègue']],
  ['archive-doctor', { archived: false }, ['chef', 'collègue']],
  ['save-doctor-key', { p12: [], password: '' }, ['chef', 'collègue']],
  ['replace-doctor-key', { p12: [], password: '' }, ['chef', 'collègue']],
  ['change-invoice-created-at', { id: 99 }, ['chef', 'secrétaire']],
  ['save-main-page', { value: null }, ['chef', 'collègue']],
  ['set-bank-details', { value: '' }, ['chef', 'collègue']],
  ['change-billing-settings', { bankDetailsAlert: '' }, ['chef', 'collègue']],
  ['change-billing-settings', { showCodeDetails: true }, everybody],
  ['get-pending-agreement', { type: 'full' }, everybody],
  ['request-agreement-code', { type: 'full' }, ['chef', 'collègue']],
  ['verify-agreement-code', { type: 'full' }, ['chef', 'collègue']],
  ['accept-agreement', { type: 'full', acceptanceData: {} }, ['chef', 'collègue']],
  ['accept-agenda-agreement', { type: 'agenda-dpa', acceptanceData: {} }, ['chef', 'collègue']],
  ['accept-dpa', { readingTimeSeconds: 0, scrollPercentage: 0, scrollEventsCount: 0 }, ['chef', 'collègue']],
  ['show-recovery-phrase', {}, ['chef']],
  ['get-backup-password', {}, ['chef']],
  ['mail-save-to-record', { patientId: 99, name: 'a.txt', data: 'YQ==' }, ['chef', 'secrétaire']],
  ['mail-record-sent', { marks: [letter], recipients: 'a@cabinet.example' }, ['chef', 'secrétaire']],
  ['create-user', { password: '' }, ['chef']],
  ['practice-users', { op: 'list' }, everybody],
  ['practice-users', { op: 'create', data: { password: 'max', doctors: ['10000001'] } }, ['chef']],
])('%s', async (name, input, allowed) => {
  for (const [route, ask] of Object.entries(roads)) {
    for (const person of everybody) {
      // Soft, so that one wrong result doesn't hide the remaining ones of the six per row. For
      // delete-patient only chef is listed: his two calls must give true, and the four of the
      // others false.
      expect.soft(await ask(name, input, person), `${person} by ${route}`).toBe(allowed.includes(person));
    }
  }
});
