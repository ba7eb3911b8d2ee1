/*
 * Plugs updates into the shell: one entry on the rail, and the sentences for two refusals.
 */
import { text } from '../data/text.ts';
import { railNotices } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

/**
 * The component sits behind a dynamic import, so its module isn't loaded until load is called.
 */
export const updates = defineFeature({
  extensions: [
    railNotices.add({ load: async () => (await import('./navbar-update-slot.tsx')).NavbarUpdateSlot }),
  ],
  refusals: {
    update_waits_for_work: text(
      'refusals.updateWaitsForWork',
      'Un import, un export ou un autre long travail est en cours. Installez la mise à jour quand il est terminé.',
    ),
    update_at_next_start: text(
      'refusals.updateAtNextStart',
      'Vuzo tourne sans fenêtre. Arrêtez-le et relancez-le là où il a été lancé : la nouvelle version démarre alors.',
    ),
  },
});
