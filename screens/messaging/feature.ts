/*
 * Declares what the assistance page adds to the app: the page with its counter on the rail, the
 * texts of its refusals, and two extensions for other screens. One extension offers a way to
 * deliver letters, the other adds notes to documents. The page and the notes are imported only
 * when `load` is called, while the hooks for the counter and the letters come with the manifest.
 */
import { IconMessages } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { letterDeliveries } from '../letters/extension-points.ts';
import { documentNotes } from '../record/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { useIsRegistered, useSendLetters } from './letters.ts';
import { useMessagingBadge } from './unread.ts';

/**
 * Page paths and refusal codes must be unique across all features; the tests of the manifests
 * check both.
 */
export const messaging = defineFeature({
  pages: [
    {
      path: '/misc/assistance',
      title: text('navbarInit.tessaly', 'Assistance'),
      icon: IconMessages,
      rail: { id: 'left-menu-assistance', useCount: useMessagingBadge },
      atStart: {},
      order: 66,
      load: async () => (await import('./page.tsx')).AssistancePage,
    },
  ],
  refusals: {
    messaging_language_invalid: text('messaging.languageInvalid', 'Choisissez une langue de la liste.'),
    messaging_no_anonymous_session: text(
      'messaging.noAnonymousSession',
      'Il n’y a pas de session anonyme. Fermez la fenêtre de Tessaly et ouvrez-la à nouveau.',
    ),
    messaging_signed_out: text(
      'messaging.signedOut',
      'Vous n’êtes pas inscrit chez Tessaly. Ouvrez « Assistance » pour vous identifier.',
    ),
    messaging_token_missing: text('messaging.tokenMissing', 'Tessaly n’a pas ouvert de session.'),
  },
  extensions: [
    letterDeliveries.add({ name: 'Tessaly', useIsReady: useIsRegistered, useSend: useSendLetters }),
    documentNotes.add({ load: async () => (await import('./letter-notes.tsx')).LetterNotes }),
  ],
});
