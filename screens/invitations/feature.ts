/*
 * Declares the pages for reminders, patient invitations and the SMS provider, together with the
 * texts for refused requests. Every page needs the settings access and loads its module on demand,
 * so the declaration itself stays light. The three pages under /settings share one gate; the one
 * for the whole practice has none and depends on the number of doctors instead.
 */
import { IconBell, IconMessage, IconSend } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * Imported on demand like the pages, so the agreements aren't loaded along with this declaration.
 */
const gate = async () => (await import('../agreements/agenda-agreements.tsx')).AgendaAgreementsGate;

/**
 * The keys under refusals are identifiers and must stay exactly as they are, even where they read
 * like English sentences; only the texts beside them are meant for the user. Several refusals
 * concern the practice page, such as a doctor who still has documents to sign.
 */
export const invitations = defineFeature({
  pages: [
    {
      path: '/settings/calendar-notification-settings',
      title: text('pages.notifications', 'Rappels et notifications'),
      icon: IconBell,
      group: hubGroups.agenda,
      about: text('about.notifications', 'Ce que l’agenda en ligne écrit aux patients'),
      under: '/misc',
      needs: 'settings.access',
      order: 87,
      gate,
      // The loader picks the component out of the module by its export name, so renaming the
      // export means changing it here too.
      load: async () => (await import('./settings/notifications-page.tsx')).CalendarNotificationSettingsPage,
    },
    {
      path: '/settings/invite-patients',
      title: text('doctorSettings.invitePatients', 'Inviter les patients'),
      icon: IconSend,
      group: hubGroups.agenda,
      about: text('about.invitePatients', 'Leur proposer de prendre rendez-vous en ligne'),
      under: '/misc',
      needs: 'settings.access',
      order: 88,
      gate,
      // The practice page further down takes another export of this same module, which the browser
      // fetches only once for both.
      load: async () => (await import('./waves/invite-pages.tsx')).InvitePatientsPage,
    },
    {
      path: '/settings/twilio-setup',
      title: text('smsProvider.title', 'Opérateur SMS'),
      icon: IconMessage,
      under: '/misc',
      needs: 'settings.access',
      // The settings of reminders hold the same form.
      shownTo: () => false,
      order: 89,
      gate,
      load: async () => (await import('./settings/twilio-setup-page.tsx')).TwilioSetupPage,
    },
    {
      path: '/practice/invite-patients',
      title: text('pages.practiceInvitePatients', 'Inviter les patients du cabinet'),
      icon: IconSend,
      group: hubGroups.patients,
      about: text('about.practiceInvitePatients', 'Ceux de tous les médecins, chacun une fois'),
      under: '/practice',
      needs: 'settings.access',
      // With a single doctor this page would offer the same patients as the doctor's own one, so
      // it takes at least two.
      shownTo: ({ doctors }) => doctors.length > 1,
      atStart: { hasData: true },
      order: 131,
      load: async () => (await import('./waves/invite-pages.tsx')).PracticeInvitePatientsPage,
    },
  ],
  refusals: {
    'Email subject is required': text('invitations.subject', 'Il manque l’objet de l’e-mail.'),
    'Message template is required': text('invitations.text', 'Il manque le texte de l’invitation.'),
    'No invites provided': text('invitations.nobody', 'Il n’y a personne à inviter.'),
    'No patients with a practice doctor account': text(
      'invitations.nobodyOnline',
      'Aucun de ces patients n’a un médecin qui utilise l’agenda en ligne.',
    ),
    'Practice doctor unavailable': text(
      'invitations.doctorUnavailable',
      'Un des médecins ne peut pas participer : ses données sont ailleurs, ou il doit encore signer les documents de l’agenda.',
    ),
    'Practice sender account unavailable': text(
      'invitations.noAccount',
      'Le médecin qui envoie n’utilise pas l’agenda en ligne.',
    ),
    'SMS provider not configured': text(
      'invitePatients.noSmsCredentials',
      'Il faut d’abord indiquer le compte SMS de ce médecin.',
    ),
    'Valid reply-to email is required': text(
      'invitePatients.emailReplyToInvalid',
      'Il faut une adresse e-mail.',
    ),
    agenda_not_online: text(
      'invitations.offline',
      'Les rappels et les invitations passent par l’agenda en ligne, que ce médecin n’utilise pas encore.',
    ),
  },
});
