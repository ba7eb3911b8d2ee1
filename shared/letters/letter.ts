/*
 * Turns a stored letter into printable sheets. `recipientsOf` reads from the entry's meta who gets
 * it, `letterJobs` divides these addressees into print jobs, and `renderLetter` makes one sheet
 * document for each addressee of a job. A null addressee means the patient throughout.
 */
import { formatPostalCode } from '../countries.ts';
import { html } from '../documents/html.ts';
import type { PageContext } from '../documents/pages/context.ts';
import { joined } from '../documents/people.ts';
import type { PrintedDocument } from '../documents/print.ts';
import { templateSheet } from '../documents/template-sheet.ts';
import { fillPrescriptionFreeText } from '../prescriptions/free-text.ts';
import {
  type PrescriptionHead,
  readMeta,
  type TextEntry,
  withLineBreaks,
} from '../prescriptions/prescription.ts';
import { recordKinds } from '../records/kinds.ts';
import {
  hasManualAddress,
  type LetterDelivery,
  type LetterDoctorRecipient,
  type LetterRecipients,
  parseLetterDelivery,
  parseLetterRecipients,
} from '../records/letter-recipients.ts';

export const patientAlone: LetterRecipients = { patient_copies: 1, doctors: [] };

/**
 * An entry without readable recipients goes to the patient alone, in one copy.
 */
export const recipientsOf = ({ meta }: Pick<TextEntry, 'meta'>): LetterRecipients =>
  parseLetterRecipients(readMeta(meta).letter_recipients) ?? patientAlone;

export const deliveryOf = ({ meta }: Pick<TextEntry, 'meta'>): LetterDelivery | undefined =>
  parseLetterDelivery(readMeta(meta).letter_delivery);

/** A colleague's name and address, as they stand in the envelope's window. */
export function recipientLines(doctor: LetterDoctorRecipient): string[] {
  // Lines typed by hand replace the whole address; the separate fields are then ignored.
  if (hasManualAddress(doctor)) return doctor.lines!;
  const { t, s, n, h_num, st, p, c } = doctor;
  // Exactly four digits are taken for a Luxembourg code. A five-digit one, or one with a prefix,
  // stays as it is.
  const postalCode = /^\d{4}$/.test(p) ? formatPostalCode('LU', p) : p;
  return [joined(' ', t, s, n), joined(', ', h_num, st), joined(' ', postalCode, c)].filter(Boolean);
}

/** Renders the letter once for each addressee; null stands for the patient. Throws without a template. */
export function renderLetter(
  text: string,
  head: PrescriptionHead,
  context: PageContext,
  addressees: readonly (LetterDoctorRecipient | null)[] = [null],
): PrintedDocument {
  const template = context.letterTemplate?.html;
  if (!template) throw new Error('The letter template is missing');
  // The end is trimmed because `pre-wrap` below would print trailing line breaks as empty lines.
  const filled = fillPrescriptionFreeText(withLineBreaks(text).trimEnd(), context);
  const body = html`<div style="white-space:pre-wrap;overflow-wrap:anywhere">${filled}</div>`;
  // The sheets share one filled body; only the recipient differs, and it is undefined for the
  // patient.
  return {
    title: recordKinds.letters.title,
    sheets: addressees.map((to) =>
      templateSheet(
        template,
        { ...head, text: body, recipient: to ? recipientLines(to) : undefined },
        context,
      ),
    ),
  };
}

/** Who gets which letter in which print job. Two-sided letters are separate jobs, so that no two share a sheet. */
export function letterJobs(
  { patient_copies: copies, doctors }: LetterRecipients,
  isDuplex: boolean,
): { addressees: (LetterDoctorRecipient | null)[]; copies: number }[] {
  // Two patient copies and doctor A become one job with the addressees null, null, A. `copies`
  // must be a whole number of zero or more, since `Array` throws on others.
  if (!isDuplex && doctors.length)
    return [{ addressees: [...Array<null>(copies).fill(null), ...doctors], copies: 1 }];
  // The patient's identical copies stay one job with a count. No copies and no doctors give an
  // empty list, so nothing is printed.
  return [
    ...(copies > 0 ? [{ addressees: [null], copies }] : []),
    ...doctors.map((doctor) => ({ addressees: [doctor], copies: 1 })),
  ];
}
