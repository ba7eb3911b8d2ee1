import type { DecodedImage } from '#shared/imaging/decoded-image.ts';
import { type GreyView, greyTable } from '#shared/imaging/grey-table.ts';

export interface Orientation {
  isMirrored: boolean;
  /** Clockwise, a multiple of 90 degrees. */
  rotation: number;
}

/** Colours the samples through their grey window. */
export function rasterOf(
  { width, height, grey }: DecodedImage,
  pixels: ArrayBuffer,
  view: GreyView | null,
): HTMLCanvasElement {
  const raster = document.createElement('canvas');
  [raster.width, raster.height] = [width, height];
  const image = new ImageData(width, height);
  if (grey && view) {
    const colours = Uint32Array.from(greyTable(grey, view), (level) => 0xff000000 + level * 0x010101);
    const [target, samples] = [new Uint32Array(image.data.buffer), new Uint16Array(pixels)];
    for (let at = 0; at < target.length; at++) target[at] = colours[samples[at]!]!;
  } else image.data.set(new Uint8Array(pixels));
  raster.getContext('2d')!.putImageData(image, 0, 0);
  return raster;
}

/** Draws the raster as it is mirrored and turned. The canvas takes the size that this gives it. */
export function drawTurned(canvas: HTMLCanvasElement, raster: HTMLCanvasElement, turned: Orientation): void {
  const { width, height } = raster;
  [canvas.width, canvas.height] = turned.rotation % 180 ? [height, width] : [width, height];
  const context = canvas.getContext('2d')!;
  context.translate(canvas.width / 2, canvas.height / 2);
  context.rotate((turned.rotation * Math.PI) / 180);
  context.scale(turned.isMirrored ? -1 : 1, 1);
  context.drawImage(raster, -width / 2, -height / 2);
}
