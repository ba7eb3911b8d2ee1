import { z } from 'zod';
import { exchangeCategories, periodModes } from '#shared/exchange.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { refuse } from '../../core/refusal.ts';
import { type ExchangeManifest, FORMAT_VERSION } from '../manifest.ts';

const text = z.string().nullable();

const manifestSchema = z.object({
  formatVersion: z.number(),
  packageId: z.string(),
  appVersion: z.string().catch(''),
  migrationId: z.number(),
  exportedAt: z.string(),
  doctor: z.object({ code: text, name: text }),
  installId: z.string(),
  machineHash: z.string(),
  period: z.object({ mode: z.enum(periodModes), fromUtc: text, toUtc: text }),
  categories: z.array(z.enum(exchangeCategories)),
  includeFiles: z.boolean(),
  tables: z.array(z.string()),
  counts: z.record(z.string(), z.number()),
  totalRows: z.number(),
  filesCount: z.number(),
  filesBytes: z.number(),
  filesMissing: z.number(),
  templatesCount: z.number(),
  completeChildSets: z.record(z.string(), z.array(z.string())),
}) satisfies z.ZodType<ExchangeManifest>;

export function readManifest(json: string): ExchangeManifest {
  const value = parseJson(json);
  // One of another version may lack anything else.
  const { formatVersion } = asObject(value);
  if (typeof formatVersion === 'number' && formatVersion !== FORMAT_VERSION) refuse('unsupportedVersion');
  const read = manifestSchema.safeParse(value);
  return read.success ? read.data : refuse('notAPackage');
}
