import { IconCalendar } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { interfaceSections } from '../settings/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { agendaRefusals } from './refusals.ts';

export const agenda = defineFeature({
  pages: [
    {
      path: '/calendar',
      title: text('pages.calendar', 'Agenda'),
      icon: IconCalendar,
      rail: { id: 'left-menu-calendar' },
      // While no doctor's account is open, it shows the whole practice.
      atStart: {},
      shownTo: ({ doctors }) => doctors.length > 0,
      order: 20,
      load: async () => (await import('./page/calendar-page.tsx')).CalendarPage,
    },
  ],
  refusals: agendaRefusals,
  extensions: [
    demoSteps.add({ step: 'agenda', label: text('demo.agenda', 'Leurs rendez-vous') }),
    interfaceSections.add({
      load: async () => (await import('./calendar-ics-settings.tsx')).CalendarIcsSection,
    }),
  ],
});
