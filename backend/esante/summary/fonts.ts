import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import fontkit from '@cantoo/fontkit';
import type { PDFDocument, PDFFont } from '@cantoo/pdf-lib';

const folder = () =>
  join(dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), 'standard_fonts');

/** Embeds a font that has all letters of the European languages. An archived document may not rely on the reader's fonts. */
export function embedFonts(pdf: PDFDocument): Promise<PDFFont[]> {
  pdf.registerFontkit(fontkit);
  const files = ['LiberationSans-Regular.ttf', 'LiberationSans-Bold.ttf'];
  return Promise.all(
    files.map((file) => pdf.embedFont(readFileSync(join(folder(), file)), { subset: true })),
  );
}
