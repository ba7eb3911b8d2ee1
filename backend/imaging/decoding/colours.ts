/*
 * Turns the samples of a colour frame into four bytes a pixel. Palette images look each sample up
 * in three tables, one per colour, which may be stored as words, bytes or segments. Other images
 * hold three interleaved samples a pixel, which are cut to 8 bits and, for YBR_FULL, converted to
 * RGB. Both ways end in `paint`, which takes one function from pixel to brightness for each
 * colour.
 */
import type { DataSet } from 'dicom-parser';
import type { Frame } from './frame.ts';
import { fail } from './undecodable.ts';

/** Returns red, green, blue and opacity, a byte each. */
export function toColours(dataSet: DataSet, { samples, colours, bitsStored, shift }: Frame): Uint8Array {
  if (colours === 'PALETTE COLOR') {
    const channels = [1, 2, 3].map((index) => {
      const brightness = readPalette(dataSet, index);
      return (at: number) => brightness(samples[at]!);
    });
    return paint(samples.length, channels);
  }
  // Keeps the top 8 of the stored bits: with 12 bits and no shift, 4095 >> 4 gives 255.
  const down = bitsStored > 8 ? shift + bitsStored - 8 : shift;
  const [first, second, third] = [0, 1, 2].map(
    (channel) => (at: number) => samples[3 * at + channel]! >> down,
  );
  const count = samples.length / 3;
  // Most decoders have already turned compressed images into RGB.
  if (/^(RGB|YBR_(RCT|ICT))$/.test(colours)) return paint(count, [first!, second!, third!]);
  if (colours !== 'YBR_FULL') fail('unsupported');
  // Both colour differences are stored with 128 as neutral, so a grey pixel gets 0 for each and
  // keeps its light in all three channels.
  const [light, blue, red] = [first!, (at: number) => second!(at) - 128, (at: number) => third!(at) - 128];
  return paint(count, [
    (at) => light(at) + 1.402 * red(at),
    (at) => light(at) - 0.344136 * blue(at) - 0.714136 * red(at),
    (at) => light(at) + 1.772 * blue(at),
  ]);
}

/**
 * The fourth byte of each pixel is never written and keeps its 255, which makes the image opaque.
 */
function paint(count: number, channels: readonly ((at: number) => number)[]): Uint8Array {
  // Rounds and bounds each value.
  const painted = new Uint8ClampedArray(count * 4).fill(255);
  for (const [channel, brightness] of channels.entries())
    for (let at = 0; at < count; at++) painted[at * 4 + channel] = brightness(at);
  return new Uint8Array(painted.buffer);
}

/** Returns the function from a sample to the brightness of one colour. */
function readPalette(dataSet: DataSet, index: number): (sample: number) => number {
  const numbers = (tag: string) => {
    const element = dataSet.elements[tag];
    return Array.from({ length: element ? element.length / 2 : 0 }, (_, at) => dataSet.uint16(tag, at)!);
  };
  const [entries = 0, first = 0, bits = 16] = numbers(`x0028110${index}`);
  const plain = dataSet.elements[`x0028120${index}`];
  // 256 entries of 8 bits may fill 256 bytes or 512. Only the shorter form has one entry a byte;
  // the other is read as words.
  const packed = plain && bits === 8 && plain.length < entries * 2;
  const values = packed
    ? [...dataSet.byteArray.subarray(plain.dataOffset, plain.dataOffset + plain.length)]
    : plain
      ? numbers(`x0028120${index}`)
      : expandSegments(numbers(`x0028122${index}`));
  if (!values.length) fail('damaged');
  // Some files declare 16 bits and use 8.
  const down = bits > 8 && values.some((value) => value > 255) ? 8 : 0;
  // Samples outside the table take its nearest end. With `first` 10 and 256 values, sample 3 reads
  // entry 0 and sample 300 reads entry 255.
  return (sample) => values[Math.min(Math.max(sample - first, 0), values.length - 1)]! >> down;
}

/** A segmented palette is a list of plain runs, of lines between two values, and of repetitions of earlier segments. */
function expandSegments(code: readonly number[]): number[] {
  const values: number[] = [];
  const run = (start: number, most: number, isRepeated: boolean) => {
    let at = start;
    // `most` counts segments, not values, since a repetition says how many segments to replay.
    for (let done = 0; at < code.length && done < most; done++) {
      const [kind, length = 0] = code.slice(at, at + 2);
      at += 2;
      if (kind === 0) {
        for (const value of code.slice(at, at + length)) values.push(value);
        at += length;
      } else if (kind === 1) {
        // A line starts from the last value already in the list, so the steps begin at 1 and don't
        // write that value twice.
        const from = values.at(-1) ?? 0;
        const to = code[at++] ?? from;
        for (let step = 1; step <= length; step++)
          values.push(Math.round(from + ((to - from) * step) / length));
      } else if (kind === 2 && !isRepeated) {
        // The offset comes as a low and a high word and counts bytes, hence the halving: 8 bytes
        // in is word 4. A repetition within a repetition is refused, so the recursion ends after
        // one level.
        run(((code[at] ?? 0) + (code[at + 1] ?? 0) * 65_536) / 2, length, true);
        at += 2;
      } else fail('damaged');
      if (values.length > 65_536) fail('damaged');
    }
  };
  run(0, Number.POSITIVE_INFINITY, false);
  return values;
}
