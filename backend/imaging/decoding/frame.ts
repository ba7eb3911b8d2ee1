/*
 * Turns one frame of a parsed DICOM dataset into plain samples, in the order of its pixels.
 * `readFrame` checks the header first, then either hands the frame's joined fragments to a native
 * codec or copies its bytes out of the pixel element. Both ways end in `samplesIn`, which makes
 * the result exactly as long as the header demands. What can't be read is thrown through `fail`,
 * with a reason. The codecs must have been initialised before a compressed frame is read.
 */
import codecs, { type Context } from 'dcmjs-codecs';
import dicomParser, { type DataSet, type Element } from 'dicom-parser';
import { decoderOf } from './transfer-syntaxes.ts';
import { fail } from './undecodable.ts';

/** The samples of one frame as they are stored, pixel by pixel. */
export interface Frame {
  width: number;
  height: number;
  /**
   * The smaller of what the header declares and what the pixel element can hold, and at least 1.
   */
  frames: number;
  samplesPerPixel: number;
  /** The photometric interpretation. */
  colours: string;
  bitsStored: number;
  /** How far a sample's lowest bit is from the right. */
  shift: number;
  isSigned: boolean;
  /**
   * Signed samples lie here as unsigned numbers too, so a reader has to apply `shift`,
   * `bitsStored` and `isSigned`.
   */
  samples: Uint8Array | Uint16Array;
  isIncomplete: boolean;
}

const MOST_PIXELS = 100_000_000;

export function readFrame(dataSet: DataSet, index: number): Frame {
  const element = dataSet.elements.x7fe00010 ?? fail('noPixels');
  const number = (tag: string) => dataSet.uint16(tag);
  const [height, width] = [number('x00280010') || fail('damaged'), number('x00280011') || fail('damaged')];
  // This comes before any buffer is made, since the sizes below follow from what the header
  // claims.
  if (width * height > MOST_PIXELS) fail('tooLarge');
  const bitsAllocated = number('x00280100') ?? 16;
  const bitsStored = Math.min(number('x00280101') || bitsAllocated, bitsAllocated);
  const samplesPerPixel = number('x00280002') || 1;
  if (![8, 16].includes(bitsAllocated) || ![1, 3].includes(samplesPerPixel)) fail('unsupported');
  const colours = dataSet.string('x00280004') ?? 'MONOCHROME2';
  // Two neighbouring pixels take four samples here, so a pixel counts as 2 samples and not as 3.
  const isPaired = colours === 'YBR_FULL_422' && bitsAllocated === 8 && !element.encapsulatedPixelData;
  const count = width * height * (isPaired ? 2 : samplesPerPixel);
  const size = (count * bitsAllocated) / 8;
  const declared = dataSet.intString('x00280008') || 1;
  // A damaged file may declare billions.
  const held = Math.max(element.fragments?.length ?? Math.ceil(element.length / size), 1);
  // With 12 bits stored and the highest at bit 15, the shift is 15 + 1 - 12 = 4. With the highest
  // at bit 11 it is 0.
  const frame = {
    width,
    height,
    frames: Math.min(declared, held),
    samplesPerPixel,
    colours,
    bitsStored,
    shift: Math.max((number('x00280102') ?? bitsStored - 1) + 1 - bitsStored, 0),
    isSigned: number('x00280103') === 1,
  };
  const syntax = dataSet.string('x00020010') ?? '';
  if (element.encapsulatedPixelData) {
    const context = new codecs.Context({
      ...frame,
      bitsAllocated,
      pixelRepresentation: Number(frame.isSigned),
      planarConfiguration: 0,
      photometricInterpretation: frame.colours,
      encodedBuffer: compressedFrame(dataSet, element, declared, index),
    });
    const decoded = decode(syntax, context);
    const bytes = decoded.getDecodedBuffer()!;
    const image = samplesIn(bytes, bitsAllocated, count, held < declared);
    // The codec may have changed the colour space, so its own answer replaces the header's.
    return { ...frame, ...image, colours: decoded.getPhotometricInterpretation() ?? colours };
  }
  const start = element.dataOffset + index * size;
  const end = Math.min(element.dataOffset + element.length, start + size);
  // A copy: samples of two bytes must start at an even place, and some are swapped.
  const bytes = Uint8Array.from(dataSet.byteArray.subarray(start, end));
  // A `Buffer` made from an `ArrayBuffer` shares its memory, so the swap changes `bytes` itself.
  if (syntax === BIG_ENDIAN && bitsAllocated === 16) Buffer.from(bytes.buffer).swap16();
  const native = samplesIn(bytes, bitsAllocated, count, held < declared);
  if (isPaired) return { ...frame, ...native, samples: unpair(native.samples), colours: 'YBR_FULL' };
  const isByPlane = samplesPerPixel === 3 && number('x00280006') === 1;
  return { ...frame, ...native, samples: isByPlane ? interleave(native.samples) : native.samples };
}

