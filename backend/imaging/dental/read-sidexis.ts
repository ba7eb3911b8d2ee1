/*
 * Turns one exam folder into a single JPEG arrival, or into a refusal if it holds no panorama. The
 * TIF named after the last part of the group key supplies the person and the date, even when the
 * pixels come from the exam's raw files. The pixels pass through toGrey8 and upright before
 * encoding.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { GroupContent } from '../inbox/arrival.ts';
import { readManifest } from '../inbox/manifest.ts';
import { encodeJpeg } from '../studies/jpeg.ts';
import { findExamPanorama, isPanoramic, toGrey8, upright } from './panorama.ts';
import { readLittleEndianTiff } from './tiff.ts';

/** Takes the panoramic image out of a Sidexis exam, as a JPEG. */
export async function readSidexisGroup(folder: string, known: ReadonlySet<string>): Promise<GroupContent> {
  const { groupKey, originalPaths } = readManifest(folder);
  // Tested before the folder is listed, so a known group costs no reading of images.
  if (known.has(groupKey)) return { arrivals: [], problems: [] };
  const stem = groupKey.split('/').at(-1)!;
  const names = readdirSync(folder);
  const name = names.find((each) => each.toLowerCase() === `${stem}.tif`.toLowerCase());
  if (!name) throw new Error(`no ${stem}.tif in group`);
  const tiff = readLittleEndianTiff(readFileSync(join(folder, name)));
  // The exam's own panorama goes first; the TIF is considered only if findExamPanorama returns
  // null. An incomplete exam throws instead, even beside a panoramic TIF.
  const panorama = findExamPanorama(folder, names) ?? (isPanoramic(tiff) ? tiff : null);
  if (!panorama) {
    const size = `${tiff.width}x${tiff.height}, taken ${tiff.takenAt ?? 'no date in the TIF'}`;
    const reason = `not a panoramic image (${size}, no panorama in the exam)`;
    // A readable exam without a panorama is refused with its key and reason, whereas a missing TIF
    // throws.
    return { arrivals: [], refused: [{ keys: [groupKey], reason }], problems: [] };
  }
  const { patientLastName, patientFirstName, patientBirthDate, takenAt } = tiff;
  const day = takenAt?.slice(0, 10);
  return {
    arrivals: [
      {
        keys: [groupKey],
        name: `${['Radiographie panoramique', day].filter(Boolean).join(' — ')}.jpg`,
        person: { surname: patientLastName, name: patientFirstName, birthDateIso: patientBirthDate },
        takenAt,
        sourcePath: originalPaths.find(
          (path) => path.split(/[\\/]/).at(-1)!.toLowerCase() === name.toLowerCase(),
        ),
        content: encodeJpeg(panorama.width, panorama.height, upright(toGrey8(panorama), panorama)),
      },
    ],
    problems: [],
  };
}
