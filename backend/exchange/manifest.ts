import { z } from 'zod';
import { exchangeCategories } from '../db/exchange-tables.ts';

/** What a package says about itself, in its first entry. */
export const manifestSchema = z.object({
  formatVersion: z.number().int(),
  packageId: z.string(),
  appVersion: z.string().catch(''),
  /** The last schema step of the exporting database. */
  migrationId: z.number().int(),
  /** "YYYY-MM-DD HH:mm:ss" in UTC. */
  exportedAt: z.string(),
  doctor: z.object({ code: z.string().nullable(), name: z.string().nullable() }),
  installId: z.string(),
  machineHash: z.string(),
  period: z.object({
    mode: z.enum(['all', 'sinceLastExport', 'custom']),
    fromUtc: z.string().nullable(),
    toUtc: z.string().nullable(),
  }),
  categories: z.array(z.enum(exchangeCategories)),
  includeFiles: z.boolean(),
  /** In the order of the catalogue. */
  tables: z.array(z.string()),
  /** Rows by table. */
  counts: z.record(z.string(), z.number()),
  totalRows: z.number(),
  filesCount: z.number(),
  filesBytes: z.number(),
  filesMissing: z.number(),
  templatesCount: z.number(),
  /** By table of document lines: the documents whose lines all go along. */
  completeChildSets: z.record(z.string(), z.array(z.string())),
});
export type ExchangeManifest = z.output<typeof manifestSchema>;

export const FORMAT_VERSION = 1;

export const packageEntries = {
  manifest: 'manifest.json',
  table: (name: string) => `tables/${name}.ndjson`,
  templates: 'templates.ndjson',
  file: (uuidHex: string, extension: string) => `files/${uuidHex}.${extension}`,
};

/** One row, as a line of its table's entry. */
export interface ExchangeRecord {
  /** The row's identity in every database. */
  rid: string;
  /** When it last changed, in UTC. */
  stamp: string | null;
  uuid?: string;
  columns: Record<string, unknown>;
  /** Column to the identity of the row that it names. */
  refs?: Record<string, string | null>;
  instruction?: MedicationInstruction | null;
  jsonRefs?: Record<string, unknown>;
}

/** A line of a list of medicines, which has other numbers in each database. */
export interface MedicationInstruction {
  esante_id: number | null;
  cns_id: number | null;
  extra_name: string | null;
  instructions: string | null;
  num: number | null;
}

export interface ExchangedTemplate {
  name: string;
  html: string;
  updated_at: string | null;
}
