import { PDFDict, PDFDocument, PDFName, type PDFObject, PDFRawStream, PDFRef } from '@cantoo/pdf-lib';

const MOST_BYTES = 30 * 1024 ** 2;
const DEEPEST_FORM = 3;

/**
 * Finds the picture of each scanned page: the largest JPEG that is stored in it. Pages are never drawn, which would
 * take seconds each.
 */
export async function* readEmbeddedPictures(
  bytes: Uint8Array,
  pages: readonly number[],
): AsyncGenerator<{ page: number; jpeg: Buffer | null }> {
  if (!pages.length) return;
  const document = await PDFDocument.load(bytes, { ignoreEncryption: true }).catch(() => null);
  for (const page of pages) {
    const found = document && pictureOf(document, page);
    yield { page, jpeg: found && found.length <= MOST_BYTES ? Buffer.from(found) : null };
  }
}

/** A page that is missing or damaged has no picture. */
function pictureOf(document: PDFDocument, page: number): Uint8Array | null {
  try {
    return largestJpeg(document.getPage(page - 1).node.Resources());
  } catch {
    return null;
  }
}

function largestJpeg(resources: PDFDict | undefined, depth = 0): Uint8Array | null {
  const objects = resources?.lookupMaybe(PDFName.of('XObject'), PDFDict);
  let largest: Uint8Array | null = null;
  for (const [, value] of objects?.entries() ?? []) {
    const stream = resolve(value, objects!);
    if (!(stream instanceof PDFRawStream)) continue;
    const kind = stream.dict.lookup(PDFName.of('Subtype'));
    const jpeg =
      kind === PDFName.of('Image')
        ? isJpeg(stream) && stream.contents
        : depth < DEEPEST_FORM &&
          largestJpeg(stream.dict.lookupMaybe(PDFName.of('Resources'), PDFDict), depth + 1);
    if (jpeg && jpeg.length > (largest?.length ?? 0)) largest = jpeg;
  }
  return largest;
}

const resolve = (value: PDFObject, { context }: PDFDict) =>
  value instanceof PDFRef ? context.lookup(value) : value;

/** The only filter may stand alone or in a list. */
const isJpeg = ({ dict }: PDFRawStream) =>
  /^(\/DCTDecode|\[ *\/DCTDecode *\])$/.test(String(dict.lookup(PDFName.of('Filter'))));
