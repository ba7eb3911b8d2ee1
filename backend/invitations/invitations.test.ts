import { expect, test } from 'vitest';
import { STORED_SECRET } from '#shared/invitations/sms-provider.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import type { DoctorData } from '../core/database.ts';
import { testAccount, testOnlineBackend } from '../online/testing.ts';
import { readCard, writeCard } from '../patients/cards/card.ts';
import { keepAnswer } from '../patients/practice/same-person.ts';
import { jean } from '../patients/testing.ts';
import { startTestServer } from '../server/testing.ts';
import { listPatientsForInvite, normalizePatientPhones } from './cards.ts';

/**
 * The spaces around the subject are deliberate: a later test expects the campaign to hold
 * "Rendez-vous" without them.
 */
const email = {
  channel: 'email',
  messageTemplate: 'Bonjour',
  emailSubject: ' Rendez-vous ',
  emailReplyTo: 'cabinet@exemple.lu',
} as const;
const invites = [{ patientId: 7, email: 'anna@exemple.lu' }];

test('a window learns that an SMS secret is stored, never the secret, and saving the form keeps it', async () => {
  const here = testPractice();
  const { standIn } = await testOnlineBackend(here);
  const account = { sms_provider: 'twilio', twilio_account_sid: 'AC1', twilio_auth_token: 'geheim' } as const;
  const saved = await here.ask('save-notification-settings', { ...account, sms_enabled: true });
  expect(saved).toMatchObject({ ...account, twilio_auth_token: STORED_SECRET, sms_enabled: true });
  expect(await here.ask('get-notification-settings')).toEqual(saved);

  // `saved` carries the placeholder in `twilio_auth_token`, just as a form would send it back.
  await here.ask('save-notification-settings', { ...saved, twilio_sms_sender: 'DrWeber' });
  expect(JSON.parse(String(standIn.requests.at(-1)!.body))).toMatchObject({ twilio_sms_sender: 'DrWeber' });
  const atService = await fetch(`${standIn.address}/calendar/manage/notification-settings`, {
    headers: { 'x-doctor-secret-pubkey': String(standIn.requests[0]!.headers['x-doctor-secret-pubkey']) },
  });
  expect(await atService.json()).toMatchObject({ twilio_auth_token: 'geheim', twilio_sms_sender: 'DrWeber' });
});

test('a wave whose answer got lost is unknown, and sending it again invites nobody twice', async () => {
  const here = testPractice();
  const { standIn, backend } = await testOnlineBackend(here);
  backend.accounts.push(testAccount({ email: 'anna@exemple.lu' }));
  const wave = { ...email, invites, requestKey: '3b241101-e2bb-4255-8caf-4136c566a962' };
  standIn.next('cut');
  await expect(here.ask('send-patient-invites', wave)).rejects.toMatchObject({
    code: 'service_outcome_unknown',
  });
  // The same `requestKey` goes out again, so the list must hold one invite for patient 7, not two.
  await here.ask('send-patient-invites', wave);
  expect(await here.ask('get-patient-invites')).toMatchObject([{ local_patient_id: 7, status: 'pending' }]);

  const [campaign] = await here.ask('get-invite-campaigns');
  expect(campaign).toMatchObject({ email_subject: 'Rendez-vous', progress: { total: 1 } });
  expect(await here.ask('stop-invite-campaign', { campaignId: campaign!.id })).toMatchObject({
    status: 'stopped',
  });
  expect(await here.ask('find-registered-patients', { contacts: invites })).toEqual({
    registeredPatientIds: [7],
  });
});

// Each case spoils one field of an otherwise valid wave. The blank template and subject show that
// whitespace counts as empty, and the last address lacks a top-level domain.
test.each([
  ['No invites provided', { ...email, invites: [] }],
  ['Message template is required', { ...email, invites, messageTemplate: ' \n' }],
  ['Email subject is required', { ...email, invites, emailSubject: ' ' }],
  ['Valid reply-to email is required', { ...email, invites, emailReplyTo: 'cabinet@exemple' }],
])('a wave is refused before anything is sent: %s', async (code, wave) => {
  const here = testPractice();
  const { standIn } = await testOnlineBackend(here);
  await expect(here.ask('send-patient-invites', wave)).rejects.toMatchObject({ code });
  // An empty request list proves that the checks run before the service is asked for anything.
  expect(standIn.requests).toEqual([]);
});

