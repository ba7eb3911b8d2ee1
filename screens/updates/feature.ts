import { railNotices } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

export const updates = defineFeature({
  extensions: [
    railNotices.add({ load: async () => (await import('./navbar-update-slot.tsx')).NavbarUpdateSlot }),
  ],
});
