/** A JPEG 2000 image as it lies in a file of another format. */
export interface Codestream {
  bytes: Uint8Array;
  width: number;
  height: number;
  bits: number;
  components: number;
  /** Its three components were transformed together, from red, green and blue. */
  isTransformed: boolean;
}

const START = Buffer.from([0xff, 0x4f, 0xff, 0x51]);
const [CODING_STYLE, TILE_PART, END] = [0xff52, 0xff90, 0xffd9];

/** Finds the first JPEG 2000 image in a file. */
export function findCodestream(file: Buffer): Codestream | null {
  const start = file.indexOf(START);
  if (start < 0 || start + 44 > file.length) return null;
  const number = (at: number) => file.readUInt32BE(start + at);
  const header = {
    width: number(8) - number(16),
    height: number(12) - number(20),
    components: file.readUInt16BE(start + 40),
    bits: (file[start + 42]! & 0x7f) + 1,
  };
  let isTransformed = false;
  let at = start + 2;
  // Each part tells its length, so that bytes of a picture aren't taken for its end.
  while (at + 12 <= file.length) {
    const marker = file.readUInt16BE(at);
    if (marker === END) break;
    if (marker < 0xff00) return null;
    if (marker === CODING_STYLE) isTransformed = file[at + 8] === 1;
    const length = marker === TILE_PART ? file.readUInt32BE(at + 6) : file.readUInt16BE(at + 2) + 2;
    // The last part may leave its length open.
    at = length ? at + length : file.lastIndexOf(Buffer.from([0xff, 0xd9]));
  }
  return { ...header, isTransformed, bytes: file.subarray(start, Math.min(at + 2, file.length)) };
}
