import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { pairs } from '#shared/patients/same-person.fixture.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';
import { testAccount, testOnlineBackend } from '../../online/testing.ts';
import { addPatient, type PatientRow, readCard } from '../../patients/patients.ts';
import { areStrangers, keptFamilies } from './strangers.ts';

test.each(pairs.filter(({ account }) => account))('$title: the card is $account', async (pair) => {
  const here = testPractice();
  const card = readCard(here.db, addPatient(here, { ...pair.card, address: '' } as object) as number)!;
  const numbered = [{ account: 501, holder: pair.given, card }];
  // The family is empty rather than missing. A missing one would give null, while this leaves the
  // verdict to the holder and the card alone.
  const strangers = await areStrangers(here, numbered, async () => new Map([[501, []]]));
  expect(strangers).toEqual([pair.account === 'stranger']);
});

test('a parent’s account may have the card of a child whom the app names otherwise, and no stranger’s', async () => {
  const { db, ...here } = testPractice();
  const [child, stranger] = ['Joseph', 'Luc'].map((name, index) => {
    // The index sets the year of birth: Joseph's number begins with 20100601, which fits the birth
    // date of Jos below, and Luc's with 20110601, which fits nobody in the family.
    const matricule = withCheckDigits(`201${index}0601123`);
    return readCard(db, addPatient({ db, ...here }, { surname: 'Thill', name, matricule }) as number)!;
  }) as [PatientRow, PatientRow];
  const holder = { surname: 'Thill', name: 'Anne', birthDate: '1985-07-14' };
  const member = { patientId: 502, relationshipType: 'child' as const };
  const jos = { ...member, lastName: 'Thill', firstName: 'Jos', birthDate: '2010-06-01' };
  const numbered = [child, stranger].map((card) => ({ account: 501, holder, card }));
  const readFamilies = async () => new Map([[501, [jos]]]);
  expect(await areStrangers({ db, ...here }, numbered, readFamilies)).toEqual([false, true]);
});

test('a silent service holds up only the first looks at a day, and its late answer counts', async () => {
  const here = testPractice();
  const { backend } = await testOnlineBackend(here);
  const family = [{ patientId: 504, relationshipType: 'child' }];
  backend.accounts.push(
    ...[501, 502, 503].map((id) => testAccount({ id, family })),
    testAccount({ id: 504 }),
  );
  const answers = onlineBackend(backend);
  let beforeAnswer: Promise<unknown> | undefined;
  // `beforeAnswer` is read anew at each request, so a look can be delayed by setting it just
  // before.
  const { requests, next } = await testStandIn('VUZO_ONLINE_BACKEND', async (request) => {
    await beforeAnswer;
    return answers(request);
  });
  /** Whether the family was there, whether the look took the full three seconds, and how many requests it sent. */
  const look = async (account: number) => {
    const [start, before] = [Date.now(), requests.length];
    const has = (await keptFamilies(here, [account])).has(account);
    return [has, Date.now() - start > 2_900, requests.length - before];
  };
  next('refuse');
  // A refusal leaves nothing in memory and ends the reading, so the next look sends a request of
  // its own.
  expect(await look(501)).toEqual([false, false, 1]);
  expect(await look(501)).toEqual([true, false, 1]);
  beforeAnswer = wait(1000);
  // One second is below the limit of three, so this look still waits for the family and has it.
  expect(await look(502)).toEqual([true, false, 1]);
  const late = Promise.withResolvers<void>();
  beforeAnswer = late.promise;
  // Both looks start before any request has arrived, so each counts the same single request that
  // they share.
  expect(await Promise.all([look(503), look(503)])).toEqual(Array(2).fill([false, true, 1]));
  // The silent request is still open but its wait has run out, so this look neither waits nor asks
  // again.
  expect(await look(503)).toEqual([false, false, 0]);
  late.resolve();
  await expect.poll(() => look(503)).toEqual([true, false, 0]);
});
