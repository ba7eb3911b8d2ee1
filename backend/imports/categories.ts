/*
 * Sorts the records of an import under the headings by which they are counted. categoriesOf gives
 * one entry for each thing to count, so a heading may come several times for one record. Bank
 * accounts go another way: bankAccountOf gives a key, by which the same account can be recognised
 * in several invoices.
 */
import type { ImportInvoice, ImportRecord } from './source.ts';

/** Under which headings a record is counted, in the review and in the report. */
export function categoriesOf(record: ImportRecord | ImportInvoice): ImportCategory[] {
  switch (record.kind) {
    case 'visit': {
      // However many diagnoses or measures a visit has, it counts once under each heading.
      const types = record.texts.map(({ type }) => type);
      return [
        'consultations',
        ...(types.includes('icd10') ? (['icd10Codes'] as const) : []),
        ...(types.includes('measures') ? (['measures'] as const) : []),
      ];
    }
    case 'text':
      // A heading that the record brings itself goes before the choice between letter and
      // prescription.
      return [record.countedAs ?? (record.isLetter ? 'letters' : 'prescriptions')];
    case 'medicines':
      return ['medicationPrescriptions'];
    case 'chronic-list':
      // The first version counts as the list itself, the others as its history: three versions
      // give one list and two entries of history.
      return ['chronicLists', ...record.versions.slice(1).map(() => 'chronicHistory' as const)];
    case 'fixed-text': {
      // An allergies text of two lines gives 'fixedData' once and 'allergies' twice. Other types
      // count only as 'fixedData'.
      const { type, text } = record;
      // Each allergy and each vaccination has a line.
      const lines = type === 'allergies' || type === 'vaccinations' ? text.split('\n').map(() => type) : [];
      return ['fixedData', ...lines];
    }
    case 'memo':
      return ['memos'];
    case 'file':
      return ['scannedFiles'];
    case 'lab-result':
      return ['labReports'];
    case 'invoice': {
      // An invoice that both the patient and the CNS have paid is one payment. A cancelled one
      // still counts as an invoice too.
      const { deletedAt, paidByPatientAt, paidByCnsAt } = record.invoice;
      return [
        'invoices',
        ...(deletedAt ? (['cancelledInvoices'] as const) : []),
        ...(paidByPatientAt || paidByCnsAt ? (['payments'] as const) : []),
      ];
    }
  }
}

/** The account that an invoice was paid to. Many invoices name the same one, which counts once. */
export const bankAccountOf = (record: ImportRecord | ImportInvoice): string | null =>
  record.kind === 'invoice' && record.bankAccount ? record.bankAccount.iban || record.bankAccount.name : null;

export const importCategories = [
  'patients',
  'consultations',
  'icd10Codes',
  'measures',
  'medicationPrescriptions',
  'prescriptions',
  'certificates',
  'letters',
  'referrals',
  'scannedDocuments',
  'labResults',
  'scannedFiles',
  'labReports',
  'fixedData',
  'allergies',
  'vaccinations',
  'memos',
  'chronicLists',
  'chronicHistory',
  'invoices',
  'cancelledInvoices',
  'payments',
  'bankAccounts',
] as const;
/**
 * Derived from the list, so a new heading is added there alone.
 */
export type ImportCategory = (typeof importCategories)[number];
