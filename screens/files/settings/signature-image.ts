import type { PercentCrop } from 'react-image-crop';

/** Enough for the widest stamp at 200 dots per inch. The picture is part of every signed document. */
const MAX_SIDE = 1000;
/** Scanned or photographed paper is never quite white. */
const NEAR_WHITE = 200;

export async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = url;
  await image.decode();
  return image;
}

/** Returns the selected part of a picture as a data URL. A photo stays a JPEG: as a PNG it would take ten times as much. */
export function cropImage(image: HTMLImageElement, type: string, crop: PercentCrop): string {
  const [across, down] = [image.naturalWidth / 100, image.naturalHeight / 100];
  const [width, height] = [crop.width * across, crop.height * down];
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  const context = newCanvas(width * scale, height * scale);
  const { canvas } = context;
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, crop.x * across, crop.y * down, width, height, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL(type === 'image/jpeg' ? type : 'image/png', 0.92);
}

/** Returns the picture as a PNG data URL in which the near-white pixels are transparent. */
export async function removeWhiteBackground(url: string): Promise<string> {
  const image = await loadImage(url);
  const context = newCanvas(image.naturalWidth, image.naturalHeight);
  context.drawImage(image, 0, 0);
  const pixels = context.getImageData(0, 0, image.naturalWidth, image.naturalHeight);
  const { data } = pixels;
  for (let at = 0; at < data.length; at += 4)
    if (Math.min(data[at]!, data[at + 1]!, data[at + 2]!) >= NEAR_WHITE) data[at + 3] = 0;
  context.putImageData(pixels, 0, 0);
  return context.canvas.toDataURL();
}

function newCanvas(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(width);
  canvas.height = Math.ceil(height);
  return canvas.getContext('2d')!;
}
