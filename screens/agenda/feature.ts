/*
 * Registers the agenda with the rest of the program: the calendar, four settings pages, the
 * agenda's refusals, and what it adds to the extension points of other features. Titles, icons and
 * the hook that counts waiting patients are imported directly, so that menus can be drawn at once.
 * The components of pages and extensions stand behind dynamic imports and are fetched when their
 * loader is called.
 */
import { IconCalendar, IconCalendarUser, IconCloudUp, IconTags } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { patientActions } from '../patients/extension-points.ts';
import { interfaceSections } from '../settings/extension-points.ts';
import { demoSteps, railNotices } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { agendaRefusals } from './refusals.ts';
import { useWaitingTotal } from './waiting/waiting-room.ts';

/**
 * Passed on uncalled, so that the agreements aren't loaded together with this module. Like the
 * `load` functions below, it resolves to the component itself and not to its module.
 */
const gate = async () => (await import('../agreements/agenda-agreements.tsx')).AgendaAgreementsGate;

export const agenda = defineFeature({
  pages: [
    {
      path: '/calendar',
      title: text('pages.calendar', 'Agenda'),
      icon: IconCalendar,
      rail: { id: 'left-menu-calendar', useCount: useWaitingTotal },
      // While no doctor's account is open, it shows the whole practice.
      atStart: { hasData: true },
      // One doctor is enough; an empty list gives false.
      shownTo: ({ doctors }) => doctors.length > 0,
      order: 20,
      gate,
      // A static import of the page at the top would pull the whole calendar into whatever imports
      // this feature.
      load: async () => (await import('./page/calendar-page.tsx')).CalendarPage,
    },
    {
      path: '/settings/calendar-person-settings',
      title: text('pages.calendarPersons', 'Personnes et horaires'),
      icon: IconCalendarUser,
      group: hubGroups.agenda,
      about: text('about.calendarPersons', 'Colonnes de l’agenda, heures de travail, congés'),
      under: '/misc',
      needs: 'settings.access',
      order: 85,
      gate,
      load: async () => (await import('./settings/persons-page.tsx')).CalendarPersonSettingsPage,
    },
    {
      path: '/settings/doctor-settings',
      title: text('pages.calendarReasons', 'Motifs de rendez-vous'),
      icon: IconTags,
      group: hubGroups.agenda,
      about: text('about.calendarReasons', 'Noms et durées ; en ligne, aussi le médecin et le cabinet'),
      under: '/misc',
      needs: 'settings.access',
      order: 86,
      gate,
      load: async () => (await import('./settings/doctor-page.tsx')).CalendarDoctorSettingsPage,
    },
    {
      path: '/settings/practice-settings/:practiceId',
      title: text('pages.agendaPractice', 'Cabinet'),
      under: '/settings/doctor-settings',
      needs: 'settings.access',
      gate,
      // Unlike its neighbours, this page has no icon, group or order. It lies under the doctor
      // settings instead of `/misc`, and its path needs the id of a practice.
      load: async () => (await import('./settings/practice-page.tsx')).PracticeSettingsPage,
    },
    {
      path: '/settings/calendar-go-online',
      title: text('calendarGoOnline.title', 'Passer l’agenda en ligne'),
      icon: IconCloudUp,
      group: hubGroups.agenda,
      about: text('about.calendarGoOnline', 'Activer les médecins et transférer les rendez-vous'),
      under: '/misc',
      needs: 'settings.access',
      order: 88,
      load: async () => (await import('./online/go-online-page.tsx')).CalendarGoOnlinePage,
    },
  ],
  refusals: agendaRefusals,
  extensions: [
    demoSteps.add({ step: 'agenda', label: text('demo.agenda', 'Leurs rendez-vous') }),
    patientActions.add({ load: async () => (await import('./agenda-links.tsx')).AgendaButtons }),
    railNotices.add({
      // Needs no agenda page to be open: the notice is handed to the shell's extension point.
      load: async () => (await import('./online/transfer-indicator.tsx')).CalendarTransferIndicator,
    }),
    interfaceSections.add({
      load: async () => (await import('./calendar-ics-settings.tsx')).CalendarIcsSection,
    }),
  ],
});
