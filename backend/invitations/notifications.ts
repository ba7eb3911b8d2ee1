/*
 * Reads and changes the notification settings that the online agenda keeps for a doctor, and reads
 * its log of sent notifications. Nothing is stored here: each operation passes through
 * `askAgendaService`, which refuses while the doctor is offline. Settings come back from the
 * service with their SMS secrets in the clear, so both settings operations mask them before
 * answering. Server code that needs the settings themselves calls `readNotificationSettings`
 * directly.
 */
import type { z } from 'zod';
import {
  type AgendaNotificationSettings,
  type NotificationLogEntry,
  type NotificationSwitch,
  notificationChannels,
  notificationSwitches,
} from '#shared/invitations/notifications.ts';
import { STORED_SECRET, smsSecrets } from '#shared/invitations/sms-provider.ts';
import { flag, oneOf, record, shortText, whole } from '../core/calls/fields.ts';
import { announce } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { ONLINE_SECONDS } from '../online/online.ts';
import { askAgendaService } from './service.ts';

const ROUTE = 'calendar/manage/notification-settings';

const language = shortText.optional();
const texts = record({ fr: language, de: language, en: language, lb: language }).optional();
const credential = shortText.optional();

/**
 * Every field is optional, so a save may carry a single switch and leave the rest unmentioned.
 */
const settings = {
  ...(Object.fromEntries(notificationSwitches.map((field) => [field, flag.optional()])) as Record<
    NotificationSwitch,
    z.ZodOptional<typeof flag>
  >),
  sms_custom_text: texts,
  temp_patient_invite_sms_templates: texts,
  sms_provider: credential,
  twilio_account_sid: credential,
  twilio_auth_token: credential,
  twilio_sms_sender: credential,
  smstools_client_id: credential,
  smstools_client_secret: credential,
};

/** With the secrets in the clear: never return it from an operation. */
export const readNotificationSettings = async (call: Call): Promise<AgendaNotificationSettings> =>
  ((await askAgendaService(call, `GET ${ROUTE}`)) as AgendaNotificationSettings | null) ?? {};

/** Windows and workstations learn only that a secret is stored. */
function withoutSecrets(answer: AgendaNotificationSettings): AgendaNotificationSettings {
  // Only secrets that have a value are masked. An empty or absent one stays as it is, so a window
  // can still tell that none is stored.
  const stored = smsSecrets.filter((field) => answer[field]);
  return { ...answer, ...Object.fromEntries(stored.map((field) => [field, STORED_SECRET])) };
}

export const notificationOperations = {
  'get-notification-settings': operation(`GET ${ROUTE}`, {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    reads: 'notificationSettings',
    run: async (_, call) => withoutSecrets(await readNotificationSettings(call)),
  }),
  /** Changes only the given fields. A secret that comes back as it was shown stays. */
  'save-notification-settings': operation(`PUT ${ROUTE}`, {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    input: settings,
    async run(changes, call) {
      // A field that still holds the placeholder was not edited. It is set to undefined, which
      // JSON leaves out, so the service never receives the placeholder as a new secret.
      const kept = smsSecrets.filter((field) => changes[field] === STORED_SECRET);
      const json = { ...changes, ...Object.fromEntries(kept.map((field) => [field, undefined])) };
      const saved = await askAgendaService(call, `PUT ${ROUTE}`, { json });
      // Reached only after the service has answered. A failed save throws before it, and nobody is
      // told of a change.
      announce('notificationSettings', call.doctor);
      return withoutSecrets(saved as AgendaNotificationSettings);
    },
  }),
  'get-notification-logs': operation('GET calendar/manage/notification-logs/:channel', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    input: {
      channel: oneOf(...notificationChannels),
      limit: whole
        .default(50)
        .catch(50)
        .transform((limit) => limit || 50),
      offset: whole.default(0).catch(0),
    },
    // By now an unreadable limit, or one of 0, has become 50, and an unreadable offset 0.
    run: async ({ channel, limit, offset }, call) =>
      (await askAgendaService(call, `GET calendar/manage/notification-logs/${channel}`, {
        query: { limit: String(limit), offset: String(offset) },
      })) as { logs: NotificationLogEntry[]; total: number },
  }),
};
