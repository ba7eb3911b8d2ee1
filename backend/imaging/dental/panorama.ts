/*
 * Picks the panoramic image out of an exam folder and prepares grey pixels for encoding.
 * findExamPanorama takes the height from the XML and derives the width from the size of a raw
 * file. Its result, or another GreyImage, goes through toGrey8, which reduces it to one byte per
 * pixel, and then through upright, which needs those bytes with the same width and height.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { GreyImage } from './tiff.ts';

/** The least width of a panoramic image, in heights. */
const PANORAMIC_RATIO = 1.6;

export const isPanoramic = ({ width, height }: Pick<GreyImage, 'width' | 'height'>): boolean =>
  width >= PANORAMIC_RATIO * height;

/** Finds the panoramic image of a 3D exam among its files. Null if the group holds none. */
export function findExamPanorama(folder: string, names: readonly string[]): GreyImage | null {
  const properties = names.find((name) => name.toLowerCase() === 'properties.xml');
  // Sorting makes the choice independent of the order in names: the first file that fits wins.
  const volumes = names.filter((name) => /^b_.*\.bin$/i.test(name)).sort();
  // Null means that the group shows no sign of a panorama. One half without the other throws, so
  // an incomplete exam isn't taken for one without a panorama.
  if (!properties && !volumes.length) return null;
  if (!volumes.length) throw new Error('pano node without B_*.bin');
  if (!properties) throw new Error('B_*.bin without Properties.xml');
  const text = readFileSync(join(folder, properties), 'utf16le');
  if (!/NGProjectionType"\s+value="Pan"/.test(text))
    throw new Error('Properties.xml is not a Pan projection');
  const height = Number.parseFloat(/ProjSizeY&gt;([\d.]+)&lt;/.exec(text)?.[1] ?? '');
  // Written this way round, the test also catches the NaN that parseFloat gives for a missing
  // value.
  if (!(height > 0)) throw new Error('no usable ProjSizeY in Properties.xml');
  for (const name of volumes) {
    const { size } = statSync(join(folder, name));
    const width = Math.floor(size / 2 / height);
    // With height 1000, a file of 4,000,000 bytes gives width 2000 and passes; one of 2,000,000
    // gives width 1000, which is too narrow.
    if (width > 0 && size === width * height * 2 && isPanoramic({ width, height })) {
      const pixels = readFileSync(join(folder, name));
      return { width, height, bits: 16, photometric: 1, orientation: 1, pixels };
    }
  }
  throw new Error(`no B_*.bin matches pano geometry (height ${height}: ${volumes.join(', ')})`);
}

/** The share of the darkest and of the brightest pixels that may lose their differences. */
const CLIPPED = 0.005;

/** One byte for each pixel. Images of 16 bits are stretched over the greys that they use. */
export function toGrey8({ width, height, bits, photometric, pixels }: GreyImage): Uint8Array {
  const count = width * height;
  const invert = photometric === 0;
  if (bits === 8) {
    const greys = Uint8Array.from(pixels.subarray(0, count));
    return invert ? greys.map((grey) => 255 - grey) : greys;
  }
  const samples = Uint16Array.from({ length: count }, (_, at) => pixels.readUInt16LE(2 * at));
  const histogram = new Uint32Array(65_536);
  for (const sample of samples) histogram[sample]!++;
  const clipped = Math.max(1, Math.round(count * CLIPPED));
  let low = 0;
  // low stops at the first grey with at least clipped pixels at or below it. For 1000 pixels,
  // clipped is 5.
  for (let passed = histogram[0]!; passed < clipped && low < 65_535; passed += histogram[low]!) low++;
  let high = 65_535;
  for (let passed = histogram[high]!; passed < clipped && high > 0; passed += histogram[high]!) high--;
  // An image of one single grey would otherwise divide by zero below.
  high = Math.max(high, low + 1);
  return Uint8Array.from(samples, (sample) => {
    // With low 100 and high 300, a sample of 200 becomes 127.5, rounded to 128.
    const grey = Math.round(((Math.min(Math.max(sample, low), high) - low) * 255) / (high - low));
    return invert ? 255 - grey : grey;
  });
}

/** Turns an image upright. */
export function upright(greys: Uint8Array, { width, height, orientation }: GreyImage): Uint8Array {
  const isMirrored = orientation === 2 || orientation === 3;
  const isUpsideDown = orientation === 3 || orientation === 4;
  if (orientation === 1) return greys;
  // Looks up the source of each target pixel. In a 3x2 image with orientation 3, pixel 0 comes
  // from index 5.
  return greys.map((_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    return greys[(isUpsideDown ? height - 1 - y : y) * width + (isMirrored ? width - 1 - x : x)]!;
  });
}
