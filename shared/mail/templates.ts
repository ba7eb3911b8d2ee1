/*
 * Lists the fields that each kind of template offers, and fills them into subject and body.
 * `fillTemplate` doesn't consult these lists; it goes by the values it is given.
 */
import type { EmailTemplate, EmailTemplateKind } from './invoice-emails.ts';

const invoiceFields = ['patientName', 'invoiceNumber', 'invoiceDate', 'amount', 'doctorName'] as const;
const documentFields = ['patientName', 'documentTitle', 'doctorName'] as const;
export type TemplateField = (typeof invoiceFields | typeof documentFields)[number];

export const templateFields = (kind: EmailTemplateKind): readonly TemplateField[] =>
  kind === 'document' ? documentFields : invoiceFields;

/** Replaces each "{field}" that has a value. Values are not searched for fields again. */
export function fillTemplate(
  { subject, body }: EmailTemplate,
  values: Partial<Record<TemplateField, string>>,
): EmailTemplate {
  // An unknown "{field}" stays as typed, while one whose value is present but undefined becomes
  // empty. As the replacement is a function, a "$&" in a value is inserted literally.
  const fill = (text: string) =>
    text.replace(/\{(\w+)\}/g, (token, field: TemplateField) =>
      Object.hasOwn(values, field) ? (values[field] ?? '') : token,
    );
  return { subject: fill(subject), body: fill(body) };
}
