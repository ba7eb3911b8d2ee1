const LONGEST = 128;

/** A chosen picture as a small JPEG data address; nothing for a file that is no picture. */
export async function scaledPhoto(file: File): Promise<string | null> {
  if (!file.type.startsWith('image/')) return null;
  const picture = await createImageBitmap(file);
  const { width, height } = fitted(picture.width, picture.height);
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  canvas.getContext('2d')?.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL('image/jpeg', 0.8);
}

/** Smaller pictures keep their size. */
export function fitted(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}
