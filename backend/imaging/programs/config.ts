/*
 * Keeps the settings of the linked imaging programs under one stored key. Parsing repairs instead
 * of failing: each field falls back by itself, so one bad value doesn't cost the others. Every
 * known program therefore has a full entry, even if nothing was stored.
 */
import { z } from 'zod';
import { type ImagingProgram, imagingProgramKeys, imagingPrograms } from '#shared/imaging/programs.ts';
import { asObject } from '#shared/json.ts';
import { defineSetting } from '../../core/data/installation.ts';

const choice = z.string().min(1).nullable();

export const programFields = {
  /** Show the program's icon beside the patient's name. */
  enabled: z.boolean(),
  icon: choice,
  iconColor: choice,
  /** Of Sidexis or DS-Win. */
  exePath: z.string(),
  /** Of Sidexis, in place of the one that its own file names. */
  mailboxPath: z.string(),
  /** Of DBSWIN or VistaSoft, in place of those in VDDS_MMI.INI. */
  vddsBvsSection: z.string(),
  vddsImportExe: z.string(),
};
/**
 * A missing icon becomes the program's own one, while a stored null stays null and an invalid
 * value such as an empty text becomes null.
 */
const programSettings = (key: ImagingProgram) =>
  z.object({
    enabled: programFields.enabled.catch(false),
    icon: choice.default(imagingPrograms[key].icon).catch(null),
    iconColor: choice.catch(null),
    exePath: programFields.exePath.catch(''),
    mailboxPath: programFields.mailboxPath.catch(''),
    vddsBvsSection: programFields.vddsBvsSection.catch(''),
    vddsImportExe: programFields.vddsImportExe.catch(''),
  });
type ProgramSettings = z.output<ReturnType<typeof programSettings>>;

const config = z.object({
  vddsIniPath: z.string().catch(''),
  programs: z
    .record(z.string(), z.unknown())
    .catch({})
    .transform(
      (stored) =>
        Object.fromEntries(
          imagingProgramKeys.map((key) => [key, programSettings(key).parse(asObject(stored[key]))]),
        ) as Record<ImagingProgram, ProgramSettings>,
    ),
});

const [getImagingLinkConfig, writeConfig] = defineSetting('imagingLink', config, config.parse({}));

export { getImagingLinkConfig };

/**
 * Merges the changes into one program's entry and writes the whole setting back, so the other
 * programs and vddsIniPath must be carried along.
 */
export function changeProgram(program: ImagingProgram, changes: Partial<ProgramSettings>): void {
  const { programs, ...others } = getImagingLinkConfig();
  writeConfig({ ...others, programs: { ...programs, [program]: { ...programs[program], ...changes } } });
}
