/*
 * Turns questions to a worker into promises. The file is sent once and answered with the page
 * count; `Pages` exists only after that, so no page can be asked for before the worker holds the
 * file.
 */
import type { Pages } from './page-list.tsx';
import type { TiffQuestion } from './tiff.worker.ts';

/** Opens a scan or fax, each page of which is decoded when it is drawn. Call `close` when done. */
export function openTiff(blob: Blob): { pages: Promise<Pages>; close(): void } {
  const worker = new Worker(new URL('./tiff.worker.ts', import.meta.url), { type: 'module' });
  const ask = <Answer>(question: TiffQuestion) =>
    new Promise<Answer>((resolve, reject) => {
      // Each question has its own channel, so answers can't be mixed up when several pages are
      // asked for at once.
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => ('error' in data ? reject(data.error) : resolve(data.answer));
      worker.onerror = reject;
      // The file's buffer is transferred rather than copied, and can't be used on this side
      // afterwards.
      worker.postMessage(question, [port2, ...('file' in question ? [question.file] : [])]);
    });
  const open = async (): Promise<Pages> => ({
    count: await ask<number>({ file: await blob.arrayBuffer() }),
    draw: async (number, pixelWidth) => canvasOf(await ask<ImageBitmap>({ number, pixelWidth })),
  });
  return { pages: open(), close: () => worker.terminate() };
}

function canvasOf(image: ImageBitmap): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = image.width;
  canvas.height = image.height;
  canvas.getContext('2d')!.drawImage(image, 0, 0);
  // Frees the bitmap's memory at once, now that its pixels are on the canvas.
  image.close();
  return canvas;
}
