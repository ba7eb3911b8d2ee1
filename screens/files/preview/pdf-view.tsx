/*
 * Opens the blob with PDF.js and wraps the document as `Pages` for the list, which fetches and
 * draws each page on demand. The loading task lives as long as the effect and is destroyed with
 * it.
 */
import { useEffect, useState } from 'react';
import { upload } from '../../data/operations.ts';
import { PageList, type Pages } from './page-list.tsx';
import { drawPage, explainPdfError, openPdf } from './pdf.ts';
import type { ViewerProps } from './viewer.ts';

export function PdfView({ blob, onUnreadable }: ViewerProps) {
  const [pages, setPages] = useState<Pages | null>(null);
  useEffect(() => {
    // Destroying a task that is still loading rejects its promise. This flag keeps that from being
    // reported as a damaged file after the viewer has gone.
    let isShown = true;
    const task = blob.arrayBuffer().then(openPdf);
    task
      .then(({ promise }) => promise)
      .then(
        (pdf) =>
          isShown &&
          setPages({
            count: pdf.numPages,
            draw: async (number, pixelWidth) => drawPage(await pdf.getPage(number), pixelWidth),
            // The system's dialog prints only web pages.
            print: async () => !(await upload('print-pdf', {}, blob)).needsDialog,
          }),
        (error) => isShown && onUnreadable(explainPdfError(error)),
      );
    return () => {
      isShown = false;
      task.then((loading) => loading.destroy()).catch(() => {});
    };
  }, [blob]);
  return <PageList pages={pages} />;
}
