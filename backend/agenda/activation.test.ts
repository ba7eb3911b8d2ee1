import { afterEach, expect, test } from 'vitest';
import { type Desktop, OtherComputerError } from '#desktop/desktop.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { pendingAgendaActivations } from '../online/activation-state.ts';

// Pending activations live in the memory of the module, so one that a test leaves behind would
// still be there for the next.
afterEach(() => pendingAgendaActivations.clear());

async function newDoctor(signed: string[] = ['agenda', 'agenda-dpa']) {
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const here = testPractice();
  const registered = { id: 7, name: 'Dr Anne Weber', activationCode: 'ABC', signed };
  const backend = new Backend({ doctors: [registered] });
  const standIn = await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend(backend));
  // The id may be a string here, so that a test can send what a user mistypes.
  const activate = (doctorId: number | string = 7, code = 'ABC') =>
    here.ask('start-agenda-activation', { doctorId: doctorId as number, code });
  return { ...here, registered: backend.doctors[0]!, standIn, activate };
}

test('an activation whose answer is lost is repeated with the same keys', async () => {
  const { ask, activate, standIn, registered } = await newDoctor();
  standIn.next('cut');
  expect(await activate()).toMatchObject({ success: false, reason: 'offline' });
  expect(await ask('agenda-activation-state')).toMatchObject({ lastFailureReason: 'offline' });
  const key = registered.secretPublicKey;
  // The service has stored the key although its answer was lost. The repetition must bring the
  // same one, which works because the seed was saved before the first request.
  expect(key).toBeTruthy();
  expect(await activate()).toMatchObject({ success: true, doctorId: 7 });
  expect(registered.secretPublicKey).toBe(key);
  expect(await ask('agenda-registration')).toMatchObject({ doctorExternalId: '7', hasSeed: true });
});

test('the service’s refusals have their reasons', async () => {
  const { activate, standIn } = await newDoctor();
  expect(await activate('x')).toMatchObject({ reason: 'rejected', error: 'Invalid doctor id' });
  // An id that is no number becomes 0 and is turned down before any request is sent.
  expect(standIn.requests).toEqual([]);
  standIn.next('refuse');
  expect(await activate()).toMatchObject({ reason: 'unavailable' });
  for (let guess = 0; guess < 5; guess++)
    expect(await activate(7, 'no')).toMatchObject({ reason: 'invalid_id_or_code' });
  // After five wrong codes even the right one is refused.
  expect(await activate()).toMatchObject({ reason: 'too_many_attempts' });
});

test('an activation waits for the signatures', async () => {
  const { ask, activate, registered } = await newDoctor([]);
  expect(await ask('complete-agenda-activation')).toMatchObject({ reason: 'no_pending_activation' });
  expect(await activate()).toEqual({ success: false, reason: 'agreements_required', doctorId: 7 });
  expect((await ask('get-agenda-agreements')).pending).toHaveLength(2);
  expect(await ask('agenda-activation-state')).toMatchObject({ pending: true, doctorId: 7 });
  registered.signed = ['agenda', 'agenda-dpa'];
  // No id or code is passed: both come from the attempt that the service put off for the
  // signatures.
  expect(await ask('complete-agenda-activation')).toMatchObject({ success: true });
  expect(await ask('agenda-activation-state')).toMatchObject({ pending: false, documentsSigned: false });
});

test('after a restore on another computer the doctor activates again, with new keys', async () => {
  const { ask, activate, registered } = await newDoctor();
  await activate();
  const former = registered.secretPublicKey;
  // Opens only what the new computer has sealed. The seed from before the restore throws, as it
  // would on a foreign computer.
  const decrypt = (sealed: string) => {
    if (!sealed.startsWith('new:')) throw new OtherComputerError();
    return sealed.slice(4);
  };
  setDesktop({
    secure: { ...testMigrationContext.secure, encrypt: (text: string) => `new:${text}`, decrypt },
  } as Desktop);
  expect(await ask('agenda-registration')).toMatchObject({ doctorExternalId: '7', hasSeed: false });
  // Even with a wrong code, the unreadable seed is replaced before the service is asked. The
  // former id goes with it, as the next line shows.
  expect(await activate(7, 'no')).toMatchObject({ success: false });
  expect(await ask('agenda-registration')).toMatchObject({ doctorExternalId: null });
  expect(await activate()).toMatchObject({ success: true });
  expect(registered.secretPublicKey).not.toBe(former);
});

test('a doctor of an offline agenda activates only to go online with it', async () => {
  const { ask, activate } = await newDoctor();
  await ask('choose-offline-agenda');
  expect(await activate()).toMatchObject({ reason: 'rejected', error: 'The practice agenda is offline' });
  const input = { doctorId: 7, code: 'ABC', goOnline: true };
  expect(await ask('start-agenda-activation', input)).toMatchObject({ success: true });
  // The activation alone doesn't switch the practice to the online agenda.
  expect((await ask('agenda-registration')).practiceMode).toBe('offline');
});
