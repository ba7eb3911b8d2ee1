/*
 * Registers remote support with the shell: a settings page under `/misc`, a session page marked as
 * a window, and the wording of the refusals, keyed by their codes. The code of each page is
 * imported only when its `load` is called.
 */
import { IconLifebuoy } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * Shared by both pages, so the settings page and the session window bear the same title.
 */
const title = text('navbarInit.remoteSupport', 'Assistance à distance');

export const remoteSupport = defineFeature({
  pages: [
    {
      path: '/remote-support',
      title,
      icon: IconLifebuoy,
      rail: { onlyAtStart: true },
      atStart: {},
      under: '/misc',
      group: hubGroups.program,
      about: text('about.remoteSupport', 'Laisser l’assistance voir votre écran'),
      order: 240,
      // Resolves to the component, not to the module, so the export's name must stay the same in
      // both places.
      load: async () => (await import('./remote-support-page.tsx')).RemoteSupportPage,
    },
    {
      path: '/remote-support/session',
      title,
      isWindow: true,
      load: async () => (await import('./session/session-page.tsx')).SupportSessionPage,
    },
  ],
  refusals: {
    support_full_control: text(
      'refusals.supportFullControl',
      'Sur ce poste, l’assistance se connecterait sans demander. Choisissez d’abord « Demander à chaque fois ».',
    ),
    support_no_display: text(
      'refusals.supportNoDisplay',
      'Vuzo tourne ici sans fenêtre : il n’a pas d’écran à montrer.',
    ),
    support_session_over: text('refusals.supportSessionOver', 'Cette session d’assistance est terminée.'),
    support_session_running: text(
      'refusals.supportSessionRunning',
      'Ce choix ne peut pas être changé pendant une session d’assistance.',
    ),
  },
});
