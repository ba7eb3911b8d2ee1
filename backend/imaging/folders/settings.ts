import { z } from 'zod';
import { day, shortText } from '../../core/calls/fields.ts';
import { defineSetting } from '../../core/data/installation.ts';

/** A folder into which an imaging program writes. Its doctor and type are empty while it is being edited. */
export const imagingFolder = z.object({
  doctor: shortText,
  type: z.enum(['', 'dbswin', 'sidexis']),
  path: shortText,
  /** Older images stay where they are. */
  startFrom: day.nullable(),
  active: z.boolean(),
});
export type ImagingFolder = z.output<typeof imagingFolder>;

const config = z.object({
  rows: z.array(imagingFolder).default([]),
  /** The doctors whose older settings have been taken over. */
  moved: z.array(z.string()).default([]),
});

const [getImagingFolders, writeConfig] = defineSetting('imagingFolders', config, config.parse({}));

export { getImagingFolders };
export const setImagingFolders = (changes: Partial<z.output<typeof config>>): void =>
  void writeConfig({ ...getImagingFolders(), ...changes });
