/*
 * Declares what billing adds to the application: its pages with their place in the navigation, its
 * refusals, and its contributions to the extension points of other features. It is nearly all
 * data, handed to defineFeature as one object. The screens stand behind `load` functions with
 * dynamic imports, so declaring them here doesn't load their code. The month-end and code pages
 * are described in modules of their own and spread into the same list.
 */
import {
  IconBuildingBank,
  IconChartBar,
  IconCreditCard,
  IconFileInvoice,
  IconHistory,
  IconListNumbers,
  IconReceipt,
  IconUserDollar,
} from '@tabler/icons-react';
import { cachedForGood, fetchAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { incomingDocumentActions } from '../files/extension-points.ts';
import { patientCardSections, patientFooter } from '../patients/extension-points.ts';
import { recordBlocks } from '../record/extension-points.ts';
import { useInstallation } from '../shell/context.ts';
import { demoSteps, readsAhead } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { useMainPage } from '../shell/pages/main-page.tsx';
import { monthEndPages } from './accounts/pages.ts';
import { CODES_MENU, codePages } from './codes/pages.ts';
import { useNewInvoiceDialog } from './entry/new-invoice-point.ts';
import { useHasDirectPayment } from './entry/payment/has-direct-payment.ts';
import { refusals } from './refusals.ts';

/**
 * `useIsShown` and `useDialog` get hooks that aren't called here: hooks may run only while a
 * component renders, not while this module loads.
 */
export const billing = defineFeature({
  pages: [
    {
      path: '/invoices/invoice-step-1',
      title: text('headers.invoiceStep1', 'Nouvelle facture'),
      icon: IconReceipt,
      rail: {
        id: 'left-menu-invoice-step-1',
        label: text('rail.newInvoice', 'Facture'),
        hotkey: 'F2',
        useIsShown: useWorksFromInvoices,
        useDialog: useNewInvoiceDialog,
      },
      order: 30,
      // The three steps of an invoice come from the same module. Once one of them has been loaded,
      // the imports for the other two resolve to that module without another download.
      load: async () => (await import('./entry/invoice-pages.tsx')).InvoiceEntryPage,
    },
    {
      path: '/invoices/invoice-classic-step2',
      title: text('headers.classicPayment', 'Paiement'),
      under: '/invoices/invoice-step-1',
      // Has no `rail`, unlike the entry page that `under` points to.
      load: async () => (await import('./entry/invoice-pages.tsx')).ClassicPaymentPage,
    },
    {
      path: '/invoices/invoice-classic-step3',
      title: text('headers.classicPrint', 'Mémoire'),
      under: '/invoices/invoice-step-1',
      load: async () => (await import('./entry/invoice-pages.tsx')).ClassicPrintPage,
    },
    {
      path: '/invoices/invoice-devis',
      title: text('invoiceStatus.estimation', 'Devis'),
      under: '/invoices/history',
      // The path has to stay equal to ESTIMATE_PAGE, which the link in the history's side panel
      // uses. The page also needs an `estimationId` in the router state and redirects to the entry
      // of invoices without one.
      load: async () => (await import('./estimates/estimate-page.tsx')).InvoiceDevisPage,
    },
    {
      path: '/invoices/dashboard',
      title: text('headers.dashboard', 'Tableau de bord'),
      icon: IconChartBar,
      rail: {
        id: 'left-menu-invoice-dashboard',
        label: text('rail.dashboard', 'Chiffres'),
        useIsShown: useHasDirectPayment,
      },
      order: 45,
      // `useIsShown` belongs to the rail entry; the page itself states no such condition.
      load: async () => (await import('./accounts/dashboard-page.tsx')).InvoiceDashboardPage,
    },
    ...monthEndPages,
    {
      path: '/invoices/history',
      title: text('headers.invoiceHistory', 'Historique des factures'),
      icon: IconHistory,
      rail: {
        id: 'left-menu-invoice-history',
        label: text('rail.invoiceHistory', 'Factures'),
        hotkey: 'F4',
      },
      order: 40,
      load: async () => (await import('./history/history-page.tsx')).InvoiceHistoryPage,
    },
    {
      path: '/settings/invoice',
      title: text('settingsInvoice.title', 'Présentation des factures'),
      icon: IconFileInvoice,
      group: hubGroups.billing,
      about: text('about.invoices', 'Numéros, demande de paiement, liste des actes'),
      under: '/misc',
      needs: 'settings.access',
      order: 90,
      // The settings pages, from this one to the end of the list, state `needs:
      // 'settings.access'`. A page added among them has to state it too, as nothing here passes it
      // on.
      load: async () => (await import('./invoice-settings-page.tsx')).InvoiceSettingsPage,
    },
    {
      path: CODES_MENU,
      title: text('miscPage.cnsCodesIndexes', 'Codes et indices CNS'),
      icon: IconListNumbers,
      group: hubGroups.billing,
      about: text('about.cnsCodes', 'Codes du cabinet, indices, modèles d’actes'),
      under: '/misc',
      needs: 'settings.access',
      order: 95,
      // The code pages spread in below get this page as their `under`. There, `under` and `needs`
      // come after the spread, so they win over values that a page brings itself. `as const` keeps
      // the literal type, which would otherwise widen to string.
      load: async () => (await import('./codes/codes-menu-page.tsx')).CnsCodesIndexesMenu,
    },
    ...codePages.map((page) => ({ ...page, under: CODES_MENU, needs: 'settings.access' as const })),
    {
      path: '/misc/bank-accounts',
      title: text('headers.bankAccounts', 'Comptes bancaires'),
      icon: IconBuildingBank,
      group: hubGroups.billing,
      about: text('about.bankAccounts', 'Où la CNS et les patients versent'),
      under: '/misc',
      needs: 'settings.access',
      order: 100,
      load: async () => (await import('./payers/bank-accounts-page.tsx')).BankAccountsPage,
    },
    {
      path: '/settings/payment-methods',
      title: text('interfacePage.paymentMethods', 'Moyens de paiement'),
      icon: IconCreditCard,
      group: hubGroups.billing,
      about: text('about.paymentMethods', 'Lesquels sont proposés, et où'),
      under: '/misc',
      needs: 'settings.access',
      order: 105,
      load: async () => (await import('./payment-methods-page.tsx')).PaymentMethodsPage,
    },
    {
      path: '/settings/divers',
      title: text('headers.otherPayers', 'Autres payeurs'),
      icon: IconUserDollar,
      group: hubGroups.billing,
      about: text('about.otherPayers', 'Qui paie à la place d’un patient'),
      under: '/misc',
      needs: 'settings.access',
      order: 110,
      // The settings pages written out here have the orders 90, 95, 100, 105 and 110, so another
      // fits between two of them without renumbering.
      load: async () => (await import('./payers/other-payers-page.tsx')).OtherPayersPage,
    },
  ],
  refusals,
  extensions: [
    readsAhead.add((doctor) =>
      fetchAnswer('fetch-cns-codes-indexed-by-code-data', {}, doctor, cachedForGood),
    ),
    demoSteps.add({ step: 'invoices', label: text('demo.invoices', 'Deux ans de factures') }),
    recordBlocks.add({
      component: 'invoices',
      label: text('invoicesBlock.title', 'Factures'),
      // Imported on demand like the pages, so registering the block doesn't bring in its code.
      load: async () => (await import('./record/invoices-block.tsx')).InvoicesBlock,
    }),
    incomingDocumentActions.add({
      load: async () => (await import('./entry/document-billing.tsx')).DocumentBillingButtons,
    }),
    patientCardSections.add({
      load: async () => (await import('./accounts/patient-invoices.tsx')).PatientInvoicesSection,
    }),
    patientFooter.add({
      load: async () => (await import('./entry/patient-invoice-footer.tsx')).PatientInvoiceFooter,
    }),
  ],
});

/** In the record-keeping edition, invoices begin at the patient unless they are the main page. */
function useWorksFromInvoices(): boolean {
  // Read before the return, so that both hooks run on every render.
  const { isFull } = useInstallation();
  // useMainPage has to stay on the left of `||`. On the right it would be skipped whenever
  // `!isFull` is true, and React needs the same hooks in the same order on each render. If
  // `isFull` is false, the result is true whatever the main page is.
  return useMainPage() === 'invoice' || !isFull;
}