const BIG_ENDIAN = '1.2.840.10008.1.2.2';

function decode(syntax: string, context: Context): Context {
  // The lookup stays outside of the `try`, or an unsupported syntax would be reported as damaged.
  const decoder = decoderOf(syntax) ?? fail('unsupported');
  try {
    return codecs.NativeCodecs[decoder](context, { convertColorspaceToRgb: true });
  } catch {
    return fail('damaged');
  }
}

/** A frame's bytes may lie in several fragments, and only the offset table or their own markers tell them apart. */
function compressedFrame(dataSet: DataSet, element: Element, frames: number, index: number): Uint8Array {
  const { fragments = [], basicOffsetTable } = element;
  if (!fragments.length) fail('damaged');
  const join = (first: number, count: number) =>
    dicomParser.readEncapsulatedPixelDataFromFragments(dataSet, element, first, count);
  try {
    // `frames` is the declared number. A single frame owns all fragments, and equal numbers mean
    // one fragment each; only other cases need a table.
    if (frames === 1) return join(0, fragments.length);
    if (fragments.length === frames) return join(index, 1);
    const table = basicOffsetTable?.length
      ? basicOffsetTable
      : dicomParser.createJPEGBasicOffsetTable(dataSet, element);
    return dicomParser.readEncapsulatedImageFrame(dataSet, element, index, table);
  } catch {
    return fail('damaged');
  }
}

/** Missing samples are 0. */
function samplesIn(bytes: Uint8Array, bitsAllocated: number, count: number, lacksFrames: boolean) {
  // A fresh buffer starts at place 0, so it can be viewed as 16-bit samples. Surplus bytes are cut
  // off.
  const whole = new Uint8Array((count * bitsAllocated) / 8);
  whole.set(bytes.subarray(0, whole.length));
  return {
    samples: bitsAllocated === 16 ? new Uint16Array(whole.buffer) : whole,
    isIncomplete: lacksFrames || bytes.length < whole.length,
  };
}

function interleave(planes: Uint8Array | Uint16Array): Uint8Array | Uint16Array {
  const size = planes.length / 3;
  // With 4 pixels, place 5 is the third colour of pixel 1, and is read from 2 * 4 + 1 = 9.
  return planes.map((_, at) => planes[(at % 3) * size + Math.floor(at / 3)]!);
}

/** Two pixels have a brightness each, and share the two colour samples that follow. */
function unpair(samples: Uint8Array | Uint16Array): Uint8Array | Uint16Array {
  // Each four samples become six: 0, 2, 3 for the first pixel and 1, 2, 3 for the second. Place 9
  // reads sample 4 * 1 + 1 = 5.
  const places = [0, 2, 3, 1, 2, 3];
  const whole = new Uint8Array(samples.length * 1.5);
  return whole.map((_, at) => samples[4 * Math.floor(at / 6) + places[at % 6]!]!);
}
