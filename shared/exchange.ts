/** The ending of the file in which a doctor's records travel. */
export const PACKAGE_EXTENSION = 'vnx';

/** The password can't be recovered, and protects the file wherever it lies. */
export const EXCHANGE_PASSWORD_LENGTH = 12;

/** What a user chooses from. "settings" are templates, types and lists. */
export const exchangeCategories = [
  'patients',
  'invoices',
  'prescriptions',
  'consultations',
  'files',
  'fixedData',
  'chronicTreatmentLists',
  'documents',
  'memos',
  'other',
  'settings',
] as const;
export type ExchangeCategory = (typeof exchangeCategories)[number];

export const periodModes = ['all', 'sinceLastExport', 'custom'] as const;
export type PeriodMode = (typeof periodModes)[number];

export interface ExchangeOptions {
  /** The days are local, as YYYY-MM-DD. */
  period: { mode: PeriodMode; from?: string | null; to?: string | null };
  categories: readonly ExchangeCategory[];
  /** Whether the documents' own files go along. */
  includeFiles: boolean;
}

export interface ExchangePeriod {
  mode: PeriodMode;
  /** "YYYY-MM-DD HH:mm:ss" in UTC, or null where the period is open. */
  fromUtc: string | null;
  toUtc: string | null;
}

/** What an export takes along. */
export interface ExportSummary {
  period: ExchangePeriod;
  categoryCounts: { category: ExchangeCategory; rows: number }[];
  /** By table. */
  counts: Record<string, number>;
  totalRows: number;
  /** Documents whose file goes along, and their size in bytes. */
  filesCount: number;
  filesBytes: number;
  filesMissing: number;
  /** Of the missing ones, those that a restore is bringing back. */
  filesRestoring: number;
  templatesCount: number;
  /** HealthNet sessions that stay, because they are still to be billed or their memo is still to be sent. */
  sessionsToBill: number;
}
