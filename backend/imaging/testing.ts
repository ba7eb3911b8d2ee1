/*
 * Makes image files in memory for tests: the elements of a grey image, a TIFF, a JPEG 2000 image,
 * and the pair of files that DBSWIN keeps for an X-ray. The pair's image comes from codestream, so
 * whoever calls dbswinImage needs the opj_compress program too. Notes given to dbswinImage replace
 * its default ones of the same name.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Elements } from './dicom/write.ts';

/** The elements of an image with one sample for each pixel. */
export const greyImage = (width: number, samples: readonly number[], others: Elements = {}) => ({
  '00280002 US': 1,
  '00280004 CS': 'MONOCHROME2',
  '00280010 US': samples.length / width,
  '00280011 US': width,
  '00280100 US': 16,
  '00280101 US': 16,
  '00280102 US': 15,
  '00280103 US': 0,
  '7FE00010 OW': new Uint8Array(Uint16Array.from(samples).buffer),
  ...others,
});

/** A grey TIFF of 8 bits as Sidexis writes it, with the patient in its name. */
export function tiff(
  width: number,
  height: number,
  about: { documentName: string; dateTime: string },
): Buffer {
  // The closing null byte belongs to the text, and so counts in the lengths below.
  const texts = [about.documentName, about.dateTime].map((text) => Buffer.from(`${text}\0`, 'latin1'));
  const [name, time] = texts as [Buffer, Buffer];
  const entries = 7;
  // The header, the number of entries, 12 bytes for each entry and the offset of a next directory:
  // 8 + 2 + 84 + 4 = 98. The last four bytes stay zero, which says that no other directory
  // follows.
  const end = 8 + 2 + entries * 12 + 4;
  const head = Buffer.alloc(end);
  head.write('II*\0', 'latin1');
  head.writeUInt32LE(8, 4);
  head.writeUInt16LE(entries, 8);
  const pixelsAt = end + name.length + time.length;
  // Tag, type, count and value, in ascending order of tags as TIFF wants it. For the two texts the
  // value is the place where they start: the name at 98, the time right behind it.
  const fields = [
    [256, 4, 1, width],
    [257, 4, 1, height],
    [258, 3, 1, 8],
    [269, 2, name.length, end],
    [273, 4, 1, pixelsAt],
    [279, 4, 1, width * height],
    [306, 2, time.length, end + name.length],
  ] as const;
  for (const [index, [tag, type, count, value]] of fields.entries()) {
    const at = 10 + index * 12;
    head.writeUInt16LE(tag, at);
    head.writeUInt16LE(type, at + 2);
    head.writeUInt32LE(count, at + 4);
    // Little-endian order puts a 16-bit value into the first two bytes of the field, so one way of
    // writing serves both sizes.
    head.writeUInt32LE(value, at + 8);
  }
  return Buffer.concat([head, name, time, Buffer.alloc(width * height, 128)]);
}

/** A JPEG 2000 image of 12 bits and 50 pixels a line, made by another program. */
export function codestream(samples: readonly number[]): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'source-'));
  // The number of samples must be a multiple of 50, or the height is no whole number. With a
  // maximum above 255, PGM takes two bytes a sample, the higher one first, hence the swap below.
  const head = Buffer.from(`P5\n50 ${samples.length / 50}\n4095\n`);
  writeFileSync(
    join(folder, 'a.pgm'),
    Buffer.concat([head, Buffer.from(Uint16Array.from(samples).buffer).swap16()]),
  );
  // Throws if the program is missing or fails. Piping keeps its messages out of the tests' output.
  execFileSync('opj_compress', ['-i', join(folder, 'a.pgm'), '-o', join(folder, 'a.j2k')], { stdio: 'pipe' });
  return readFileSync(join(folder, 'a.j2k'));
}

/** The files of an X-ray in DBSWIN's folder, by their endings. */
export const dbswinImage = (notes: Record<string, string>): Record<'.XTF' | '.im0', Buffer> => ({
  '.XTF': codestream(Array.from({ length: 2500 }, (_, at) => at)),
  '.im0': Buffer.from(
    Object.entries({ ImgTablename: 'XRAY', ImgCreateDateTimeString: '24/12/2026 09:08:07', ...notes })
      .map(([name, value]) => `${name}=${value}\r\n`)
      .reduce((all, line) => all + line, '[ImageUserData]\r\n'),
    'latin1',
  ),
});
