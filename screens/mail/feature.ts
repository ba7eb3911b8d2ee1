/*
 * Declares mail to the shell: its pages, its refusals, and the extensions that bring it into
 * billing, records and the account. Pages and dialogs sit behind dynamic imports, so that their
 * code is fetched when a load function is called, not with this declaration. The doctor's and the
 * practice's mailbox are separate pages with their own conditions, but share the rail entry's
 * logic under different scopes.
 */
import { IconAt, IconMail } from '@tabler/icons-react';
import { invoiceEmailDialog, invoiceEmailMark } from '../billing/email-points.ts';
import { text } from '../data/text.ts';
import { documentEmailDialog, documentNotes } from '../record/extension-points.ts';
import { accountOverlays } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { correspondenceEntry } from './correspondence.tsx';
import { mailRefusals } from './refusals.ts';

/**
 * The same text key as the e-mail tab, so page and tab read alike in each language.
 */
const title = text('navbarInit.mail', 'E-mails');

export const mail = defineFeature({
  pages: [
    {
      path: '/mail',
      title,
      icon: IconMail,
      rail: correspondenceEntry('doctor'),
      needs: 'email.access',
      order: 62,
      // Resolves to the component itself, not to its module, which exports both mailbox pages.
      load: async () => (await import('./mailbox/mailbox-page.tsx')).DoctorMailboxPage,
    },
    {
      path: '/practice/mail',
      title: text('mail.practiceTitle', 'E-mails du cabinet'),
      icon: IconMail,
      rail: { ...correspondenceEntry('practice'), onlyAtStart: true },
      // With an empty list of doctors, the practice's mailbox isn't shown.
      shownTo: ({ doctors }) => doctors.length > 0,
      atStart: { hasData: true },
      order: 62,
      load: async () => (await import('./mailbox/mailbox-page.tsx')).PracticeMailboxPage,
    },
    {
      path: '/misc/email-accounts',
      title: text('miscPage.emailAccounts', 'Comptes e-mail'),
      about: text('about.emailAccounts', 'Vos boîtes, et les textes des factures envoyées'),
      icon: IconAt,
      group: hubGroups.practice,
      under: '/misc',
      needs: 'settings.access',
      order: 156,
      load: async () => (await import('./accounts/accounts-page.tsx')).EmailAccountsPage,
    },
  ],
  refusals: mailRefusals,
  extensions: [
    // After a reload, what was written must be known before the window can close, whichever page is open.
    accountOverlays.add({ load: async () => (await import('./mailbox/kept-mail.ts')).KeptMail }),
    invoiceEmailDialog.add({
      // The billing import above brings only the extension point. The dialog comes when it is
      // loaded.
      load: async () => (await import('./sending/invoice-dialog.tsx')).InvoiceEmailSendDialog,
    }),
    invoiceEmailMark.add({
      load: async () => (await import('./sending/invoice-mark.tsx')).InvoiceEmailStatusMark,
    }),
    documentEmailDialog.add({
      load: async () => (await import('./sending/document-dialog.tsx')).DocumentEmailModal,
    }),
    documentNotes.add({
      load: async () => (await import('./sending/document-sends.tsx')).HistoryRowEmailSends,
    }),
  ],
});
