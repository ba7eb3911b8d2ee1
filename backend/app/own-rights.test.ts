/*
 * Checks whose rights count when a window that is signed in at one doctor acts on another's data.
 * Three doctors share an installation: two have an administrator and a restricted secretary, the
 * third has only the administrator, whose password is remembered for all three. The setup signs
 * window 'w' in as the secretary, and the tests go on using that window and these databases. Their
 * order matters: the second moves the window to another doctor, and the third works from there.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { type Person, personOf } from '#shared/patients/same-person.ts';
import { setDoctorName, setStoredUserPassword } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { readCard, writeCard } from '../patients/cards/card.ts';
import { judgeCards } from '../patients/practice/same-person.ts';
import { jean } from '../patients/testing.ts';
import { sessionOf } from '../sessions/sessions.ts';
import { createUser, deleteUser, setUserDeniedPermissions } from '../users/users.ts';
import { answerWindow } from './app.ts';
import { runOperation } from './dispatch.ts';
import { addDoctor, openInstallation } from './testing.ts';

/**
 * Comes before the doctors, because `addDoctor` writes into whichever installation is current.
 */
const installation = openInstallation();
afterAll(installation.close);
const weber = addDoctor('10000001');
const klein = addDoctor('20000002');
const thill = addDoctor('30000003');

/** Léa may neither delete patients nor change settings. The administrator's password is remembered everywhere. */
beforeAll(async () => {
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  for (const here of [weber, klein, thill]) {
    setDoctorName('Dr', here.doctor);
    // The first user of a doctor becomes the administrator, so Anna must be created before Léa.
    await createUser(here, 'admin', { name: 'Anna' });
    setStoredUserPassword(here.doctor, 'admin');
    // Thill gets no account for Léa: her password fits nobody there, and only the remembered one
    // can open his data.
    if (here === thill) continue;
    const { id } = await createUser(here, 'léa', { name: 'Léa' });
    setUserDeniedPermissions(here, id, ['patient.delete', 'settings.access']);
  }
  await answerWindow('w', 'open-doctor', { doctor: weber.doctor, password: 'léa' });
});

const inWindow = (call: string, input: object, doctor?: string) => answerWindow('w', call, input, doctor);

// At Klein two identities compete, Léa's own account and the remembered administrator. If the
// remembered one won, the first two calls would pass.
test.each<[string, () => Promise<unknown>]>([
  ['delete a colleague’s patient', () => inWindow('delete-patient', { id: 1 }, klein.doctor)],
  ['lift her own denials there', () => inWindow('update-user-permissions', { id: 2 }, klein.doctor)],
  ['change the settings of the whole computer', () => inWindow('set-is-server', { value: true })],
])('a password remembered for the administrator does not let a secretary %s', async (_, act) => {
  await expect(act()).rejects.toMatchObject({ code: 'permission_denied' });
});

test('whoever has an account at a doctor acts with it, and elsewhere with the one remembered there', async () => {
  const whoAmI = operation('GET who', { needs: 'user', run: (_, { user }) => user?.userName });
  const everybody = operation('GET all', { needs: 'user', run: (_, call) => call.ofPractice(whoAmI, {}) });
  const viaThill = operation('GET via', {
    needs: 'user',
    // Takes a detour: Thill, where the call runs as Anna, asks everybody in turn. The answers must
    // still follow the window that began the call, so Léa stays Léa at Weber and Klein.
    run: (_, call) => call.ask(everybody, {}, thill.doctor),
  });
  const caller = { window: 'w', address: null, ...sessionOf('w') };
  for (const asked of [everybody, viaThill]) {
    const { answers } = await runOperation(asked, {}, caller);
    const names = Object.fromEntries(answers.map(({ doctor, answer }) => [doctor, answer]));
    expect(names).toEqual({ [weber.doctor]: 'Léa', [klein.doctor]: 'Léa', [thill.doctor]: 'Anna' });
  }
  const atThill = () => runOperation(viaThill, {}, caller);
  // The same caller is used again without a new sign-in: as soon as her password fits an account
  // at Thill, that account goes before the remembered one.
  const { id } = await createUser(thill, 'léa', { name: 'Léa' });
  expect((await atThill()).answers.map(({ answer }) => answer)).toEqual(['Léa', 'Léa', 'Léa']);
  // The next test needs Thill without an account for Léa.
  deleteUser(thill, id);
  // Names no password, yet the window must arrive at Klein as Léa and not as the remembered Anna.
  await inWindow('open-doctor', { doctor: klein.doctor });
  expect(sessionOf('w').user?.userName).toBe('Léa');
});

test('a colleague who does not know the person neither counts as failed nor makes her own password doubtful', async () => {
  // With nothing remembered and no account of her own, Léa now has no way into Thill's data.
  setStoredUserPassword(thill.doctor, null);
  const card = { ...jean, matricule: withCheckDigits('19850714123') };
  const theirs = writeCard(thill.db, null, { ...card, name: 'Jean Luc' });
  expect(await inWindow('search-practice-patients', { q: 'müller' })).toMatchObject({ failed: [] });
  const bring = { fromDoctor: thill.doctor, patientId: theirs };
  // The code and the colleague in the detail tell this refusal from one about her own password.
  for (const refused of [
    inWindow('bring-patient', bring),
    inWindow('get-patient', { id: theirs }, thill.doctor),
  ])
    await expect(refused).rejects.toMatchObject({
      code: 'target_doctor_unauthorized',
      detail: { colleague: thill.doctor },
    });

  // She creates the card from what she has typed.
  const first = await inWindow('create-patient', card);
  // The conflict with Thill's card is found although she can't open it.
  expect(first).toMatchObject({ error: 'exists', conflicts: [{ patientId: theirs, mayBeSame: true }] });
  // Her confirmation alone isn't enough: with the same number but the name Paul, the card is still
  // refused.
  const stranger = { ...card, name: 'Paul', confirmSameNumberOwner: true };
  expect(await inWindow('create-patient', stranger)).toMatchObject({ error: 'exists' });
  const id = (await inWindow('create-patient', { ...card, confirmSameNumberOwner: true })) as number;
  const [own, other] = [readCard(klein.db, id)!, readCard(thill.db, theirs)!].map(personOf) as [
    Person,
    Person,
  ];
  // Each of the two databases must hold the verdict, whichever side asks.
  expect([klein, thill].map(({ db }) => judgeCards(db, own, other))).toEqual(['same', 'same']);
});
