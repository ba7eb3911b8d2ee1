/*
 * Takes the bytes of a DICOM file to pixels and a header that tells the viewer how to show them.
 * The frame is read first, then becomes either 16-bit greys, whose scale and window are left to
 * the viewer, or finished RGBA. Drawings come last, because they overwrite decoded pixels. A file
 * that was cut off is still decoded and marked as incomplete.
 */
import type { DataSet } from 'dicom-parser';
import type { DecodedImage, GreyScale } from '#shared/imaging/decoded-image.ts';
import { parseDicomFile } from '../dicom/read.ts';
import { toColours } from './colours.ts';
import { readDbswinBlocks, readDbswinDisplayStates, squareRangeOf } from './dbswin-states.ts';
import { drawnPixels } from './drawings.ts';
import { type Frame, readFrame } from './frame.ts';
import { fail } from './undecodable.ts';

export interface Decoded {
  header: DecodedImage;
  /**
   * Two bytes a pixel if `header.grey` is set, otherwise four: red, green, blue and opacity.
   */
  pixels: Uint8Array;
}

/** Decodes one frame of a DICOM file. Throws `Undecodable` if there is a reason that the user can understand. */
export function decodeDicomImage(bytes: Uint8Array, index = 0): Decoded {
  const { dataSet, isCutOff } = parseDicomFile(bytes) ?? fail('notDicom');
  const frame = readFrame(dataSet, index);
  const blocks = readDbswinBlocks(dataSet);
  // A palette image also has one sample a pixel, but that sample is an index into colours.
  const isGrey = frame.samplesPerPixel === 1 && frame.colours !== 'PALETTE COLOR';
  const { grey, pixels } = isGrey
    ? toGreys(dataSet, frame, squareRangeOf(blocks))
    : { grey: null, pixels: toColours(dataSet, frame) };
  const drawn = drawnPixels(dataSet, frame, index);
  // The 16-bit array is a view of the same buffer, so what is drawn there lands in `pixels`.
  if (drawn.length && grey) drawOnGreys(grey, new Uint16Array(pixels.buffer), drawn);
  else for (const at of drawn) pixels.fill(255, at * 4, at * 4 + 4);
  const text = (tag: string) => dataSet.string(tag) || null;
  return {
    header: {
      width: frame.width,
      height: frame.height,
      frames: frame.frames,
      grey,
      isIncomplete: isCutOff || frame.isIncomplete,
      exposure: { kvp: text('x00180060'), current: text('x00181151'), time: text('x00181150') },
      states: readDbswinDisplayStates(blocks),
    },
    pixels,
  };
}

/** Signed samples are moved up to start at 0, and the intercept takes that back. */
function toGreys(dataSet: DataSet, frame: Frame, squareRange: number | null) {
  const { samples, bitsStored, isSigned } = frame;
  const signBit = isSigned ? 2 ** (bitsStored - 1) : 0;
  const mask = 2 ** bitsStored - 1;
  const greys = new Uint16Array(samples.length);
  let [lowest, highest] = [65_535, 0];
  for (let at = 0; at < samples.length; at++) {
    // Shifting and masking drop foreign bits first; flipping the sign bit then puts signed samples
    // in order. With 16 bits, -1, 0 and 1 become 32767, 32768 and 32769.
    const sample = ((samples[at]! >> frame.shift) & mask) ^ signBit;
    greys[at] = sample;
    if (sample < lowest) lowest = sample;
    if (sample > highest) highest = sample;
  }
  // Samples above 255 can't be 8-bit square roots, so such an image is left as it is.
  if (squareRange && highest <= 255) {
    const expand = (sample: number) => Math.floor((sample / 255) ** 2 * squareRange);
    for (let at = 0; at < greys.length; at++) greys[at] = expand(greys[at]!);
    // Expanding keeps the order of samples, so the two ends can be converted without another
    // search.
    [lowest, highest] = [expand(lowest), expand(highest)];
  }
  // A missing or zero slope counts as 1; with 0, all samples would show the same grey.
  const slope = dataSet.floatString('x00281053') || 1;
  // For signed 16-bit samples with slope 2 and intercept -10 this is -65546, so the moved zero,
  // 32768, gives -10 again.
  const intercept = (dataSet.floatString('x00281052') ?? 0) - signBit * slope;
  // A negative slope swaps the ends, hence the minimum and maximum below.
  const [one, other] = [lowest * slope + intercept, highest * slope + intercept];
  const number = (tag: string) => {
    const value = dataSet.floatString(tag, 0);
    return value !== undefined && Number.isFinite(value) ? value : null;
  };
  const grey: GreyScale = {
    slope,
    intercept,
    min: Math.min(one, other),
    max: Math.max(one, other),
    center: number('x00281050'),
    width: number('x00281051'),
    isInverted: frame.colours === 'MONOCHROME1',
    drawn: null,
  };
  return { grey, pixels: new Uint8Array(greys.buffer) };
}

/** Frees the highest sample for the drawings, which stay white in any window. */
function drawOnGreys(grey: GreyScale, samples: Uint16Array, drawn: readonly number[]): void {
  grey.drawn = 65_535;
  // Must run before the drawing, or the drawn pixels would be lowered too. Image samples of 65535
  // become 65534.
  for (let at = 0; at < samples.length; at++) if (samples[at] === grey.drawn) samples[at] = grey.drawn - 1;
  for (const at of drawn) samples[at] = grey.drawn;
}
