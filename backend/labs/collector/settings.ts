import { z } from 'zod';
import { day, shortText } from '../../core/calls/fields.ts';
import { defineSetting, getIsMulti } from '../../core/data/installation.ts';

/** A further folder. Its doctor and type are empty while it is being edited. */
export const folderRow = z.object({
  doctor: shortText,
  type: z.enum(['', 'auto', 'lab', 'img']),
  path: shortText,
  startFrom: day.nullable(),
  active: z.boolean(),
});
export type FolderRow = z.output<typeof folderRow>;

const config = z.object({
  enabled: z.boolean().default(false),
  /** The main folder, which holds a folder for each doctor. */
  path: z.string().default(''),
  /** Older files of the main folder are not collected. */
  startFrom: day.nullable().default(null),
  rows: z.array(folderRow).default([]),
  excluded: z.array(z.string()).default([]),
  /** Replaces `startFrom` for single doctors. */
  doctorStartFrom: z.record(z.string(), day).default({}),
  /** The doctors whose older settings have been taken over. */
  moved: z.array(z.string()).default([]),
});
export type RegiboxConfig = z.output<typeof config>;

const [getRegiboxConfig, writeConfig] = defineSetting('regibox', config, config.parse({}));

export { getRegiboxConfig };
export const setRegiboxConfig = (changes: Partial<RegiboxConfig>): RegiboxConfig =>
  writeConfig({ ...getRegiboxConfig(), ...changes });

/** An installation with a single database has no collector. */
export const regiboxOnThisProfile = (): boolean => getIsMulti();

export function forgetRegiboxDoctors(codes: readonly string[]): void {
  const { rows, excluded, moved, doctorStartFrom } = getRegiboxConfig();
  const stays = (code: string) => !codes.includes(code);
  setRegiboxConfig({
    rows: rows.filter(({ doctor }) => stays(doctor)),
    excluded: excluded.filter(stays),
    moved: moved.filter(stays),
    doctorStartFrom: Object.fromEntries(Object.entries(doctorStartFrom).filter(([code]) => stays(code))),
  });
}
