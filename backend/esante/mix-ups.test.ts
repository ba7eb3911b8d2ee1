import { expect, test } from 'vitest';
import { testStandIn } from '#stand-ins/testing.ts';
import { setSession } from '../sessions/sessions.ts';
import { esantePractice, jos, PIN } from './testing.ts';

/**
 * Compares the code alone, so a refusal may carry other details, such as a status or a text.
 */
const refusal = (code: string) => expect.objectContaining({ code });
const josByMatricule = { matricule: jos.matricule, lastname: '', firstname: '', birthDate: '' };

async function readyToSend() {
  const practice = await esantePractice();
  const { ask, record } = practice;
  await ask('enter-esante-pin', { pin: PIN });
  // The empty names don't matter here: with a matricule, the search request leaves them out.
  const [patient] = await ask('find-shared-patients', josByMatricule);
  const send = async (sectionText: string, subject = 'letter') => {
    // A failure forgets the typed PIN, so a send that follows a failed one has to bring it again.
    await ask('enter-esante-pin', { pin: PIN });
    const cda = { level: '1' as const, sectionTitle: 'Lettre', sectionText, entries: [] };
    await ask('send-shared-cda', { patient: patient!, subject, metadata: { documentTitle: 'Lettre' }, cda });
  };
  // A document and the correction that replaced it count as one.
  const valid = () => record.documents.filter(({ isReplaced }) => !isReplaced).length;
  return { ...practice, send, valid };
}

test('a refused correction doesn’t forget the document whose answer was lost', async () => {
  const { send, valid, standIn, record } = await readyToSend();
  standIn.next('cut', 'POST /dsp-xdsrep');
  await expect(send('Avant')).rejects.toThrow();
  // This makes the second send a plain refusal. The third must still replace what the first left
  // behind: without that memory, two valid documents would remain.
  record.errors.push('XDSRegistryBusy');
  await expect(send('Après')).rejects.toEqual(refusal('esante_failed'));
  await send('Après');
  expect(valid()).toBe(1);
});

test('an unreadable answer to an upload isn’t taken for a refusal', async () => {
  const { send, valid, record } = await readyToSend();
  let isGarbled = true;
  await testStandIn('VUZO_DSP', async (request) => {
    const answer = await record.handler(request);
    if (!isGarbled || request.url.pathname !== '/dsp-xdsrep') return answer;
    isGarbled = false;
    return { body: '<html>Maintenance</html>' };
  });
  await expect(send('Lettre')).rejects.toThrow();
  await send('Lettre', 'another dialog');
  expect(valid()).toBe(1);
});

test('two windows that send the same document at once store it once, and both succeed', async () => {
  const { ask, send, valid } = await readyToSend();
  await ask('enter-esante-pin', { pin: PIN });
  await Promise.all([send('Lettre', 'one'), send('Lettre', 'other')]);
  expect(valid()).toBe(1);
});

test('of two people under one matricule, each has his own record', async () => {
  const { ask, record } = await esantePractice();
  record.patients.push({ ...jos, firstName: 'Marie', recordId: '90000001' });
  await ask('enter-esante-pin', { pin: PIN });
  const found = await ask('find-shared-patients', josByMatricule);
  expect(found.map(({ dspId }) => dspId.split('^')[0])).toEqual(['91107543', '90000001']);
});

test('a summary that other programs send without storing it is reported as sent', async () => {
  const { ask, record } = await esantePractice();
  const data = { allergy1Agent: 'Pénicilline' };
  // The PIN comes with the call itself, so nothing is typed beforehand.
  const answer = await ask('post-adult-patient-summary', { patientId: 1, data, pinCode: PIN });
  expect(answer).toMatchObject({ success: true });
  expect(record.documents).toHaveLength(1);
});

test('somebody else who signs in to the same account needs the card’s PIN', async () => {
  const { ask, doctor } = await esantePractice();
  setSession('test', { doctor, user: null, password: 'doctor' });
  await ask('enter-esante-pin', { pin: PIN });
  await ask('find-shared-patients', josByMatricule);
  // The doctor and the window stay the same. Just the password differs, and that has to be enough
  // to drop the typed PIN.
  setSession('test', { doctor, user: null, password: 'secretary' });
  await expect(ask('find-shared-patients', josByMatricule)).rejects.toEqual(refusal('esante_pin_needed'));
  setSession('test', null);
});

test('a newborn under his mother’s number doesn’t open her record in the portal', async () => {
  const { ask, db } = await esantePractice();
  expect(await ask('get-esante-person', { patientId: 1 })).toMatchObject({ matricule: jos.matricule });
  // The matricule stays in the row, while the name and birth date no longer fit the person it
  // belongs to.
  db.run`UPDATE patients SET name = 'Léa', birth_date = '2026-12-01' WHERE id = 1`;
  expect(await ask('get-esante-person', { patientId: 1 })).toMatchObject({ matricule: null });
});
