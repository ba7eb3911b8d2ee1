import i18next from 'i18next';
import {
  GlobalWorkerOptions,
  getDocument,
  type PDFDocumentLoadingTask,
  type PDFPageProxy,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import dingbats from 'pdfjs-dist/standard_fonts/FoxitDingbats.pfb?url';
import symbol from 'pdfjs-dist/standard_fonts/FoxitSymbol.pfb?url';
import jbig2 from 'pdfjs-dist/wasm/jbig2.wasm?url';
import openjpeg from 'pdfjs-dist/wasm/openjpeg.wasm?url';
import { ExplainedError } from '../../data/refusals.ts';

GlobalWorkerOptions.workerSrc = workerUrl;

/** Parses a PDF in a worker of the page. Destroy the task when done. */
export const openPdf = (data: ArrayBuffer): PDFDocumentLoadingTask =>
  getDocument({ data, BinaryDataFactory: BundledFiles, verbosity: 0 });

/** How the texts of some PDFs name their characters. Without its map, a text is drawn as boxes. */
const characterMaps = import.meta.glob<string>('../../../node_modules/pdfjs-dist/cmaps/*.bcmap', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
});

/** The decoders that scanners' PDFs need, and the two standard fonts that the system can't stand in for. */
const bundled: Record<string, string> = {
  'jbig2.wasm': jbig2,
  'openjpeg.wasm': openjpeg,
  'FoxitDingbats.pfb': dingbats,
  'FoxitSymbol.pfb': symbol,
  ...Object.fromEntries(Object.entries(characterMaps).map(([path, url]) => [path.split('/').at(-1), url])),
};

/** PDF.js expects these files in one folder under their own names, but the build renames them. */
class BundledFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const url = bundled[filename];
    if (!url) throw new Error(`${filename} is not bundled`);
    return new Uint8Array(await (await fetch(url)).arrayBuffer());
  }
}

/** A page as long as a till roll would exceed what a canvas can hold. */
const MAX_CANVAS_HEIGHT = 16_000;

export async function drawPage(page: PDFPageProxy, pixelWidth: number): Promise<HTMLCanvasElement> {
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(pixelWidth / width, MAX_CANVAS_HEIGHT / height) });
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(viewport.width);
  canvas.height = Math.ceil(viewport.height);
  await page.render({ canvas, viewport }).promise;
  return canvas;
}

export const explainPdfError = (error: Error): Error =>
  new ExplainedError(
    error.name === 'PasswordException'
      ? i18next.t('preview.pdfLocked', 'Ce PDF est protégé par un mot de passe.')
      : i18next.t('preview.pdfDamaged', 'Ce PDF est endommagé ou incomplet.'),
  );
