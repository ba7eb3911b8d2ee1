/*
 * Has HTML rendered through `upload`, then clicks a temporary link to the PDF; a failed rendering
 * rejects before any download starts.
 */
import { upload } from '../../data/operations.ts';

/** Saves a document as a PDF among the user's downloads. */
export async function downloadPdfFromHtml(html: string, fileName: string): Promise<void> {
  downloadPdf(await pdfOf(html), fileName);
}

export const pdfOf = (html: string): Promise<Blob> => upload('render-pdf', {}, new Blob([html]));

export function downloadPdf(pdf: Blob, fileName: string): void {
  const address = URL.createObjectURL(pdf);
  const link = document.createElement('a');
  link.href = address;
  link.download = `${fileName}.pdf`;
  link.click();
  // Until it is revoked, the address keeps the PDF in memory.
  URL.revokeObjectURL(address);
}
