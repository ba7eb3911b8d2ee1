import { z } from 'zod';
import { userDataFile } from '../../core/data/installation.ts';
import { readJson } from '../../core/files/files.ts';
import { readResource } from '../../core/files/resources.ts';

/** Described in `resources/dental-imaging/README.md`. */
const dentalLists = z.object({
  keywords: z.array(z.string().trim().toLowerCase().min(1)),
  sensors: z.array(z.object({ vendorId: z.string().min(1), family: z.string(), capture: z.string() })),
  twainFolders: z.array(z.object({ path: z.string(), bitness: z.literal([32, 64]) })),
  folders: z.array(z.object({ path: z.string(), note: z.string(), listsNames: z.boolean().default(false) })),
  iniFiles: z.array(z.string()),
  iniFolders: z.array(z.string()),
});
export type DentalLists = z.output<typeof dentalLists>;

export const readDentalLists = (): DentalLists =>
  dentalLists.parse(
    readJson(userDataFile('dental-imaging.json')) ?? JSON.parse(readResource('dental-imaging/sample.json')),
  );

export function looksDental({ keywords }: DentalLists, ...texts: (string | null)[]): boolean {
  const about = texts.join(' ').toLowerCase();
  return keywords.some((word) => about.includes(word));
}
