import type { ImportInvoice, ImportRecord } from './source.ts';

/** Under which headings a record is counted, in the review and in the report. */
export function categoriesOf(record: ImportRecord | ImportInvoice): ImportCategory[] {
  switch (record.kind) {
    case 'visit': {
      const types = record.texts.map(({ type }) => type);
      return [
        'consultations',
        ...(types.includes('icd10') ? (['icd10Codes'] as const) : []),
        ...(types.includes('measures') ? (['measures'] as const) : []),
      ];
    }
    case 'text':
      return [record.isLetter ? 'letters' : 'prescriptions'];
    case 'medicines':
      return ['medicationPrescriptions'];
    case 'chronic-list':
      return ['chronicLists'];
    case 'fixed-text':
      return [record.type === 'allergies' || record.type === 'vaccinations' ? record.type : 'fixedData'];
    case 'memo':
      return ['memos'];
    case 'file':
      return ['scannedFiles'];
    case 'lab-result':
      return ['labResults'];
    case 'invoice': {
      const { deletedAt, paidByPatientAt, paidByCnsAt } = record.invoice;
      return [
        'invoices',
        ...(deletedAt ? (['cancelledInvoices'] as const) : []),
        ...(paidByPatientAt || paidByCnsAt ? (['payments'] as const) : []),
      ];
    }
  }
}

export const importCategories = [
  'patients',
  'consultations',
  'icd10Codes',
  'measures',
  'medicationPrescriptions',
  'prescriptions',
  'letters',
  'scannedFiles',
  'labResults',
  'fixedData',
  'allergies',
  'vaccinations',
  'memos',
  'chronicLists',
  'invoices',
  'cancelledInvoices',
  'payments',
] as const;
export type ImportCategory = (typeof importCategories)[number];
