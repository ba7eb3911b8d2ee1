/*
 * Holds the wording for the notification settings and their logs as pairs of translation key and
 * French text. Nothing is translated here: the components pass both parts to t when they render,
 * so the texts follow the current language.
 */
import { type Text, text } from '../../data/text.ts';

/**
 * The log looks up the type of each entry here and copes with a missing one. The settings page
 * doesn't: it reads an entry for each reminder time without a check, and the string index type
 * won't make the compiler report a gap.
 */
export const reminderTypes: Record<string, Text> = {
  '1h': text('notificationSettings.notificationType1h', '1 heure avant'),
  '1d': text('notificationSettings.notificationType1d', '1 jour avant'),
  '3d': text('notificationSettings.notificationType3d', '3 jours avant'),
  time_change: text('notificationSettings.notificationTypeTimeChange', 'Changement d’heure'),
  status_change: text('notificationSettings.notificationTypeStatusChange', 'Changement de statut'),
  invite: text('notificationSettings.notificationTypeInvite', 'Invitation'),
  created: text('notificationSettings.notificationTypeCreated', 'Confirmation'),
  chat_message: text('notificationSettings.notificationTypeChatMessage', 'Nouveau message'),
  document: text('notificationSettings.notificationTypeDocument', 'Nouveau document'),
};

/**
 * Indexed by channel, so each channel needs an entry. The name is shown untranslated, and the keys
 * of the notes also serve as React keys, so they must differ within a channel.
 */
export const channels = {
  sms: {
    name: 'SMS',
    reminders: text('notificationSettings.smsReminders', 'Rappels par SMS'),
    logs: text('notificationSettings.smsLogs', 'SMS envoyés'),
    notes: [text('notificationSettings.smsScheduleDescription', 'Les SMS partent entre 7 h et 20 h.')],
  },
  email: {
    name: 'E-mail',
    reminders: text('notificationSettings.emailReminders', 'Rappels par e-mail'),
    logs: text('notificationSettings.emailLogs', 'E-mails envoyés'),
    notes: [
      text(
        'notificationSettings.emailDescription',
        'Les e-mails partent entre 7 h et 20 h, d’une adresse de l’agenda en ligne à laquelle on ne peut pas répondre.',
      ),
      text(
        'notificationSettings.emailCreatedDescription',
        'Le patient reçoit une confirmation par e-mail dès que vous créez un rendez-vous.',
      ),
    ],
  },
  push: {
    name: 'Push',
    reminders: text('notificationSettings.pushReminders', 'Notifications push'),
    logs: text('notificationSettings.pushLogs', 'Notifications envoyées'),
    notes: [
      text(
        'notificationSettings.pushDescription',
        'Les patients qui ont installé l’application reçoivent les notifications entre 7 h et 20 h.',
      ),
    ],
  },
};
