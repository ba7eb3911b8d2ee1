import { expect, test } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { testOnlineBackend } from '../online/testing.ts';
import { at, testAgendas } from './testing.ts';

const elise = { surname: 'Muller', name: 'Élise', email: 'elise@example.lu' };

/**
 * The person and the reason are taken from the service's own lists, because an online booking
 * needs the ids they have there.
 */
async function bookedVisit(patient: object = elise) {
  const here = testPractice();
  const online = await testOnlineBackend(here);
  const { persons, reasons } = online.backend.agenda;
  const patientTempId = await here.ask('add-temp-patient', patient);
  const { appointmentId: id } = await here.ask('book-appointment', {
    ...{ personId: persons[0]!.id, reasonId: reasons[0]!.id, startDatetime: at('08:00') },
    patientTempId: patientTempId as number,
  });
  return { ...here, ...online, id };
}

test('a patient and guests are invited, and the visit is known as one by video until it is cancelled', async () => {
  const { ask, id } = await bookedVisit();
  // Read from the appointment and not from the session, as this is where the agenda learns that a
  // visit is by video.
  const status = async () => (await ask('agenda-appointment', { id }))?.videoSessionStatus;
  expect(await ask('get-video-session', { id })).toMatchObject({ status: null, guests: [], maxGuests: 8 });
  const invited = await ask('create-video-session', { id });
  expect(invited).toMatchObject({ status: 'scheduled', patientInvited: true, emailSent: true });
  expect(await status()).toBe('scheduled');

  const guests = ['son@example.lu', 'bounce@example.lu'].map((email) => ({ email, name: 'Fils' }));
  const { guests: both } = await ask('invite-video-guests', { id, guests });
  // A mail that can't be delivered doesn't undo the invitation: the guest stays in the list,
  // marked as not reached.
  expect(both).toMatchObject([{ emailSent: true, online: false }, { emailSent: false }]);
  // Again, as after a lost answer.
  expect((await ask('invite-video-guests', { id, guests })).guests).toEqual(both);
  await ask('resend-video-guest', { id, guestId: both[1]!.id });
  // Guests are cancelled one by one, and the other one keeps his place.
  expect(await ask('cancel-video-guest', { id, guestId: both[1]!.id })).toMatchObject({ guests: [both[0]] });

  expect(await ask('join-video-session', { id })).toMatchObject({
    ...{ selfId: 'doctor', startAt: at('08:00'), patientName: null },
    signalUrls: [expect.stringMatching(/^ws:/)],
  });
  // Cancelling a second time gives the same answer instead of an error, so it can be repeated
  // after a lost answer.
  for (const _ of ['cancelled', 'again'])
    expect(await ask('cancel-video-session', { id })).toMatchObject({ status: null });
  expect(await status()).toBe(null);
});

test('what the service refuses has a reason of its own', async () => {
  // The address is empty, so there is nowhere to send the invitation. No session comes about, and
  // joining fails for that reason.
  const { ask, id } = await bookedVisit({ ...elise, email: '' });
  await expect(ask('create-video-session', { id })).rejects.toThrow('no_email');
  await expect(ask('join-video-session', { id })).rejects.toThrow('no_session');

  // A second visit, whose patient has an address, is needed to get as far as inviting guests.
  const visit = await bookedVisit();
  await visit.ask('create-video-session', { id: visit.id });
  const invite = (count: number, email = 'son@example.lu') =>
    visit.ask('invite-video-guests', {
      id: visit.id,
      guests: Array.from({ length: count }, () => ({ email, name: 'Fils' })),
    });
  await expect(invite(1, 'son@')).rejects.toThrow('invalid_email');
  // Nine is one more than the `maxGuests` of 8. The same address nine times still counts as nine,
  // as only guests already in the session are left out before sending.
  await expect(invite(9)).rejects.toThrow('guest_limit');
});

test('an offline agenda holds no consultations', async () => {
  const [{ ask, book }] = await testAgendas();
  // The appointment itself can be booked offline, so the refusal concerns only the video part.
  const id = await book('08:00', { patientTempId: await ask('add-temp-patient', elise) });
  await expect(ask('get-video-session', { id })).rejects.toThrow('video_needs_online_agenda');
  expect(await ask('agenda-appointment', { id })).toMatchObject({ videoSessionStatus: null });
});
