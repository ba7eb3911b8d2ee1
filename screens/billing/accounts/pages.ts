/*
 * Declares the billing pages that sit under '/misc' as plain data: path, title, short description,
 * icon, position and a loader. A loader imports its screen only when it is called, so this list
 * can be read without pulling in the code of the screens. The `satisfies` at the end checks the
 * entries against the pages of a feature without widening their own types.
 */
import { IconChecklist, IconFileDollar, IconListNumbers, IconReportMoney } from '@tabler/icons-react';
import { text } from '../../data/text.ts';
import type { Feature } from '../../shell/feature.ts';
import { hubGroups } from '../../shell/pages/hub-groups.ts';

/**
 * Spread first in each entry, so a `group` or `under` written in the entry itself would win over
 * these.
 */
const tool = { group: hubGroups.billing, under: '/misc' };

/** The pages of a month's end. The dashboard links to the others. */
export const monthEndPages = [
  {
    ...tool,
    path: '/misc/invoice-tracking',
    title: text('miscPage.invoiceTracking', 'Suivi de facturation'),
    about: text('about.invoiceTracking', 'Ce qui reste à facturer, et les actes les plus fréquents'),
    icon: IconChecklist,
    order: 85,
    // Resolves to the component itself and not to the module, because the screen is a named
    // export.
    load: async () => (await import('./tracking-page.tsx')).InvoiceTrackingPage,
  },
  {
    ...tool,
    path: '/misc/cns-invoices',
    title: text('miscPage.cnsInvoices', 'Relevés CNS'),
    about: text('about.cnsInvoices', 'Les factures en tiers payant, période par période'),
    icon: IconListNumbers,
    order: 86,
    load: async () => (await import('../statements/statements-page.tsx')).CnsStatementsPage,
  },
  {
    ...tool,
    path: '/misc/custom-invoices',
    title: text('miscPage.customInvoices', 'Factures libres'),
    about: text('about.customInvoices', 'Gardes et autres honoraires dus par un organisme'),
    icon: IconFileDollar,
    order: 87,
    load: async () => (await import('../custom/custom-invoices-page.tsx')).CustomInvoicesPage,
  },
  {
    ...tool,
    path: '/misc/taxes',
    title: text('miscPage.taxes', 'Comptabilité'),
    about: text('about.taxes', 'Les listes et l’export pour le comptable'),
    icon: IconReportMoney,
    order: 88,
    load: async () => (await import('./report-page.tsx')).TaxesReportPage,
  },
] satisfies Feature['pages'];
