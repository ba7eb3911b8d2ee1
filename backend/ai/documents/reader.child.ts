import { readFile } from 'node:fs/promises';
import { decode as decodeBmp } from 'bmp-ts';
import sharp, { type Raw } from 'sharp';
import { rtfToText } from '#shared/files/rtf.ts';
import { decodeText } from '#shared/text.ts';
import { type PdfText, readPdfText } from '../../core/files/pdf-text.ts';
import { serveProcess } from '../../core/processes/process.ts';
import { readEmbeddedPictures } from './embedded-pictures.ts';
import { PICTURE_SIDE } from './file-answer.ts';

/** A picture is given only if it has fewer bytes once it was made smaller. */
const MOST_PICTURE_BYTES = 4 * 1024 ** 2;
const MOST_PIXELS = 100_000_000;

export interface Picture {
  mimeType: string;
  data: string;
}

export interface PdfRequest {
  mostTextPages: number;
  /** These pages are known already. */
  skip?: readonly number[];
  /** The pages whose picture is wanted; "without text" for those that have nothing else. */
  pictures: readonly number[] | 'without text' | 'all';
  mostPictures: number;
}

/** A document that can't be opened has no text, and may still have pictures. */
export interface PdfContent extends PdfText {
  pictures: (Picture & { page: number })[];
  /** The pages that were tried, and have no picture that can be given. */
  withoutPicture: number[];
}

export const readerTasks = serveProcess({
  async pdf(path: string, request: PdfRequest): Promise<PdfContent> {
    const bytes = await readFile(path);
    const text = await readPdfText(bytes, { mostPages: request.mostTextPages, skip: request.skip });
    if (text.isProtected) return { ...text, pictures: [], withoutPicture: [] };
    const wanted = pagesToShow(text, request);
    const pictures: PdfContent['pictures'] = [];
    const withoutPicture: number[] = [];
    for await (const { page, jpeg } of readEmbeddedPictures(bytes, wanted)) {
      const picture = jpeg && (await prepare(jpeg).catch(() => null));
      if (picture) pictures.push({ page, ...picture });
      else withoutPicture.push(page);
      if (pictures.length === request.mostPictures) break;
    }
    return { ...text, pictures, withoutPicture };
  },

  /** Null for a picture that is still too large. */
  async picture(path: string, type: string): Promise<Picture | null> {
    const bytes = await readFile(path);
    if (type !== 'bmp') return prepare(bytes);
    const { width, height, data } = decodeBmp(bytes, { toRGBA: true });
    return prepare(data, { width, height, channels: 4 });
  },

  async rtf(path: string): Promise<string> {
    return rtfToText(await readFile(path, 'latin1'));
  },

  async html(path: string): Promise<string> {
    const { markStruckOut, sanitize, writeStruckOut } = await import('#shared/sanitize.ts');
    const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', nbsp: ' ' };
    const elements = [...lineElements, ...struckOutElements];
    const safe = sanitize(decodeText(await readFile(path)), { elements, styles: /^text-decoration/ });
    const text = markStruckOut(safe)
      .replace(/<\/?(span|s|strike|del)\b[^>]*>/g, '')
      .replace(/<[^>]*>/g, '\n')
      .replace(/&(amp|lt|gt|quot|nbsp);/g, (_, name) => entities[name]!)
      .replace(/[ \t]*\n\s*/g, '\n')
      .trim();
    return writeStruckOut(text);
  },
});

const lineElements = 'p div br li tr td th h1 h2 h3 h4 h5 h6 blockquote pre section article'.split(' ');

/** These stand within a line. */
const struckOutElements = ['span', 's', 'strike', 'del'];

function pagesToShow({ pageCount, pages }: PdfText, { pictures, mostPictures }: PdfRequest): number[] {
  if (typeof pictures === 'object') return [...pictures];
  const withText = pages.filter(({ text }) => text);
  if (pictures === 'without text' && withText.length)
    return pages.flatMap(({ page, text }) => (text ? [] : page));
  const tried = Math.min(pageCount ?? mostPictures, 3 * mostPictures);
  return Array.from({ length: tried }, (_, index) => index + 1);
}

async function prepare(bytes: Buffer, raw?: Raw): Promise<Picture | null> {
  const image = sharp(bytes, { raw, limitInputPixels: MOST_PIXELS, failOn: 'error' });
  // The fourth byte of a BMP's pixels is padding.
  const hasAlpha = !raw && (await image.metadata()).hasAlpha;
  const small = image
    .rotate()
    .resize({ width: PICTURE_SIDE, height: PICTURE_SIDE, fit: 'inside', withoutEnlargement: true })
    .timeout({ seconds: 15 });
  const data = await (hasAlpha ? small.png() : small.removeAlpha().jpeg({ quality: 85 })).toBuffer();
  if (data.length > MOST_PICTURE_BYTES) return null;
  return { mimeType: hasAlpha ? 'image/png' : 'image/jpeg', data: data.toString('base64') };
}
