import type { Language } from '../languages.ts';
import type { SmsProviderSettings } from './sms-provider.ts';

export const notificationChannels = ['sms', 'email', 'push'] as const;
export type NotificationChannel = (typeof notificationChannels)[number];
export const reminderTimes = ['1h', '1d', '3d'] as const;
type ReminderTime = (typeof reminderTimes)[number];

/** Whether a channel reminds at all, and how long before the appointment. */
export type NotificationSwitch =
  `${NotificationChannel}_enabled` | `${NotificationChannel}_remind_${ReminderTime}`;
export const notificationSwitches = notificationChannels.flatMap((channel): NotificationSwitch[] => [
  `${channel}_enabled`,
  ...reminderTimes.map((time) => `${channel}_remind_${time}` as const),
]);

type Texts = { [Each in Language]?: string };

/** How the online agenda writes to a doctor's patients. */
export type AgendaNotificationSettings = { [Each in NotificationSwitch]?: boolean } & {
  /** Appended to each SMS reminder. */
  sms_custom_text?: Texts;
  temp_patient_invite_sms_templates?: Texts;
} & Partial<SmsProviderSettings>;

export interface NotificationLogEntry {
  id: number;
  sent_at: string;
  patient_name: string | null;
  recipient: string | null;
  reminder_type: string;
  /** "sent", or a failure. */
  status: string;
  price?: string | number | null;
  message_body: string | null;
  error_message: string | null;
}
