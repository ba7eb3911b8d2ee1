/*
 * Supplies the billing rules for dietitians as one checked object read from JSON. The practice's
 * own file is tried first; if it gives nothing or fails the schema, the shipped file is used as a
 * whole, so the two are never mixed. The result is held in memory together with the path it was
 * looked up under.
 */
import { z } from 'zod';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { userDataFile } from '../core/data/installation.ts';
import { readJson } from '../core/files/files.ts';
import { readResource } from '../core/files/resources.ts';

/** The rules of the dietitians: the practice's own file, else the shipped example. */
export function healthNetConfig(): HealthNetConfig {
  const own = userDataFile('healthnet', 'DIE.json');
  // The path is the key of the cache: an edit to the same file isn't seen until the path changes
  // or the process restarts.
  if (held?.file !== own) held = { file: own, config: ownConfig(own) ?? shippedConfig() };
  return held.config;
}

let held: { file: string; config: HealthNetConfig } | undefined;

const shippedConfig = (): HealthNetConfig => schema.parse(JSON.parse(readResource('healthnet/DIE.json')));

function ownConfig(file: string): HealthNetConfig | undefined {
  try {
    const own = readJson(file);
    return own === undefined ? undefined : schema.parse(own);
  } catch (error) {
    // One bad value discards the whole file; this log line is the only trace of that.
    console.error(`[healthnet] ${file} can't be used:`, (error as Error).message);
    return undefined;
  }
}

const codes = z.array(z.string().min(1));
const plan = z.array(z.object({ code: z.string(), count: z.number().int().positive() }));
const labels = z.record(z.string(), z.string());
const percent = z.number().min(0).max(100);

/**
 * z.object drops keys that it doesn't name, so a new rule must be added here to reach callers.
 */
const schema: z.ZodType<HealthNetConfig> = z.object({
  sample: z.boolean().optional(),
  cadre: z.string().regex(/^[A-Z]{3}$/),
  xmlLayout: z.string().regex(/^\d{1,3}$/),
  acts: codes.min(1),
  maxPerAct: z.record(z.string(), z.number().int().positive()),
  pathologies: codes,
  maxPathologies: z.number().int().positive(),
  twoExtensionPathologies: codes,
  initialPlan: plan.min(1),
  extensionPlan: plan.min(1),
  indemnities: codes,
  indemnityShares: z.record(z.string(), z.number().min(0)),
  places: codes.min(1),
  defaultPlace: z.string(),
  taux: percent,
  tauxMinor: percent,
  demautDeadlineDays: z.number().int().positive(),
  facFilesPerMonth: z.number().int().positive(),
  facClosingDay: z.number().int().min(0).max(28),
  labels: z.object({ acts: labels, pathologies: labels, indemnities: labels, places: labels }),
});
