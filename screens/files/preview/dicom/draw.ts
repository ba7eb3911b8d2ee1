/*
 * Paints decoded pixels onto a canvas of the image's own size, sending grey samples through a
 * colour table and copying other pixels as RGBA bytes.
 */
import type { DecodedImage } from '#shared/imaging/decoded-image.ts';
import { type GreyView, greyTable } from '#shared/imaging/grey-table.ts';

/** Draws the image upright, with its samples seen through their grey window. */
export function draw(
  canvas: HTMLCanvasElement,
  { width, height, grey }: DecodedImage,
  pixels: Uint8Array,
  view: GreyView | null,
): void {
  [canvas.width, canvas.height] = [width, height];
  const image = new ImageData(width, height);
  if (grey && view) {
    // Opaque grey with the level in all three channels: 128 becomes 0xff808080.
    const colours = Uint32Array.from(greyTable(grey, view), (level) => 0xff000000 + level * 0x010101);
    const target = new Uint32Array(image.data.buffer);
    // The offset must be even, or the constructor throws.
    const samples = new Uint16Array(pixels.buffer, pixels.byteOffset, target.length);
    for (let at = 0; at < target.length; at++) target[at] = colours[samples[at]!]!;
  } else image.data.set(pixels);
  canvas.getContext('2d', { willReadFrequently: true })!.putImageData(image, 0, 0);
}
