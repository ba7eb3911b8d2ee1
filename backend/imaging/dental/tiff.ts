/** An image of one sample for each pixel. */
export interface GreyImage {
  width: number;
  height: number;
  bits: number;
  /** 0 if low values are bright. */
  photometric: number;
  /** From 1 to 4: upright, mirrored sideways, upside down, mirrored upside down. */
  orientation: number;
  pixels: Buffer;
}

/**
 * The image with what the file says of its patient. Missing names are empty strings; a missing or
 * misshapen date is null.
 */
export interface Tiff extends GreyImage {
  patientLastName: string;
  patientFirstName: string;
  patientBirthDate: string | null;
  takenAt: string | null;
}

const tags = {
  width: 256,
  height: 257,
  bits: 258,
  compression: 259,
  photometric: 262,
  documentName: 269,
  stripOffsets: 273,
  orientation: 274,
  samples: 277,
  stripLengths: 279,
  dateTime: 306,
};
const SHORT = 3;
/**
 * Bytes of one value, by field type. A type not listed counts as one byte.
 */
const bytesOfType: Record<number, number> = { 3: 2, 4: 4, 5: 8, 8: 2, 9: 4, 10: 8, 11: 4, 12: 8 };

/** Reads the plain kind of TIFF that Sidexis writes. The texts of its errors go to the log. */
export function readLittleEndianTiff(file: Buffer): Tiff {
  if (file.length < 8 || file.toString('latin1', 0, 2) !== 'II' || file.readUInt16LE(2) !== 42)
    throw new Error('not a little-endian TIFF');
  const fields = readFields(file);
  const numbers = (tag: number): number[] => {
    // An absent tag has count 0, so it gives an empty list, and number uses its fallback.
    const { type, count, at } = fields.get(tag) ?? { type: SHORT, count: 0, at: 0 };
    return Array.from({ length: count }, (_, index) =>
      type === SHORT ? file.readUInt16LE(at + 2 * index) : file.readUInt32LE(at + 4 * index),
    );
  };
  const number = (tag: number, fallback: number) => numbers(tag)[0] ?? fallback;
  const text = (tag: number) => {
    const { count, at } = fields.get(tag) ?? { count: 0, at: 0 };
    // TIFF texts end in NUL, which trim alone would leave in place.
    return file
      .toString('latin1', at, at + count)
      .replace(/\0+$/, '')
      .trim();
  };

  // A fallback of 0 makes an absent width or height fail the check below. Bits, compression,
  // samples and orientation fall back to the defaults of the TIFF standard.
  const [width, height, bits] = [number(tags.width, 0), number(tags.height, 0), number(tags.bits, 1)];
  const compression = number(tags.compression, 1);
  const samples = number(tags.samples, 1);
  const orientation = number(tags.orientation, 1);
  if (!width || !height) throw new Error('missing dimensions');
  if (compression !== 1) throw new Error(`compressed TIFF (${compression})`);
  if (samples !== 1 || ![8, 16].includes(bits))
    throw new Error(`unsupported pixel format (${samples}x${bits} bit)`);
  if (![1, 2, 3, 4].includes(orientation)) throw new Error(`unsupported orientation (${orientation})`);
  const [offsets, lengths] = [numbers(tags.stripOffsets), numbers(tags.stripLengths)];
  if (!offsets.length || offsets.length !== lengths.length) throw new Error('missing strip layout');
  // Strips may lie anywhere in the file, so they are joined in list order. subarray cuts silently
  // at the end of the file; the length check below catches the loss.
  const pixels = Buffer.concat(offsets.map((at, index) => file.subarray(at, at + lengths[index]!)));
  // 2000x1000 pixels of 16 bits need 4,000,000 bytes. More is accepted, since toGrey8 reads just
  // the first width * height samples.
  if (pixels.length < (width * height * bits) / 8) throw new Error('truncated pixel data');

  // 'A@B@1985:03:15' gives A, B and 1985-03-15; parts that are missing become empty strings.
  const [lastName = '', firstName = '', born = ''] = text(tags.documentName)
    .split('@')
    .map((part) => part.trim());
  return {
    ...{ width, height, bits, orientation, pixels },
    photometric: number(tags.photometric, 1),
    patientLastName: lastName,
    patientFirstName: firstName,
    patientBirthDate: /^\d{4}:\d\d:\d\d$/.test(born) ? born.replaceAll(':', '-') : null,
    takenAt: takenAtOf(text(tags.dateTime)),
  };
}

/**
 * Checks the shape, not the calendar: '2024:03:15 09:30:00' becomes '2024-03-15 09:30:00', whose
 * first ten characters are the day.
 */
function takenAtOf(text: string): string | null {
  const [, year, month, day, time] = /^(\d{4}):(\d\d):(\d\d) (\d\d:\d\d:\d\d)$/.exec(text) ?? [];
  return year ? `${year}-${month}-${day} ${time}` : null;
}

interface Field {
  type: number;
  count: number;
  /** Where the values are. */
  at: number;
}

/**
 * Maps the entries of the file's first directory by tag. If a tag occurs twice, the later entry
 * wins.
 */
function readFields(file: Buffer): Map<number, Field> {
  const start = file.readUInt32LE(4);
  // Two bytes of count come before entries of 12 bytes each: a directory at 8 has them at 10, 22,
  // 34 and so on.
  const entries = Array.from({ length: file.readUInt16LE(start) }, (_, index) => start + 2 + 12 * index);
  return new Map(
    entries.map((entry) => {
      const [type, count] = [file.readUInt16LE(entry + 2), file.readUInt32LE(entry + 4)];
      // Values of up to four bytes stand in the entry itself, longer ones behind an offset. One
      // SHORT takes 2 bytes, so at is entry + 8; a text of 20 bytes needs the offset.
      const isInside = (bytesOfType[type] ?? 1) * count <= 4;
      return [
        file.readUInt16LE(entry),
        { type, count, at: isInside ? entry + 8 : file.readUInt32LE(entry + 8) },
      ];
    }),
  );
}

/** The compression of a TIFF in either byte order, or undefined for another file. */
export function tiffCompressionOf(file: Buffer): number | undefined {
  const order = file.toString('latin1', 0, 2);
  if (order !== 'II' && order !== 'MM') return undefined;
  const isLittle = order === 'II';
  const short = (at: number) => (isLittle ? file.readUInt16LE(at) : file.readUInt16BE(at));
  // Reading past the end raises a RangeError, which ends in undefined just as a missing tag does.
  try {
    const start = isLittle ? file.readUInt32LE(4) : file.readUInt32BE(4);
    // A two-byte value fills the front of its four-byte slot in both byte orders, so entry + 8 is
    // right for both.
    for (let entry = start + 2; entry < start + 2 + 12 * short(start); entry += 12)
      if (short(entry) === tags.compression) return short(entry + 8);
  } catch (error) {
    // The file is too short.
    if (!(error instanceof RangeError)) throw error;
  }
  return undefined;
}
