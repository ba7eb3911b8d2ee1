export interface PdfText {
  /** Null if the document can't be opened. */
  pageCount: number | null;
  isProtected: boolean;
  /** The pages that were read. */
  pages: { page: number; text: string | null }[];
}

/** Reads the text of a PDF's first pages, without those to `skip`. For child processes: a PDF may hang or take all memory. */
export async function readPdfText(
  bytes: Uint8Array,
  { mostPages, skip = [] }: { mostPages: number; skip?: readonly number[] },
): Promise<PdfText> {
  const { getDocument, PasswordException } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  try {
    const pdf = await getDocument({ data: new Uint8Array(bytes), verbosity: 0 }).promise;
    const pages: PdfText['pages'] = [];
    for (let number = 1; number <= pdf.numPages && pages.length < mostPages; number++) {
      if (skip.includes(number)) continue;
      const page = await pdf.getPage(number);
      const { items } = await page.getTextContent();
      const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('');
      pages.push({ page: number, text: text.trim() || null });
      page.cleanup();
    }
    return { pageCount: pdf.numPages, isProtected: false, pages };
  } catch (error) {
    return { pageCount: null, isProtected: error instanceof PasswordException, pages: [] };
  }
}
