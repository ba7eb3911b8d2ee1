import { z } from 'zod';
import { invoiceNumberFormats } from '#shared/billing/invoices/invoice-number.ts';
import { exchangeCategories, periodModes } from '#shared/exchange.ts';

/** Another one is refused. */
export const FORMAT_VERSION = 1;

/** The names of a package's entries. */
export const MANIFEST = 'manifest.json';
export const SETTINGS = 'settings.ndjson';
export const TEMPLATES = 'templates.ndjson';
export const tableEntry = (table: string): string => `tables/${table}.ndjson`;
export const fileEntry = (uuidHex: string, extension: string): string => `files/${uuidHex}.${extension}`;

/** Describes a package, as its first entry. */
export const manifestSchema = z.object({
  formatVersion: z.number().int(),
  packageId: z.string(),
  appVersion: z.string().catch(''),
  /** The last schema step of the database that it comes from. */
  migrationId: z.number().int(),
  /** "YYYY-MM-DD HH:mm:ss" in UTC. */
  exportedAt: z.string(),
  doctor: z.object({ code: z.string().nullable(), name: z.string().nullable() }),
  installId: z.string(),
  machineHash: z.string(),
  /** What this database took in before. A receiver learns by it which versions were seen, and whether he is behind. */
  received: z
    .array(
      z.object({
        packageId: z.string(),
        doctorCode: z.string().nullable(),
        machineHash: z.string().nullable(),
        exportedAt: z.string(),
      }),
    )
    .default([]),
  /** How the sender's invoices are numbered, if they go along, and the last numbers that he has given. */
  numbering: z
    .object({
      format: z.enum(invoiceNumberFormats),
      healthId: z.string().nullable(),
      last: z.record(z.string(), z.number().int().positive()),
    })
    .optional(),
  period: z.object({
    mode: z.enum(periodModes),
    fromUtc: z.string().nullable(),
    toUtc: z.string().nullable(),
  }),
  categories: z.array(z.enum(exchangeCategories)),
  includeFiles: z.boolean(),
  /** In the order in which their rows point to each other. */
  tables: z.array(z.string()),
  counts: z.record(z.string(), z.number()),
  totalRows: z.number(),
  filesCount: z.number(),
  filesBytes: z.number(),
  filesMissing: z.number(),
  templatesCount: z.number(),
  /** By table of lines, the documents whose lines are all here. */
  completeChildSets: z.record(z.string(), z.array(z.string())),
});
export type ExchangeManifest = z.output<typeof manifestSchema>;
