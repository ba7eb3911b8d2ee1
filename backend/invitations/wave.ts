/*
 * Sends waves of invitations through the online agenda, either for one doctor's patients or for
 * those of several doctors in the name of one. Both operations complete the message with
 * `checkedMessage` and hand it over in a single request under a request key. The practice wave
 * first checks the shape of the list, then the caller's access to each doctor, then the sender's
 * account and agreements. Only then does it renumber the doctors for the service, which knows them
 * by public key and not by code.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { Channel } from '#shared/invitations/campaigns.ts';
import { isReplyAddress } from '#shared/invitations/composer.ts';
import { isSmsConfigured } from '#shared/invitations/sms-provider.ts';
import { filled, listOf, rowId, shortText, text, whole } from '../core/calls/fields.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { type Call, operation } from '../core/operation.ts';
import { accessRefusals, Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import { databaseOf, heldColleagues } from '../db/doctor-databases.ts';
import { extractSecretPublicKeyFromSeed } from '../online/online.ts';
import { readNotificationSettings } from './notifications.ts';
import { getInviteSender } from './senders.ts';
import { askAgendaService } from './service.ts';

/** The service queues thousands of messages before it answers. */
const WAVE_SECONDS = 120;
/**
 * The operation may run for 130 seconds and the request to the service for 120, so the request
 * gives up first and its own error can still reach the caller.
 */
const seconds = WAVE_SECONDS + 10;
const timeoutMs = WAVE_SECONDS * 1000;

const invite = { patientId: rowId, phone: shortText.optional(), email: shortText.optional() };
const message = {
  /** Whatever isn't "email" is an SMS. */
  channel: z
    .unknown()
    .transform((channel) => (channel === 'email' ? 'email' : 'sms')) as unknown as z.ZodType<
    Channel,
    Channel
  >,
  messageTemplate: text('').catch(''),
  language: shortText.trim().default('').catch(''),
  emailSubject: shortText.trim().default('').catch(''),
  emailReplyTo: shortText.trim().default('').catch(''),
  /** Makes it safe to send the same wave again, when its answer was lost. */
  requestKey: z.uuid().optional().catch(undefined),
};
type Message = z.output<z.ZodObject<typeof message>>;

/** Checks a wave before anything leaves, and completes it. */
function checkedMessage({ channel, messageTemplate, ...wave }: Message) {
  // Trimming serves the check only. The template is passed on with its spaces and line breaks.
  if (!messageTemplate.trim()) refuse('Message template is required');
  const { emailSubject, emailReplyTo } = wave;
  if (channel === 'email' && !emailSubject) refuse('Email subject is required');
  if (channel === 'email' && !isReplyAddress(emailReplyTo)) refuse('Valid reply-to email is required');
  // For an SMS the subject and reply address are left out altogether, since spreading `false` adds
  // nothing. Without a key from the caller each call gets a fresh one, so only a caller who sends
  // his own key can repeat a wave as the same one.
  return {
    messageTemplate,
    channel,
    language: wave.language || 'fr',
    ...(channel === 'email' && { emailSubject, emailReplyTo }),
    requestKey: wave.requestKey ?? randomUUID(),
  };
}

export const sendPatientInvites = operation('POST patients-send-invites', {
  needs: 'settings.access',
  seconds,
  largeInput: true,
  input: { invites: listOf(z.object(invite)).catch([]), ...message },
  run({ invites, ...wave }, call) {
    // A list that couldn't be read was turned into an empty one by the input, so it is refused
    // here as well.
    if (!invites.length) refuse('No invites provided');
    const json = { invites, ...checkedMessage(wave) };
    return askAgendaService(call, 'POST patient-invites', { json, timeoutMs, ifLost: 'repeat' });
  },
});

const practiceWave = z.object({
  /** `doctor` says whose patient it is: 0 is the sender, and 1 the first of the others. */
  invites: listOf(z.object({ ...invite, doctor: whole })),
  ...message,
  senderName: shortText.trim().default(''),
  smsSender: shortText.trim().default(''),
});

const malformed = [400, { error: 'invalid_input' }] as const;
const denied = [403, { error: 'target_doctor_unauthorized' }] as const;