test('without an online agenda nobody is invited', async () => {
  const here = testPractice();
  await expect(here.ask('send-patient-invites', { ...email, invites })).rejects.toMatchObject({
    code: 'agenda_not_online',
  });
});

/** The test databases hold the agenda's documents unsigned. */
const sign = ({ db }: DoctorData) => db.run`UPDATE user_agreement SET accepted_at = '2026-01-01'`;

test('a practice’s wave tells the service whose patient each one is', async () => {
  const [sender, stranger, colleague] = [testPractice(), addDoctor(), addDoctor('30000003')];
  const { standIn, backend } = await testOnlineBackend(sender, colleague);
  // `doctor` is a place in the list of sender and others: 0 is the sender, 1 the stranger and 2
  // the colleague.
  const invite = (patientId: number, doctor: number) => ({ ...invites[0]!, patientId, doctor });
  const wave = { ...email, senderName: 'Cabinet', invites: [invite(1, 0), invite(2, 1), invite(3, 2)] };
  const others = [stranger, colleague].map(({ doctor }) => ({ code: doctor }));
  const send = () => sender.ask('send-practice-invites', { others, wave });
  // The sender has an account but unsigned agreements, which gives another refusal than a missing
  // account would.
  await expect(send()).rejects.toMatchObject({ code: 'Practice doctor unavailable' });
  sign(sender);
  await send();
  // The first recorded request is already the wave: the refused attempt sent nothing, and an email
  // wave doesn't read the SMS settings.
  const { headers, body } = standIn.requests[0]!;
  // The header names only the colleague, since the sender is place 0 and is left out of it.
  expect(headers['x-practice-doctor-secret-pubkeys']).toBe(backend.doctors[1]!.secretPublicKey);
  // Patient 2 is gone with the stranger, and the colleague's patient moves from place 2 to place
  // 1, matching the shortened list of doctors.
  expect(JSON.parse(String(body)).invites).toEqual([invite(1, 0), invite(3, 1)]);
  expect(await colleague.ask('get-patient-invites')).toMatchObject([
    { local_patient_id: 3, status: 'skipped', skip_reason: 'practice_copy' },
  ]);

  // The message itself passes, because an SMS needs no subject or reply address. The wave then
  // stops at the settings, where no provider was saved.
  const sms = { ...wave, channel: 'sms' as const };
  await expect(sender.ask('send-practice-invites', { others, wave: sms })).rejects.toMatchObject({
    code: 'SMS provider not configured',
  });
});

test('another program must hold the colleague’s token, and name each doctor once', async () => {
  const practice = await startTestServer();
  try {
    const [sender, colleague] = practice.doctors;
    sign(sender);
    await testOnlineBackend(sender, colleague);
    const wave = { ...email, senderName: 'Cabinet', invites: [{ ...invites[0]!, doctor: 1 }] };
    const send = async (...tokens: string[]) => {
      const others = tokens.map((token) => ({ code: colleague.doctor, token, password: null }));
      const answer = await fetch(`http://127.0.0.1:${sender.port}/api/practice-invites/send`, {
        method: 'POST',
        headers: { authorization: sender.token, 'content-type': 'application/json' },
        body: JSON.stringify({ others, wave }),
      });
      return answer.status;
    };
    // A wrong token is a matter of access and gives 403. The two 400s are malformed waves: the
    // colleague named twice, then no colleague at all, which leaves `doctor: 1` pointing past the
    // end of the list.
    expect(await send('wrong')).toBe(403);
    expect(await send(colleague.token, colleague.token)).toBe(400);
    expect(await send()).toBe(400);
    expect(await send(colleague.token)).toBe(200);
  } finally {
    // Stops the server even when an expectation above fails.
    await practice.stop();
  }
});

