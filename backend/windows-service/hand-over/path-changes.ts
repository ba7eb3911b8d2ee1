import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { readJson, writeJson } from '../../core/files/files.ts';

/** A settings file of the server whose paths have another name for the service. */
export const pathChange = z.object({ file: z.string(), original: z.unknown(), translated: z.unknown() });
export type PathChange = z.output<typeof pathChange>;

/** Each step can be repeated, after a kill or a failure. What somebody has changed since stays. */
export function applyPathChanges(
  server: string,
  changes: readonly PathChange[],
  direction: 'forward' | 'back',
): void {
  for (const { file, original, translated } of changes) {
    const [from, to] = direction === 'forward' ? [original, translated] : [translated, original];
    const path = join(server, file);
    if (isDeepStrictEqual(readJson(path), from)) writeJson(path, to);
  }
}
