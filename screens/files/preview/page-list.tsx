/*
 * Lays out a box for every page, and fills a box with a canvas only while it is near the view.
 * Each `Page` watches its own position and asks the shared `Pages` object for a drawing at the
 * measured width. Printing takes another path: the document's own `print` goes first, and pictures
 * of all pages are the fallback.
 */
import { Alert } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { imagePages } from '#shared/documents/image-pages.ts';
import { Loading } from '../../ui/pages/states.tsx';
import classes from './preview.module.css';
import { PrintButton, type PrintHtml } from './print-button.tsx';

/** A document that is drawn page by page. Keep it in state: a new one draws everything anew. */
export interface Pages {
  count: number;
  /** Pages count from 1. */
  draw(number: number, pixelWidth: number): Promise<HTMLCanvasElement>;
  /** Prints the file itself. Returns false if only pictures of its pages can be printed. */
  print?(): Promise<boolean>;
}

/** The pages, one below the other. Only those near the view are drawn. */
export function PageList({ pages }: { pages: Pages | null }) {
  const { ref, width } = useElementSize();
  return (
    <>
      {pages ? <PrintButton print={(printHtml) => printPages(pages, printHtml)} /> : <Loading />}
      <div ref={ref} className={classes.pages}>
        {pages &&
          Array.from({ length: pages.count }, (_, index) => (
            <Page key={index} pages={pages} number={index + 1} width={Math.round(width)} />
          ))}
      </div>
    </>
  );
}

function Page({ pages, number, width }: { pages: Pages; number: number; width: number }) {
  const { t } = useTranslation();
  const sheet = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  // Starts as upright A4 and takes the real shape once the page is drawn. It outlives the canvas,
  // so a page that is cleared keeps its height and the scroll position holds.
  const [aspectRatio, setAspectRatio] = useState(210 / 297);
  const [hasFailed, setFailed] = useState(false);
  const [isDrawn, setDrawn] = useState(false);
  useEffect(() => {
    // The margin adds one height of the scrolling area above and below, so pages are drawn before
    // they come into view. Several changes may arrive in one call; the last entry is the current
    // state.
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), {
      root: sheet.current!.closest('[data-document-preview]'),
      rootMargin: '100% 0px',
    });
    observer.observe(sheet.current!);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    // A page far from the view gives up its canvas, which keeps memory bounded in long documents.
    // A width of 0 means that the list hasn't been measured yet.
    if (!isNear || !width) {
      sheet.current?.replaceChildren();
      setDrawn(false);
      return;
    }
    // A drawing can finish after the page has scrolled away or changed its width. The cleanup
    // clears this flag, so that a late canvas can't replace a newer one.
    let isWanted = true;
    // At least 1.5 pixels are drawn per CSS pixel: a width of 800 gives 1200 on a plain screen and
    // 1600 at a ratio of 2.
    pages.draw(number, width * Math.max(devicePixelRatio, 1.5)).then(
      (canvas) => {
        if (!isWanted) return;
        setAspectRatio(canvas.width / canvas.height);
        sheet.current?.replaceChildren(canvas);
        setDrawn(true);
      },
      () => isWanted && setFailed(true),
    );
    return () => {
      isWanted = false;
    };
  }, [pages, number, width, isNear]);
  if (hasFailed) {
    return (
      <Alert color="red">{t('preview.pageDamaged', 'La page {{number}} est illisible.', { number })}</Alert>
    );
  }
  return (
    <div className={classes.page} style={{ aspectRatio }}>
      <div
        ref={sheet}
        role="img"
        aria-label={t('preview.page', 'Page {{number}} sur {{total}}', { number, total: pages.count })}
      />
      {!isDrawn && isNear && <Loading height="100%" />}
    </div>
  );
}

/** A4 at 200 dots per inch. */
const PRINT_WIDTH = 1654;

async function printPages(pages: Pages, printHtml: PrintHtml) {
  // Both a missing `print` and one that returns false lead on to the pictures.
  if (await pages.print?.()) return 'printed';
  const images = [];
  // Pages are drawn one after the other, so that they don't all hold a full canvas at once.
  for (let number = 1; number <= pages.count; number++)
    images.push((await pages.draw(number, PRINT_WIDTH)).toDataURL('image/jpeg', 0.92));
  return printHtml(imagePages(images, { isFullPage: true }), { noScale: true });
}
