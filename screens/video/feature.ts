/*
 * Registers video consultations with the shell: the page of the call window, the sentences for
 * refused requests, two entries in the queue's menu, a notice in the rail and an overlay for the
 * account. Each component comes through a dynamic import, so registering the feature doesn't load
 * its code.
 */
import { type QueueMenuEntry, queueMenuEntries } from '../agenda/visit-points.ts';
import { text } from '../data/text.ts';
import { accountOverlays, railNotices } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

/** Only the online agenda of the open account can hold a consultation. */
const canHoldVideo: QueueMenuEntry['isOffered'] = ({ appointment, person, isPractice }) =>
  !isPractice && Boolean(person.practiceId) && appointment.appointmentType !== 'note';

/**
 * The sentences for guest_limit and invalid_email share their keys and French text with the form
 * that invites guests, so a change belongs in both places.
 */
export const video = defineFeature({
  pages: [
    {
      path: '/video',
      title: text('videoCall.title', 'consultation vidéo'),
      isWindow: true,
      load: async () => (await import('./call/video-call-page.tsx')).VideoCallPage,
    },
  ],
  refusals: {
    no_email: text('calendar.video.noEmail', 'Le patient n’a pas d’adresse e-mail.'),
    invalid_email: text('calendar.video.invalidEmail', 'Cette adresse e-mail n’est pas valable.'),
    guest_limit: text(
      'calendar.video.guestLimitReached',
      'Toutes les places sont prises : retirez d’abord un invité.',
    ),
    no_session: text(
      'calendar.video.requestFailed',
      'Il n’y a pas de consultation vidéo pour ce rendez-vous : invitez d’abord le patient.',
    ),
    video_needs_online_agenda: text(
      'calendar.video.needsOnlineAgenda',
      'Les consultations vidéo demandent l’agenda en ligne.',
    ),
  },
  extensions: [
    queueMenuEntries.add({
      label: text('calendar.video.menuItem', 'Consultation vidéo'),
      isOffered: canHoldVideo,
      load: async () => (await import('./session/video-session-panel.tsx')).VideoSessionPanel,
    }),
    queueMenuEntries.add({
      label: text('calendar.video.cancelVideo', 'Annuler la consultation vidéo'),
      // Narrower than the entry above: the same visit must qualify, and its session must also be
      // "scheduled". Without a session there is nothing to cancel, and this entry stays away.
      isOffered: (visit) => canHoldVideo(visit) && visit.appointment.videoSessionStatus === 'scheduled',
      load: async () => (await import('./session/cancel-video-session.tsx')).CancelVideoSession,
    }),
    railNotices.add({ load: async () => (await import('./call-notice.tsx')).CallNotice }),
    accountOverlays.add({ load: async () => (await import('./patient-joined.tsx')).PatientJoined }),
  ],
});
