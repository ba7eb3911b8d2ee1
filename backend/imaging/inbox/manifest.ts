import { join } from 'node:path';
import { z } from 'zod';
import { readJson, writeJson } from '../../core/files/files.ts';

const NAME = 'group.json';

/** What a folder watcher told about a group. */
const manifest = z.object({
  groupKey: z.string(),
  /** Where the files lay on the imaging computer. */
  originalPaths: z.array(z.string()),
});
export type Manifest = z.output<typeof manifest>;

export const readManifest = (folder: string): Manifest => manifest.parse(readJson(join(folder, NAME)));
export const writeManifest = (folder: string, value: Manifest): void => writeJson(join(folder, NAME), value);
