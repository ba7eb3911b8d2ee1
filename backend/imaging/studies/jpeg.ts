import codecs from 'dcmjs-codecs';
import { greyTable, viewOfFile } from '#shared/imaging/grey-table.ts';
import type { Decoded } from '../decoding/decode.ts';

const QUALITY = 90;

/** Draws a decoded image as the viewer shows it at first. */
export function toJpeg({ header, pixels }: Decoded): Uint8Array {
  const { width, height, grey } = header;
  return encodeJpeg(
    width,
    height,
    grey ? shadesOf(pixels, greyTable(grey, viewOfFile(grey))) : withoutOpacity(pixels),
  );
}

/** Takes a byte for each pixel, or three for colours. */
export function encodeJpeg(width: number, height: number, samples: Uint8Array): Uint8Array {
  const isGrey = samples.length === width * height;
  const context = new codecs.Context({
    width,
    height,
    bitsAllocated: 8,
    bitsStored: 8,
    samplesPerPixel: isGrey ? 1 : 3,
    pixelRepresentation: 0,
    planarConfiguration: 0,
    photometricInterpretation: isGrey ? 'MONOCHROME2' : 'RGB',
    decodedBuffer: samples,
  });
  // A copy: the encoder's own memory is used again.
  return Uint8Array.from(
    codecs.NativeCodecs.encodeJpeg(context, { lossy: true, quality: QUALITY }).getEncodedBuffer()!,
  );
}

const shadesOf = (pixels: Uint8Array, table: Uint8Array) =>
  Uint8Array.from(
    new Uint16Array(pixels.buffer, pixels.byteOffset, pixels.length / 2),
    (sample) => table[sample]!,
  );

function withoutOpacity(pixels: Uint8Array): Uint8Array {
  const colours = new Uint8Array((pixels.length / 4) * 3);
  for (let at = 0; at < colours.length; at++) colours[at] = pixels[at + Math.floor(at / 3)]!;
  return colours;
}
