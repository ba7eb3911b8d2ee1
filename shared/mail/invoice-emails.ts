/**
 * Defines the kinds of e-mail that can be sent with an invoice or a document, the shapes that
 * report on them, and their texts. Eligibility tells before sending whether an invoice is skipped
 * and why; a result tells afterwards what became of it. `emailTextProblem` checks a template
 * against the limits, and the default templates hold placeholders in braces that are filled in
 * elsewhere.
 */
export const invoiceEmailKinds = ['invoice', 'rappel1', 'rappel2', 'pid_patient_due'] as const;
export type InvoiceEmailKind = (typeof invoiceEmailKinds)[number];

/**
 * Settings need a template for each of these, while eligibility and results know the invoice kinds
 * only.
 */
export const emailTemplateKinds = [...invoiceEmailKinds, 'document'] as const;
export type EmailTemplateKind = (typeof emailTemplateKinds)[number];

export type InvoiceEmailSkipReason =
  | 'not_found'
  | 'deleted'
  | 'paid'
  | 'child_invoice'
  | 'not_due'
  | 'payer'
  | 'tribunal'
  | 'partially_paid'
  | 'no_email'
  | 'changed'
  | 'sending'
  /** The same mail may have left within the last day: the server never confirmed it. */
  | 'unconfirmed';

export interface InvoiceEmailEligibility {
  invoiceId: number;
  kind: InvoiceEmailKind | null;
  recipient: string | null;
  recipientName: string | null;
  skipReason: InvoiceEmailSkipReason | null;
}

export interface InvoiceEmailResult {
  invoiceId: number;
  kind: InvoiceEmailKind;
  outcome: 'sent' | 'failed' | 'rejected' | 'unconfirmed';
  /** Of "rejected": a skip reason. Of "failed": a code such as "subject_empty", or the server's refusal. */
  reason?: string;
}

export interface EmailTemplate {
  subject: string;
  body: string;
}

export interface InvoiceEmailSettings {
  senderAccountId: number | null;
  templates: Record<EmailTemplateKind, EmailTemplate>;
}

/** In characters, and in bytes for the attachment. */
export const emailLimits = { subject: 200, body: 10_000, attachment: 15 * 1024 * 1024 };

/**
 * Joins a subject of several lines with single spaces and drops blank lines: "Rappel\r\n  facture
 * " becomes "Rappel facture". Spaces within a line stay.
 */
export const oneLine = (subject: string): string =>
  subject
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ');

/**
 * Returns the code of the first problem only, subject before body, or null if there is none.
 */
export function emailTextProblem({ subject, body }: EmailTemplate) {
  if (!oneLine(subject)) return 'subject_empty';
  // Measured after joining the lines, so breaks and outer spaces don't count towards the 200.
  if (oneLine(subject).length > emailLimits.subject) return 'subject_too_long';
  if (!body.trim()) return 'body_empty';
  // Unlike the subject, the body is measured untrimmed: 10,000 characters pass and 10,001 don't,
  // blank ones included.
  return body.length > emailLimits.body ? 'body_too_long' : null;
}

/**
 * Only `${text}` is inserted here. The names in plain braces stay in the text as placeholders.
 */
const letter = (text: string) => `Bonjour {patientName},\n\n${text}\n\nMeilleures salutations,\n{doctorName}`;
const UNLESS_PAID = 'Si vous l’avez réglé entre-temps, veuillez ne pas tenir compte de ce message.';

/**
 * The type demands an entry for each kind, so a new kind without a default text doesn't compile.
 * The document's texts must do without the invoice fields, which its kind doesn't offer.
 */
export const defaultEmailTemplates: InvoiceEmailSettings['templates'] = {
  invoice: {
    subject: 'Mémoire d’honoraires n° {invoiceNumber}',
    body: letter(
      'Veuillez trouver ci-joint le mémoire d’honoraires n° {invoiceNumber} du {invoiceDate}, d’un montant de {amount}.',
    ),
  },
  rappel1: {
    subject: 'Rappel : mémoire d’honoraires n° {invoiceNumber}',
    body: letter(
      `Le mémoire d’honoraires n° {invoiceNumber} du {invoiceDate}, d’un montant de {amount}, reste à payer. ${UNLESS_PAID}`,
    ),
  },
  rappel2: {
    subject: 'Deuxième rappel : mémoire d’honoraires n° {invoiceNumber}',
    body: letter(
      `Malgré notre rappel, le mémoire d’honoraires n° {invoiceNumber} du {invoiceDate}, d’un montant de {amount}, reste à payer. ${UNLESS_PAID}`,
    ),
  },
  pid_patient_due: {
    subject: 'Votre part du mémoire d’honoraires n° {invoiceNumber}',
    body: letter(
      'Votre part du mémoire d’honoraires n° {invoiceNumber} du {invoiceDate} s’élève à {amount}. Vous le trouverez ci-joint.',
    ),
  },
  document: {
    subject: '{documentTitle}',
    body: letter('Veuillez trouver ci-joint le document suivant : {documentTitle}.'),
  },
};
