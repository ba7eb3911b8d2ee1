/*
 * Collects the operations of the invitation pages into the one table that the feature registers.
 * Work on the cards stays in the local database, with the long patient list computed in a worker.
 * Invites and campaigns live at the online agenda, so those operations forward to
 * `askAgendaService` and give its answer the expected type. Answers that must be lists pass
 * through `listIn` first, because a cast alone would check nothing at run time.
 */
import { z } from 'zod';
import type { InviteCampaign, PatientInvite } from '#shared/invitations/campaigns.ts';
import type { InviteCard } from '#shared/invitations/people.ts';
import { filled, flag, listOf, rowId, shortText } from '../core/calls/fields.ts';
import { getPractice } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { askWorker, rawJsonAnswer } from '../core/processes/worker.ts';
import { ONLINE_SECONDS } from '../online/online.ts';
import { normalizePatientPhones, setPatientEmail, setPatientMainPhone, setPhoneClean } from './cards.ts';
import { notificationOperations } from './notifications.ts';
import type { patientTasks } from './patients.worker.ts';
import { senderOperations } from './senders.ts';
import { askAgendaService } from './service.ts';
import { sendPatientInvites, sendPracticeInvites } from './wave.ts';

/**
 * The tasks are imported as a type only, so the worker's module isn't loaded here and the calls
 * are still checked.
 */
const patients = askWorker<typeof patientTasks>('invitations-patients');

/** An action on a campaign. The service answers with the campaign's new state. */
const campaignAction = (action: string) =>
  operation(`POST patient-invites-campaign-${action}`, {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    input: { campaignId: rowId.optional() },
    // An answer of null becomes an empty object, so callers can read the optional fields without a
    // check.
    run: async ({ campaignId }, call) =>
      ((await askAgendaService(call, `POST patient-invites/campaign/${action}`, {
        json: { campaignId },
        ifLost: 'tell',
      })) ?? {}) as { status?: string; skippedPermanent?: number; reset?: number },
  });

/** The contact as the page had read it from this card, to notice a change since. */
const loaded = shortText.nullish();

const cardOperations = {
  'get-patients-for-invite': operation('GET patients-for-invite', {
    needs: 'settings.access',
    input: { practice: flag.optional().catch(undefined) },
    // The worker gets the path of the database and opens its own reading connection. Its answer is
    // already encoded JSON and is passed on as it is. With `practice` it is an object with
    // `patients` and `practiceName`, otherwise the bare list.
    async run({ practice }, { db }) {
      const json = practice
        ? patients.listWith(db.file, getPractice()?.practiceName ?? '')
        : patients.list(db.file);
      return rawJsonAnswer<InviteCard[]>(await json);
    },
  }),
  'normalize-patient-phones': operation('POST patients-normalize-phones', {
    needs: 'user',
    run: (_, { db }) => normalizePatientPhones(db),
  }),
  'set-patient-phone': operation('PUT patients/:id/phone', {
    needs: 'user',
    input: { id: rowId, phone: shortText, shown: shortText.optional(), loaded },
    // `shown` and `loaded` differ: `shown` is the contact that the page displayed for the person,
    // perhaps from a colleague's card, while `loaded` is what this very card held. A mismatch with
    // `loaded` is refused as `changed_meanwhile`.
    run: ({ id, phone, shown, loaded }, call) => setPatientMainPhone(call, id, phone, shown, loaded),
  }),
  'set-patient-email': operation('PUT patients/:id/email', {
    needs: 'user',
    input: { id: rowId, email: shortText, shown: shortText.optional(), loaded },
    run: ({ id, email, shown, loaded }, call) => setPatientEmail(call, id, email, shown, loaded),
  }),
  'set-patient-phone-digits': operation('PUT patients/:id/phone-clean', {
    needs: 'user',
    input: { id: rowId, phoneClean: shortText.nullable() },
    // An empty string is stored as null, so a card without digits has one form only.
    run: ({ id, phoneClean }, { db }) => setPhoneClean(db, id, phoneClean || null),
  }),
};

const contact = z.object({ patientId: rowId, phone: filled.optional(), email: filled.optional() });

export const invitationOperations = {
  ...notificationOperations,
  ...senderOperations,
  ...cardOperations,
  'send-patient-invites': sendPatientInvites,
  'send-practice-invites': sendPracticeInvites,
  'get-patient-invites': operation('GET patient-invites', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    // The cast comes after `listIn`, which has checked that it is a list but not what its entries
    // look like.
    run: async (_, call) => listIn(await askAgendaService(call, 'GET patient-invites')) as PatientInvite[],
  }),
  /** Which of these people use the patient app. */
  'find-registered-patients': operation('POST patient-invites-registered-check', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    largeInput: true,
    input: { contacts: listOf(contact) },
    // A question in spite of the POST: the contacts travel in the body because there may be very
    // many of them.
    run: async ({ contacts }, call) =>
      (await askAgendaService(call, 'POST patient-invites/registered-check', {
        json: { contacts },
        ifLost: 'read',
      })) as {
        registeredPatientIds: number[];
      },
  }),
  'get-current-invite-campaign': operation('GET patient-invites-campaign', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    // Null is a valid answer here and means that there is no current campaign, so it isn't treated
    // as a failure as it is for the lists.
    run: async (_, call) =>
      (await askAgendaService(call, 'GET patient-invites/campaign')) as InviteCampaign | null,
  }),
  'get-invite-campaigns': operation('GET patient-invites-campaigns', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    run: async (_, call) =>
      listIn(await askAgendaService(call, 'GET patient-invites/campaigns')) as InviteCampaign[],
  }),
  'stop-invite-campaign': campaignAction('stop'),
  'continue-invite-campaign': campaignAction('continue'),
  'send-invite-campaign': campaignAction('send'),
  'resend-failed-invites': campaignAction('resend-failed'),
};

/** Taking another answer for an empty list would invite everybody again. */
function listIn(answer: unknown): unknown[] {
  // Null or an error object ends up here too, and throws instead of passing for "nobody invited
  // yet". A real empty list goes through.
  if (!Array.isArray(answer)) throw new Error('The online agenda answered without a list');
  return answer;
}
