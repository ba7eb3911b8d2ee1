/*
 * Declares the pages, the header notice, the alerts and the refusals of the settings area as one
 * feature. Pages form a tree through `under`, with `/misc` as the hub for most of them, and
 * conditions such as `shownTo` and `needs` travel with each entry. The alerts added here feed
 * `useAlertCount`, which in turn drives the rail entry of the alerts page.
 */
import {
  IconAlertTriangle,
  IconBuilding,
  IconDevicesPc,
  IconInfoCircle,
  IconPalette,
  IconSchool,
  IconSettings,
} from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { headerItems } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { useIsUpdating, useUpdateCount } from '../updates/use-update.ts';
import { useAlertCount, useIsSingleDoctor } from './alerts.ts';
import { alerts } from './extension-points.ts';
import { refusals } from './refusals.ts';

function useFirewallCount(): number {
  // Asks again every five minutes (300,000 ms), so the alert can follow a change made outside the
  // program.
  const { data: isClosed } = useAnswer('is-firewall-closed', {}, { refetchInterval: 300_000 });
  // Only a definite true counts as 1. While the answer is pending or missing the count is 0, so no
  // alert flashes up.
  return Number(isClosed === true);
}

export const settings = defineFeature({
  pages: [
    {
      path: '/misc',
      title: text('pages.misc', 'Réglages et outils'),
      icon: IconSettings,
      isHub: true,
      rail: { id: 'left-menu-misc', label: text('rail.misc', 'Réglages') },
      order: 70,
      // The dynamic import defers the page's code until `load` is called. The hubs share this one
      // component.
      load: async () => (await import('../shell/pages/hub-page.tsx')).HubPage,
    },
    {
      path: '/practice',
      title: text('pages.practice', 'Cabinet'),
      icon: IconBuilding,
      isHub: true,
      under: '/misc',
      rail: { onlyAtStart: true },
      // Without a doctor in the installation there is nothing to list here, so the page is left
      // out.
      shownTo: ({ doctors }) => doctors.length > 0,
      atStart: {},
      order: 120,
      load: async () => (await import('../shell/pages/hub-page.tsx')).HubPage,
    },
    {
      path: '/settings/interface',
      title: text('pages.interface', 'Langue et affichage'),
      icon: IconPalette,
      group: hubGroups.program,
      about: text('about.interface', 'Langue, couleurs, première page'),
      under: '/misc',
      order: 220,
      load: async () => (await import('./interface-settings-page.tsx')).InterfaceSettingsPage,
    },
    {
      path: '/settings/system',
      title: text('miscPage.system', 'Système'),
      icon: IconDevicesPc,
      group: hubGroups.program,
      about: text('about.system', 'Connecter les autres postes du cabinet'),
      under: '/misc',
      // Either condition is enough: an installation that doesn't hold the data still gets this
      // page if it has `/misc/import`.
      shownTo: (installation, hasPage) => holdsData(installation) || hasPage('/misc/import'),
      needs: 'settings.access',
      order: 230,
      load: async () => (await import('./system-page.tsx')).SystemPage,
    },
    {
      path: '/settings/patient',
      title: text('pages.edition', 'Édition'),
      under: '/settings/interface',
      needs: 'settings.access',
      // It sits under the interface page and has neither icon nor group.
      load: async () => (await import('./edition-settings-page.tsx')).EditionSettingsPage,
    },
    {
      path: '/misc/education',
      title: text('miscPage.education', 'Formation'),
      icon: IconSchool,
      group: hubGroups.program,
      about: text('about.education', 'Apprendre Vuzo en vidéo'),
      under: '/misc',
      order: 234,
      load: async () => (await import('./education-page.tsx')).EducationPage,
    },
    {
      path: '/misc/about',
      title: text('pages.about', 'À propos'),
      icon: IconInfoCircle,
      group: hubGroups.program,
      about: text('about.about', 'La version installée'),
      under: '/misc',
      order: 990,
      load: async () => (await import('./about-page.tsx')).AboutPage,
    },
    {
      path: '/misc/experimental',
      title: text('miscPage.experimental', 'À l’essai'),
      isHub: true,
      under: '/misc',
      needs: 'settings.access',
      order: 240,
      load: async () => (await import('../shell/pages/hub-page.tsx')).HubPage,
    },
    {
      path: '/alerts',
      title: text('alerts.title', 'Alertes'),
      icon: IconAlertTriangle,
      rail: {
        id: 'navbar-alerts',
        end: 'bottom',
        useCount: useAlertCount,
        // The rail entry goes by the sum of the counts. An alert that is shown through its own
        // `useIsShown` with a count of 0 appears on the page but doesn't bring up this entry.
        useIsShown: () => useAlertCount() > 0,
      },
      load: async () => (await import('./alerts-page.tsx')).AlertsPage,
    },
  ],
  extensions: [
    headerItems.add({ load: async () => (await import('./outbox-notice.tsx')).OutboxNotice }),
    alerts.add({
      order: 10,
      useCount: useUpdateCount,
      useIsShown: useIsUpdating,
      // `useIsUpdating` keeps this section on the page during an update, even when the count is 0.
      load: async () => (await import('../updates/update-alert.tsx')).UpdateAlert,
    }),
    alerts.add({
      order: 15,
      useCount: useFirewallCount,
      load: async () => (await import('../windows-service/firewall-alert.tsx')).FirewallAlert,
    }),
    alerts.add({
      order: 30,
      // Counts as 1 for as long as the installation is neither multi nor client. With a closed
      // firewall and no update the rail would show 2.
      useCount: () => Number(useIsSingleDoctor()),
      load: async () => (await import('./several-doctors-section.tsx')).SeveralDoctorsSection,
    }),
  ],
  refusals,
});
