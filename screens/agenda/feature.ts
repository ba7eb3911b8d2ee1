import { interfaceSections } from '../settings/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

export const agenda = defineFeature({
  extensions: [
    interfaceSections.add({
      load: async () => (await import('./calendar-ics-settings.tsx')).CalendarIcsSection,
    }),
  ],
});
