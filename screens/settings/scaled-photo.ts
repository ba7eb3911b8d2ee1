import { Refusal } from '../data/bridge.ts';

const LONGEST = 128;

/** A chosen picture as a small JPEG data address. */
export async function scaledPhoto(file: File): Promise<string> {
  const picture = await createImageBitmap(file).catch(() => {
    throw new Refusal('not_a_picture');
  });
  const { width, height } = fitted(picture.width, picture.height);
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const pen = canvas.getContext('2d')!;
  // What is transparent would turn black in a JPEG.
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, width, height);
  pen.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL('image/jpeg', 0.8);
}

/** Smaller pictures keep their size. */
function fitted(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}
