/*
 * Holds the words for the codes that sending invoices works with: the kinds of mail and the
 * reasons for skipping one. Both tables are read through `wordOf`, which translates at the moment
 * of the call. The texts are therefore functions, not constants, and each call uses the language
 * set at that time.
 */
import i18next from 'i18next';
import type { EmailTemplateKind, InvoiceEmailSkipReason } from '#shared/mail/invoice-emails.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * Typed over all kinds, so a new kind without a label fails the type check. The same holds for the
 * skip reasons below.
 */
const kinds: Record<EmailTemplateKind, Text> = {
  invoice: text('invoiceEmails.kinds.invoice', 'Facture'),
  rappel1: text('invoiceEmails.kinds.rappel1', '1er rappel'),
  rappel2: text('invoiceEmails.kinds.rappel2', '2e rappel'),
  pid_patient_due: text('invoiceEmails.kinds.pidPatientDue', 'Part du patient'),
  document: text('invoiceEmails.kinds.document', 'Document'),
};

const skipReasons: Record<InvoiceEmailSkipReason, Text> = {
  not_found: text('invoiceEmails.skip.notFound', 'Facture introuvable'),
  deleted: text('invoiceEmails.skip.deleted', 'Supprimée'),
  paid: text('invoiceEmails.skip.paid', 'Déjà payée'),
  child_invoice: text('invoiceEmails.skip.childInvoice', 'Liée à une autre facture'),
  not_due: text('invoiceEmails.skip.notDue', 'Rien à envoyer pour le moment'),
  payer: text('invoiceEmails.skip.payer', 'Ce payeur ne reçoit pas d’e-mails'),
  tribunal: text('invoiceEmails.skip.tribunal', 'Mise en demeure déjà envoyée'),
  partially_paid: text('invoiceEmails.skip.partiallyPaid', 'Payée en partie'),
  no_email: text('invoiceEmails.skip.noEmail', 'Pas d’adresse e-mail'),
  changed: text('invoiceEmails.skip.changed', 'La facture ou l’adresse a changé entre-temps'),
  sending: text('invoiceEmails.skip.sending', 'Un envoi est déjà en cours'),
  unconfirmed: text(
    'invoiceEmails.skip.unconfirmed',
    'Un envoi récent n’a pas été confirmé : il est peut-être parti',
  ),
};

/** A code without a text is shown as it is. */
function wordOf(words: Record<string, Text>, code: string | null | undefined): string {
  // Codes arrive as plain strings. The check for own keys keeps a code such as 'toString' from
  // finding an inherited function instead of a text.
  const word = code && Object.hasOwn(words, code) ? words[code] : undefined;
  // 'paid' gives its translation, an unknown 'abc' gives 'abc', and null gives an empty string.
  return word ? i18next.t(word.key, word.french) : (code ?? '');
}

export const invoiceEmailKindLabel = (kind?: string | null): string => wordOf(kinds, kind);
export const skipReasonText = (reason?: string | null): string => wordOf(skipReasons, reason);

/**
 * Shared by the status mark and the sending run, so both say the same about a mail whose fate is
 * unknown.
 */
export const unconfirmedText = (): string =>
  i18next.t('invoiceEmails.result.unconfirmed', 'Envoi non confirmé : l’e-mail est peut-être parti.');