test('only the contact that the page showed is corrected on the cards of a person', async () => {
  const [here, colleague] = [testPractice(), addDoctor()];
  const [own, theirs] = [
    writeCard(here.db, null, { ...jean, phone: '621 123 456 / 26 12 34', email: 'a@b.lu' }),
    writeCard(colleague.db, null, { ...jean, phone: '26 12 34', email: 'c@d.lu' }),
  ];
  const shown = '621 123 456 / 26 12 34';
  const contacts = () =>
    [readCard(here.db, own), readCard(colleague.db, theirs)].map((card) => [card?.phone, card?.email]);
  for (const [at, id] of [
    [here, own],
    [colleague, theirs],
  ] as const)
    await at.ask('set-patient-phone', { id, phone: '621 999 999', shown });
  await here.ask('set-patient-email', { id: own, email: '', shown: 'a@b.lu' });
  // On the first card the new number replaces 621 123 456 and the second one stays. The
  // colleague's card never held the corrected number, so it must not gain the new one.
  expect(contacts()).toEqual([
    ['621 999 999, 26 12 34', null],
    ['26 12 34', 'c@d.lu'],
  ]);
  // An empty phone removes the first of the shown numbers. 26 12 34 was shown too, yet it has to
  // survive on both cards.
  for (const [at, id] of [
    [here, own],
    [colleague, theirs],
  ] as const)
    await at.ask('set-patient-phone', { id, phone: '', shown: '621 999 999, 26 12 34' });
  expect(contacts().map(([phone]) => phone)).toEqual(['26 12 34', '26 12 34']);

  // The card was corrected while the page was open. The colleague's never had the wrong number.
  const correction = { phone: '621 777 777', shown: '621 999 999' };
  // This card now holds 26 12 34, while the page had loaded 621 999 999, so the correction is
  // refused and the refusal carries the present contact.
  await expect(
    here.ask('set-patient-phone', { id: own, ...correction, loaded: '621 999 999' }),
  ).rejects.toMatchObject({ code: 'changed_meanwhile', detail: { present: { contact: '26 12 34' } } });
  // Here `loaded` matches the card, so there is no conflict. The number to be corrected simply
  // isn't on it, which is answered with `isMeant: false` and an unchanged phone.
  expect(
    await colleague.ask('set-patient-phone', { id: theirs, ...correction, loaded: '26 12 34' }),
  ).toMatchObject({ phone: '26 12 34', isMeant: false });
});

test('a corrected number takes the first place on the card', async () => {
  const here = testPractice();
  const id = writeCard(here.db, null, { ...jean, phone: '621 123 456 / 26 12 34' });
  const correct = async (phone: string) => (await here.ask('set-patient-phone', { id, phone })).phone;
  // The same digits in another notation are recognised as the first number, so it is rewritten and
  // not added a second time.
  expect(await correct('621-123-456')).toBe('621 123 456, 26 12 34');
  expect(await correct(' +33 612345678 ')).toBe('+33 612345678, 26 12 34');
  // The page shows the whole field, which then comes back with one number changed.
  expect(await correct('+33 612345678, 26 12 35')).toBe('+33 612345678, 26 12 35');
  // Clearing the field drops only the first number, and 26 12 35 moves up.
  expect(await correct('')).toBe('26 12 35');
  expect(await here.ask('set-patient-email', { id, email: ' a@b.lu ' })).toMatchObject({ email: 'a@b.lu' });

  // Emptying `phone_clean` gives the normalisation exactly one card to fill, hence the count of 1
  // below.
  here.db.run`UPDATE patients SET phone_clean = NULL`;
  here.db
    .run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (${id}, '{}', '2026-02-01 10:00:00')`;
  expect(normalizePatientPhones(here.db)).toEqual({ normalized: 1 });
  const other = { uuid: '0'.repeat(32) };
  keepAnswer(here.db, readCard(here.db, id)!, other, true);
  expect(listPatientsForInvite(here.db)).toMatchObject([
    { id, last_visit: '2026-02-01 10:00:00', answers: { [other.uuid]: true } },
  ]);
});