/** Invites the patients of several doctors in the name of one. */
export const sendPracticeInvites = operation('POST practice-invites/send', {
  needs: 'settings.access',
  others: true,
  seconds,
  largeInput: true,
  input: { others: listOf(z.object({ code: filled }), 1000), wave: practiceWave },
  refusals: { invalid_input: malformed, target_doctor_unauthorized: denied },
  async run({ others, wave }, call) {
    // The caller is put first, which makes `doctor: 0` mean the sender.
    const doctors = [call.doctor, ...others.map(({ code }) => DoctorCode.parse(code))];
    // With doctors [A, B], an invite for doctor 2 finds nothing and spoils the wave. A code named
    // twice fails as well, because `indexOf` returns its first place and not the second.
    const isWhole =
      wave.invites.length > 0 &&
      doctors.every((doctor, index) => doctor && doctors.indexOf(doctor) === index) &&
      wave.invites.every(({ doctor }) => doctors[doctor]);
    if (!isWhole) refuse('invalid_input', { field: 'wave' });
    return sendPracticeWave(call, doctors as DoctorCode[], wave);
  },
});

async function sendPracticeWave(call: Call, doctors: DoctorCode[], wave: z.output<typeof practiceWave>) {
  // The caller is looked up in the same way as the others. The results keep the order of
  // `doctors`, which the lookup by index below relies on, and one refusal ends the whole wave.
  const senders = await Promise.all(doctors.map((doctor) => senderAt(call, doctor)));
  const [sender] = senders;
  // Only the sender's issue stops the wave. Another doctor without an account merely loses his
  // patients from it, and his unsigned agreements don't matter.
  if (sender!.issue === 'account') refuse('Practice sender account unavailable');
  if (sender!.issue) refuse('Practice doctor unavailable');
  const { invites, senderName, smsSender, ...rest } = wave;
  const message = checkedMessage(rest);
  // The settings are fetched for an SMS wave only, so an email wave costs no extra request.
  if (message.channel === 'sms' && !isSmsConfigured(await readNotificationSettings(call)))
    refuse('SMS provider not configured');

  // The service knows doctors by their keys, so those without one drop out, and the others move up.
  const withKey = doctors.filter((_, index) => senders[index]!.hasAccount);
  const json = {
    ...message,
    senderName,
    ...(message.channel === 'sms' && { smsSender }),
    invites: invites.flatMap(({ doctor, ...invite }) => {
      // With doctors [A, B, C] and no account for B, `withKey` is [A, C]: an invite for doctor 2
      // gets place 1, and one for doctor 1 is dropped.
      const place = withKey.indexOf(doctors[doctor]!);
      return place < 0 ? [] : { ...invite, doctor: place };
    }),
  };
  if (!json.invites.length) refuse('No patients with a practice doctor account');
  // The sender has an account, or the wave would have been refused above, so he is first in
  // `withKey` and `slice(1)` removes exactly him. The order of the keys must stay that of
  // `withKey`, because place 1 in the invites means the first key here.
  const keys = withKey.slice(1).map((doctor) => extractSecretPublicKeyFromSeed(databaseOf(doctor)));
  const headers = { 'X-Practice-Doctor-Secret-PubKeys': keys.join(',') };
  return askAgendaService(call, 'POST patient-invites/practice', {
    json,
    headers,
    timeoutMs,
    ifLost: 'repeat',
  });
}

const senderRefusals: readonly RefusalCode[] = [...accessRefusals, 'target_doctor_not_on_server'];

/** Refuses unless the caller may invite that doctor's patients, too. */
async function senderAt(call: Call, doctor: DoctorCode) {
  // A colleague must be among those held for the caller before his data is asked for. The caller
  // himself needs no such check.
  if (doctor !== call.doctor && !heldColleagues(call.doctor).includes(doctor))
    refuse('Practice doctor unavailable');
  try {
    return await call.ask(getInviteSender, {}, doctor);
  } catch (error) {
    // Refusals of access become one code, which is answered with 403. Any other error goes on
    // unchanged, so that a real fault isn't reported as a missing permission.
    if (error instanceof Refusal && senderRefusals.includes(error.code)) refuse('target_doctor_unauthorized');
    throw error;
  }
}
