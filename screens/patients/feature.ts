/*
 * Registers the patient screens with the shell: three pages, the wording of refusals, a step of
 * the demo and two items for the header. Pages and header items name their components only through
 * `load` functions with dynamic imports, so that code is fetched when a function is called and not
 * together with this module. Two of the pages share one group of the hub and differ in the page
 * they stand under.
 */
import { IconAddressBook, IconUsers, IconUsersGroup } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { demoSteps, headerItems } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { usePatientTarget } from './current-patient.ts';
import { refusals } from './refusals.ts';

export const patients = defineFeature({
  pages: [
    {
      path: '/patients/patient-search',
      title: text('pages.patientSearch', 'Patients'),
      icon: IconUsers,
      rail: { id: 'left-menu-patient', useTarget: usePatientTarget },
      order: 50,
      // The module exports its component by name, so the function takes it out of the imported
      // namespace and resolves to the component alone.
      load: async () => (await import('./search/search-page.tsx')).PatientSearchPage,
    },
    {
      path: '/settings/patients',
      title: text('pages.patientsSettings', 'Fiches des patients'),
      icon: IconAddressBook,
      group: hubGroups.patients,
      about: text('about.patients', 'Toute la liste, et les fiches supprimées'),
      under: '/misc',
      order: 80,
      load: async () => (await import('./settings-page.tsx')).PatientsSettingsPage,
    },
    {
      path: '/practice/patients',
      title: text('pages.practicePatients', 'Patients du cabinet'),
      icon: IconUsersGroup,
      group: hubGroups.patients,
      about: text('about.practicePatients', 'Comparer les fiches de tous les médecins'),
      under: '/practice',
      // Comparing needs at least two doctors: a list of one hides the page, a list of two shows
      // it.
      shownTo: ({ doctors }) => doctors.length > 1,
      atStart: { hasData: true },
      order: 130,
      load: async () => (await import('./practice/practice-page.tsx')).PracticePatientsPage,
    },
  ],
  refusals,
  extensions: [
    demoSteps.add({ step: 'patients', label: text('demo.patients', 'Leurs patients') }),
    headerItems.add({ load: async () => (await import('./search/search-palette.tsx')).SearchPalette }),
    headerItems.add({ load: async () => (await import('./open/patient-tab-strip.tsx')).PatientTabStrip }),
  ],
});
