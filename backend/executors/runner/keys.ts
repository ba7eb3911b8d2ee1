import { z } from 'zod';
import { defineSetting } from '../../core/data/installation.ts';
import { isKeyringSilent, isSealedElsewhere, seal, unseal } from '../../core/data/sealed.ts';

const stop = z.object({
  reason: z.enum(['errors', 'stopped']),
  /** The error of the last run. */
  detail: z.string().nullable(),
  at: z.string(),
});
export type HelperStop = z.output<typeof stop>;

const record = z.object({ key: z.string().optional(), stop: stop.nullable().optional() });

/** What this computer keeps for each executor that it runs: its sealed key, and why it has stopped. */
const [getAiHelpers, setAiHelpers] = defineSetting('aiHelpers', z.record(z.string(), record), {});

export function setAiHelper(executor: string, change: z.output<typeof record> | null): void {
  const { [executor]: known, ...others } = getAiHelpers();
  setAiHelpers(change ? { ...others, [executor]: { ...known, ...change } } : others);
}

export const keptHelpers = (): string[] => Object.keys(getAiHelpers());

export const stopOf = (executor: string): HelperStop | null => getAiHelpers()[executor]?.stop ?? null;

export const saveHelperKey = (executor: string, key: string): void =>
  setAiHelper(executor, { key: seal(key) });

/** A key that can't be read on this computer counts as none. */
export function helperKey(executor: string): string | null {
  const sealed = getAiHelpers()[executor]?.key;
  if (!sealed) return null;
  try {
    return unseal(sealed);
  } catch (error) {
    if (isSealedElsewhere(error) || isKeyringSilent(error)) return null;
    throw error;
  }
}
