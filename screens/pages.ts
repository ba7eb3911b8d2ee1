/*
 * Describes the application's pages as data: address, title, place among the other pages,
 * conditions, and how to get the component. `under` holds the path of a parent page and must match
 * that entry's `path` exactly, so a renamed path has to be changed in its children too. The
 * conditions in `shownTo` and the wording in `offer` are functions of the installation, because
 * both can depend on its state. Moving an entry changes the order in which the user sees it.
 */
import { IconBuilding, IconHistory, IconReceipt, IconSettings, IconUsers } from '@tabler/icons-react';
import type { Page } from './frame/page.ts';
import { usePatientTarget } from './patients/current-patient.ts';
import { text } from './ui/text.ts';

/** Every page of the application. They stand on the rail and on the hubs in this order. */
export const pages: readonly Page[] = [
  {
    path: '/patients/patient-search',
    title: text('pages.patientSearch', 'Patients'),
    icon: IconUsers,
    rail: { useTarget: usePatientTarget },
    // Each `load` imports its module when called and returns one named export, so a page's code
    // isn't needed before the page is. Renaming that export means changing it here as well.
    load: async () => (await import('./patients/search-page.tsx')).PatientSearchPage,
  },
  {
    path: '/patients/patient',
    title: text('pages.patient', 'Patient'),
    under: '/patients/patient-search',
    load: async () => (await import('./patients/patient-page.tsx')).PatientPage,
  },
  {
    path: '/invoices/invoice-step-1',
    title: text('headers.invoiceStep1', 'Nouvelle facture'),
    icon: IconReceipt,
    rail: { label: text('rail.newInvoice', 'Facture') },
    // The three invoice steps are exports of one module. Once the first step has loaded, the next
    // two reuse it without another fetch.
    load: async () => (await import('./billing/entry/invoice-pages.tsx')).InvoiceEntryPage,
  },
  {
    path: '/invoices/invoice-classic-step2',
    title: text('headers.classicPayment', 'Paiement'),
    under: '/invoices/invoice-step-1',
    load: async () => (await import('./billing/entry/invoice-pages.tsx')).ClassicPaymentPage,
  },
  {
    path: '/invoices/invoice-classic-step3',
    title: text('headers.classicPrint', 'Mémoire'),
    under: '/invoices/invoice-step-1',
    // The parent is step 1, not the payment step: both later steps hang directly under the first.
    load: async () => (await import('./billing/entry/invoice-pages.tsx')).ClassicPrintPage,
  },
  {
    path: '/invoices/history',
    title: text('headers.invoiceHistory', 'Historique des factures'),
    icon: IconHistory,
    rail: { label: text('rail.invoiceHistory', 'Historique') },
    load: async () => (await import('./billing/history/history-page.tsx')).InvoiceHistoryPage,
  },
  {
    path: '/misc',
    title: text('pages.misc', 'Réglages et outils'),
    icon: IconSettings,
    rail: { label: text('rail.misc', 'Réglages') },
    needs: 'settings.access',
    // The same component serves `/misc`, `/practice` and `/misc/experimental`. It is given nothing
    // here that tells them apart; what differs is the path, and the entries that name this path in
    // `under`.
    load: async () => (await import('./frame/hub-page.tsx')).HubPage,
  },
  {
    path: '/settings/patients',
    title: text('pages.patientsSettings', 'Fiches des patients'),
    under: '/misc',
    load: async () => (await import('./patients/settings-page.tsx')).PatientsSettingsPage,
  },
  {
    path: '/settings/interface',
    title: text('pages.interface', 'Interface'),
    under: '/misc',
    load: async () => (await import('./frame/interface-settings-page.tsx')).InterfaceSettingsPage,
  },
  {
    path: '/settings/invoice',
    title: text('settingsInvoice.title', 'Factures'),
    under: '/misc',
    needs: 'settings.access',
    load: async () => (await import('./billing/invoice-settings-page.tsx')).InvoiceSettingsPage,
  },
  {
    path: '/misc/bank-accounts',
    title: text('headers.bankAccounts', 'Comptes bancaires'),
    under: '/misc',
    needs: 'settings.access',
    load: async () => (await import('./billing/payers/bank-accounts-page.tsx')).BankAccountsPage,
  },
  {
    path: '/settings/divers',
    title: text('headers.otherPayers', 'Autres payeurs'),
    under: '/misc',
    needs: 'settings.access',
    load: async () => (await import('./billing/payers/other-payers-page.tsx')).OtherPayersPage,
  },
  {
    path: '/practice',
    title: text('pages.practice', 'Cabinet'),
    icon: IconBuilding,
    under: '/misc',
    rail: { onlyAtStart: true },
    // Needs at least one doctor: with an empty list the practice isn't shown.
    shownTo: ({ doctors }) => doctors.length > 0,
    atStart: {},
    load: async () => (await import('./frame/hub-page.tsx')).HubPage,
  },
  {
    path: '/practice/patients',
    title: text('pages.practicePatients', 'Patients du cabinet'),
    under: '/practice',
    atStart: {},
    load: async () => (await import('./patients/practice/practice-page.tsx')).PracticePatientsPage,
  },
  {
    path: '/practice/users',
    title: text('userManagement.title', 'Personnes et mots de passe'),
    under: '/practice',
    atStart: {},
    load: async () => (await import('./users/users-page.tsx')).PracticeUsersPage,
  },
  {
    path: '/settings/update-doctor',
    title: text('pages.updateDoctor', 'Médecin'),
    under: '/misc',
    needs: 'settings.access',
    // A page with its own content that is also a parent: the certificate and activation pages name
    // it in `under`, which puts them two levels below `/misc`.
    load: async () => (await import('./doctors/update-doctor-page.tsx')).UpdateDoctorPage,
  },
  {
    path: '/settings/update-doctor-key',
    title: text('pages.updateDoctorKey', 'Certificat du médecin'),
    under: '/settings/update-doctor',
    needs: 'settings.access',
    load: async () => (await import('./doctors/doctor-key-page.tsx')).UpdateDoctorKeyPage,
  },
  {
    path: '/settings/activation',
    title: text('pages.activation', 'Activer les services de la CNS'),
    under: '/settings/update-doctor',
    needs: 'settings.access',
    load: async () => (await import('./doctors/activation-page.tsx')).ActivationInfoPage,
  },
  {
    path: '/settings/add-doctor-key',
    title: text('pages.addDoctorKey', 'Ajouter le certificat du médecin'),
    needs: 'settings.access',
    // Comes from the same module as the page that updates a certificate, but is a separate export.
    // It has no `under`, so it belongs to no parent page.
    load: async () => (await import('./doctors/doctor-key-page.tsx')).AddDoctorKeyPage,
  },
  {
    path: '/settings/add-doctor-step3',
    title: text('pages.addDoctor', 'Ajouter un médecin'),
    under: '/misc',
    needs: 'settings.access',
    // Left out on a client, whose `isClient` is true.
    shownTo: ({ isClient }) => !isClient,
    atStart: {
      // Written as a function like the offer of the demo page, though this text is the same for
      // every installation.
      offer: () => text('pages.addDoctorOffer', 'Ses données seront gardées sur cet ordinateur.'),
      onlyWithoutDoctor: true,
    },
    load: async () => (await import('./doctors/add-doctor-page.tsx')).AddDoctorPage,
  },
  {
    path: '/demo',
    title: text('pages.demo', 'Cabinet de démonstration'),
    under: '/misc',
    needs: 'settings.access',
    // Never on a client. Elsewhere it shows in a demo practice, even with doctors in it, or while
    // there are no doctors. An installation with one real doctor and `isDemo` false doesn't get
    // it.
    shownTo: ({ isClient, isDemo, doctors }) => !isClient && (isDemo || doctors.length === 0),
    atStart: {
      // Inside a demo the text is about its passwords and removal. The other text is for an
      // installation that could still create one, which by the condition above has no doctors.
      offer: ({ isDemo }) =>
        isDemo
          ? text('pages.demoHelp', 'Ses mots de passe, et comment le supprimer.')
          : text('pages.demoOffer', 'Des patients et des factures inventés, pour essayer Vuzo.'),
    },
    load: async () => (await import('./demo/demo-page.tsx')).DemoPage,
  },
  {
    path: '/settings/system',
    title: text('miscPage.system', 'Système'),
    under: '/misc',
    needs: 'settings.access',
    load: async () => (await import('./frame/system-page.tsx')).SystemPage,
  },
  {
    path: '/misc/experimental',
    title: text('miscPage.experimental', 'Expérimental'),
    under: '/misc',
    needs: 'settings.access',
    // A hub inside a hub: it stands under `/misc` and is itself the parent of the automatic login
    // page.
    load: async () => (await import('./frame/hub-page.tsx')).HubPage,
  },
  {
    path: '/misc/esante-auto-login',
    title: text('esanteAutoLogin.tileTitle', 'Connexion eSanté automatique'),
    under: '/misc/experimental',
    needs: 'settings.access',
    // Removing the experimental hub would leave this entry with a parent path that no longer
    // exists.
    load: async () => (await import('./frame/esante-auto-login-page.tsx')).EsanteAutoLoginPage,
  },
];
