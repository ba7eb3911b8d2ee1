import { text } from '../data/text.ts';
import { interfaceSections } from '../settings/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { agendaRefusals } from './refusals.ts';

export const agenda = defineFeature({
  refusals: agendaRefusals,
  extensions: [
    demoSteps.add({ step: 'agenda', label: text('demo.agenda', 'Leurs rendez-vous') }),
    interfaceSections.add({
      load: async () => (await import('./calendar-ics-settings.tsx')).CalendarIcsSection,
    }),
  ],
});
