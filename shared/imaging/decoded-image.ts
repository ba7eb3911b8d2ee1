/** A decoded DICOM image as the back end hands it to a viewer: this header, then its pixels. */
export interface DecodedImage {
  width: number;
  height: number;
  frames: number;
  /** Null for a colour image, whose pixels are red, green, blue and opacity, a byte each. */
  grey: GreyScale | null;
  /** The file ends before its image does. */
  isIncomplete: boolean;
  exposure: { kvp: string | null; current: string | null; time: string | null };
  states: DisplayState[];
}

/** The pixels are unsigned 16-bit samples, little-endian. A sample's value is `sample * slope + intercept`. */
export interface GreyScale {
  slope: number;
  intercept: number;
  min: number;
  max: number;
  /** The window that the file asks for. */
  center: number | null;
  width: number | null;
  /** Low values are bright. */
  isInverted: boolean;
  /** The sample of the pixels that the device has drawn over, with a measurement for example. They are white. */
  drawn: number | null;
}

/** What the dental program that took the image last showed, or one of its other versions. */
export interface DisplayState {
  key: string;
  invert: boolean;
  filter: string;
  /** Mirrored sideways first, then turned clockwise by 0, 90, 180 or 270 degrees. */
  isMirrored: boolean;
  rotation: number;
  lower: number | null;
  upper: number | null;
  gamma: number;
}

/** Why a file can't be shown. */
export type ImageProblem = 'notDicom' | 'noPixels' | 'unsupported' | 'damaged' | 'tooLarge';

export function packImage(header: DecodedImage | { problem: ImageProblem }, pixels: Uint8Array): Uint8Array {
  const text = new TextEncoder().encode(JSON.stringify(header));
  // Samples of two bytes must start at an even place.
  const start = 4 + text.length + (text.length % 2);
  const packed = new Uint8Array(start + pixels.length);
  packed.fill(32, 4, start);
  packed.set(text, 4);
  packed.set(pixels, start);
  new DataView(packed.buffer).setUint32(0, start);
  return packed;
}

export function unpackImage(packed: ArrayBuffer): {
  header: DecodedImage | { problem: ImageProblem };
  pixels: Uint8Array;
} {
  const start = new DataView(packed).getUint32(0);
  const header = JSON.parse(new TextDecoder().decode(new Uint8Array(packed, 4, start - 4)));
  return { header, pixels: new Uint8Array(packed, start) };
}
