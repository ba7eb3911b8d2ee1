import { Alert } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { imagePages } from '#shared/documents/image-pages.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { upload } from '../../data/operations.ts';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import { Loading } from '../../ui/states.tsx';
import { drawPage, explainPdfError, openPdf } from './pdf.ts';
import classes from './preview.module.css';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';
import type { ViewerProps } from './viewer.ts';

/** The pages of a PDF, one below the other. Only those near the view are drawn. */
export function PdfPageList({ blob, onUnreadable }: ViewerProps) {
  const { ref, width } = useElementSize();
  const [pdf, setPdf] = useState<PDFDocumentProxy | null>(null);
  useEffect(() => {
    let isShown = true;
    const task = blob.arrayBuffer().then(openPdf);
    task
      .then(({ promise }) => promise)
      .then(
        (opened) => isShown && setPdf(opened),
        (error) => isShown && onUnreadable(explainPdfError(error)),
      );
    return () => {
      isShown = false;
      task.then((loading) => loading.destroy()).catch(() => {});
    };
  }, [blob]);
  return (
    <>
      {pdf ? <PrintButton {...{ blob, pdf }} /> : <Loading />}
      <div ref={ref} className={classes.pages}>
        {pdf &&
          Array.from({ length: pdf.numPages }, (_, index) => (
            <Page key={index} pdf={pdf} number={index + 1} width={Math.round(width)} />
          ))}
      </div>
    </>
  );
}

function Page({ pdf, number, width }: { pdf: PDFDocumentProxy; number: number; width: number }) {
  const { t } = useTranslation();
  const sheet = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const [aspectRatio, setAspectRatio] = useState(210 / 297);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), {
      root: sheet.current!.closest('[data-document-preview]'),
      rootMargin: '100% 0px',
    });
    observer.observe(sheet.current!);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    if (!isNear || !width) return sheet.current?.replaceChildren();
    let isWanted = true;
    pdf
      .getPage(number)
      .then((page) => drawPage(page, width * Math.max(devicePixelRatio, 1.5)))
      .then(
        (canvas) => {
          if (!isWanted) return;
          setAspectRatio(canvas.width / canvas.height);
          sheet.current?.replaceChildren(canvas);
        },
        () => isWanted && setFailed(true),
      );
    return () => {
      isWanted = false;
    };
  }, [pdf, number, width, isNear]);
  if (hasFailed) {
    return (
      <Alert color="red">{t('preview.pageDamaged', 'La page {{number}} est illisible.', { number })}</Alert>
    );
  }
  return (
    <div
      ref={sheet}
      role="img"
      aria-label={t('preview.page', 'Page {{number}} sur {{total}}', { number, total: pdf.numPages })}
      className={classes.page}
      style={{ aspectRatio }}
    />
  );
}

/** A4 at 200 dots per inch. */
const PRINT_WIDTH = 1654;

/** The printer gets the file itself. The system's dialog prints only web pages, so it gets a picture of each page. */
function PrintButton({ blob, pdf }: { blob: Blob; pdf: PDFDocumentProxy }) {
  const { t } = useTranslation();
  const { printHtml } = useFastPrint();
  const print = useMutation({
    async mutationFn() {
      const { needsDialog } = await upload('print-pdf', {}, blob);
      if (!needsDialog) return notifySuccess(t('preview.printed', 'Le document est envoyé à l’imprimante.'));
      const images = [];
      for (let number = 1; number <= pdf.numPages; number++) {
        images.push((await drawPage(await pdf.getPage(number), PRINT_WIDTH)).toDataURL('image/jpeg', 0.92));
      }
      await printHtml(imagePages(images, { isFullPage: true }), { noScale: true });
    },
    onError: notifyError,
  });
  return (
    <ViewerActions>
      <PreviewButton
        icon={IconPrinter}
        label={t('commonButtons.print', 'Imprimer')}
        loading={print.isPending}
        onClick={() => print.mutate()}
      />
    </ViewerActions>
  );
}
