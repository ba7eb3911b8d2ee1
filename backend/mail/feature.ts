/*
 * Joins the mail operations into one feature, names the changes it announces, and ends what is
 * still open when it stops. The two declarations add this feature's names to interfaces of the
 * core, so that announcements and refusals are checked by type while the core needs no import from
 * here.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { esanteCodeOperations } from './accounts/esante-codes.ts';
import { accountOperations } from './accounts/operations.ts';
import { cancelOAuthSignIn } from './accounts/sign-in.ts';
import type { MailErrorCode } from './mail-error.ts';
import { closeMailboxes } from './mailboxes/open-mailboxes.ts';
import { mailOperations, practiceMailOperations } from './operations.ts';
import { localMailOperations } from './reading/local-operations.ts';
import { documentEmailOperations } from './sending/document-emails.ts';
import { invoiceEmailOperations } from './sending/invoice-emails.ts';

/**
 * The operations are merged by name, and a later one would silently replace an earlier one of the
 * same name, so names must differ across these groups.
 */
export const mail = defineFeature({
  operations: {
    ...mailOperations,
    ...practiceMailOperations,
    ...localMailOperations,
    ...accountOperations,
    ...esanteCodeOperations,
    ...invoiceEmailOperations,
    ...documentEmailOperations,
  },
  changes: ['mail', 'mail-accounts', 'document-emails'],
  stop() {
    // A sign-in left waiting would keep its local server and timer for up to five minutes.
    cancelOAuthSignIn();
    closeMailboxes();
  },
  extensions: [
    ...leaveOut('secrets', 'email_accounts'),
    ...leaveOut('traffic', 'invoice_emails', 'dossier_document_emails'),
  ],
});

/**
 * Each key gives the detail that goes with a change; `undefined` means there is none.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** The messages of a mailbox, or only their flags. */
    mail: { accountId: number; flagsOnly: boolean };
    'mail-accounts': undefined;
    'document-emails': { patientId: number };
  }
}

/**
 * Mail error codes get a prefix here: `password_lost` becomes `mail_password_lost`.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    mail:
      | `mail_${MailErrorCode}`
      | 'mail_account_exists'
      | 'mail_password_needed'
      | 'oauth_cancelled'
      | 'oauth_timed_out'
      | 'oauth_failed'
      | 'no_mailbox'
      | 'recipient_invalid'
      | 'subject_empty'
      | 'subject_too_long'
      | 'body_empty'
      | 'body_too_long'
      | 'attachment_invalid'
      | 'attachment_too_large'
      | 'document_not_found'
      | 'document_unavailable'
      | 'document_failed';
  }
}
