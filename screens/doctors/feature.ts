/*
 * Registers the pages about doctors, with their paths, titles and places in the menus, together
 * with the texts for refusals. Each page is imported inside its load function, so its code isn't
 * fetched until that function runs. Three of the paths have no screen of their own and lead on to
 * another page. The pages that do have one all need settings.access.
 */
import { IconStethoscope, IconUserPlus } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { refusals } from './refusals.ts';

/**
 * The paths are repeated as plain strings in the links and redirects of the pages, and in the
 * `under` of other entries. Renaming one here means changing it there as well.
 */
export const doctors = defineFeature({
  pages: [
    {
      path: '/settings/update-doctor',
      title: text('pages.updateDoctor', 'Médecin'),
      icon: IconStethoscope,
      group: hubGroups.practice,
      about: text('about.doctor', 'Adresse, certificat, services de la CNS'),
      under: '/misc',
      needs: 'settings.access',
      order: 150,
      load: async () => (await import('./update-doctor-page.tsx')).UpdateDoctorPage,
    },
    {
      path: '/settings/doctors',
      title: text('pages.updateDoctor', 'Médecin'),
      // Leads to the doctor's record or to adding one, depending on whether the account has a
      // doctor.
      load: async () => (await import('./redirects.tsx')).DoctorSettingsPage,
    },
    ...['/settings/add-doctor-step1', '/settings/add-doctor-step2'].map((path) => ({
      path,
      title: text('pages.activation', 'Activer les services de la CNS'),
      // Both paths of the list share this redirect, so either one opens the activation page.
      load: async () => (await import('./redirects.tsx')).ToActivationPage,
    })),
    {
      path: '/settings/update-doctor-key',
      title: text('pages.updateDoctorKey', 'Certificat du médecin'),
      under: '/settings/update-doctor',
      needs: 'settings.access',
      // Comes from the same module as the page at add-doctor-key. This one returns to the doctor's
      // record and offers no "later" button.
      load: async () => (await import('./doctor-key-page.tsx')).UpdateDoctorKeyPage,
    },
    {
      path: '/settings/activation',
      title: text('pages.activation', 'Activer les services de la CNS'),
      under: '/settings/update-doctor',
      needs: 'settings.access',
      load: async () => (await import('./activation-page.tsx')).ActivationInfoPage,
    },
    {
      path: '/settings/add-doctor-key',
      title: text('pages.addDoctorKey', 'Ajouter le certificat du médecin'),
      needs: 'settings.access',
      load: async () => (await import('./doctor-key-page.tsx')).AddDoctorKeyPage,
    },
    {
      path: '/settings/add-doctor-step3',
      title: text('pages.addDoctor', 'Ajouter un médecin'),
      icon: IconUserPlus,
      group: hubGroups.practice,
      about: text('about.addDoctor', 'Avec ses propres patients et factures'),
      under: '/misc',
      needs: 'settings.access',
      shownTo: holdsData,
      atStart: {
        offer: text('pages.addDoctorOffer', 'Ses données seront gardées sur cet ordinateur.'),
        onlyWithoutDoctor: true,
      },
      order: 190,
      load: async () => (await import('./add-doctor-page.tsx')).AddDoctorPage,
    },
  ],
  refusals,
});
