/*
 * Turns the bytes of a Word document into pages inside an iframe, beside a print button and, when
 * content may be missing, a warning. Once the frame has loaded its skeleton, the first four bytes
 * choose the path: a compound file has its text extracted by a request and laid out as one text
 * page, a zip goes through docx-preview, and anything else is read as flat Word XML and converted
 * to a docx first. The result goes into state, which reveals the frame, offers printing and sets
 * the zoom. A failure on the way reaches the parent through `onUnreadable`.
 */
import { Alert } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { IconPrinter } from '@tabler/icons-react';
import { renderAsync } from 'docx-preview';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { upload } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Loading } from '../../ui/pages/states.tsx';
import { flatWordXmlToDocx } from './flat-word.ts';
import classes from './preview.module.css';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';
import type { ViewerProps } from './viewer.ts';
import { drawWord97 } from './word-97.ts';
import { AUTOMATIC_COLOR, contrastText } from './word-colors.ts';
import { copyColumns } from './word-copy.ts';
import { toDrawableDocx } from './word-parts.ts';
import { placeTabs } from './word-tabs.ts';
import { uncoverText } from './word-text-boxes.ts';

const MARGIN = 16;
/** In pixels. */
const A4_WIDTH = 794;

/**
 * `draw` fills the two empty elements at the end, found by their ids. The content policy admits
 * only inline styles and `data:` images and fonts, so whatever is drawn must carry its resources
 * within itself. In print, `zoom: 1 !important` is needed to beat the inline zoom that fits the
 * pages to the screen.
 */
const skeleton = `<!doctype html><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'">
<style>
body { margin: 0; print-color-adjust: exact }
#document > section { color: #${AUTOMATIC_COLOR}; margin: ${MARGIN}px auto; background: #fff; box-shadow: 0 1px 3px #0003 }
svg, foreignObject { overflow: visible }
p[style*="--number"]::before { display: inline-block; box-sizing: border-box; min-width: var(--number); padding-right: 3px; text-indent: 0 }
.text-page { box-sizing: border-box; width: min-content; min-width: 210mm; min-height: 297mm; padding: 20mm; font: 11pt/1.4 Arial, sans-serif; white-space: pre-wrap; tab-size: 1.25cm; overflow-wrap: anywhere }
.text-page table { border-collapse: collapse }
.text-page td { height: 1lh; border: 1px solid #bbb; padding: 1px 5px; vertical-align: top; overflow-wrap: normal }
.text-page span { white-space: pre }
.text-page td.merged { border-top-style: hidden }
.text-page td.gap { border: 0 }
@media print { @page { margin: 0 } #document { zoom: 1 !important } #document > section { margin: 0; box-shadow: none } .text-page { zoom: var(--on-paper); box-decoration-break: clone } }
</style><div id="styles"></div><div id="document"></div>`;

/** Draws a Word document in a frame that runs no script and loads nothing. Pages shrink to fit, but never grow. */
export function WordDocumentView({ blob, name, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const { ref, width } = useElementSize<HTMLIFrameElement>();
  // Null until the pages are drawn. Meanwhile the frame is hidden by `visibility`, which keeps its
  // layout, so the pages can already be measured.
  const [drawn, setDrawn] = useState<{ pages: HTMLElement; widest: number; isWhole: boolean } | null>(null);
  useEffect(() => {
    // With a widest page of 794 the divisor is 794 + 64 = 858: a frame 600 wide gives a zoom of
    // about 0.7, one 1000 wide is capped at 1. A width of 0 means that the frame isn't measured
    // yet.
    if (drawn && width) drawn.pages.style.zoom = String(Math.min(1, width / (drawn.widest + 4 * MARGIN)));
  }, [drawn, width]);
  const onLoad = async (frame: Document) => {
    const pages = frame.getElementById('document')!;
    try {
      const isWhole = await draw(blob, pages, frame.getElementById('styles')!);
      // Events in a frame don't bubble to the outer document, so the listener goes on the frame's
      // own.
      frame.addEventListener('copy', copyColumns);
      // Without `href`, a click can't navigate the frame away from the drawn pages.
      for (const link of pages.querySelectorAll('a')) link.removeAttribute('href');
      // Measured before the first zoom is set. The 0 in `Math.max` below stands in when there are
      // no sections, where the result would be -Infinity.
      const widths = [...pages.querySelectorAll('section')].map((page) => page.offsetWidth);
      setDrawn({ pages, widest: Math.max(0, ...widths), isWhole });
    } catch (error) {
      console.warn('Unable to draw the Word document', error);
      onUnreadable(new ExplainedError(t('preview.wordDamaged', 'Ce document Word est illisible.')));
    }
  };
  return (
    <>
      {drawn ? (
        <ViewerActions>
          <PreviewButton
            icon={IconPrinter}
            label={t('commonButtons.print', 'Imprimer')}
            onClick={() => drawn.pages.ownerDocument.defaultView?.print()}
          />
        </ViewerActions>
      ) : (
        <Loading />
      )}
      {drawn && !drawn.isWhole && (
        <Alert color="yellow">
          {t(
            'preview.wordIncomplete',
            'Certains contenus peuvent manquer ici. Ouvrez le document dans un autre programme.',
          )}
        </Alert>
      )}
      <iframe
        ref={ref}
        title={name}
        className={classes.word}
        style={{ visibility: drawn ? 'visible' : 'hidden' }}
        sandbox="allow-same-origin allow-modals"
        srcDoc={skeleton}
        onLoad={({ currentTarget }) => onLoad(currentTarget.contentDocument!)}
      />
    </>
  );
}

/**
 * Written in the order of the bytes, since `getUint32` reads big-endian by default: 50 4b 03 04
 * becomes 0x504b0304.
 */
const ZIP_SIGNATURE = 0x504b0304;
const COMPOUND_FILE_SIGNATURE = 0xd0cf11e0;

/** Returns whether everything that the document has is drawn. */
async function draw(blob: Blob, pages: HTMLElement, styles: HTMLElement): Promise<boolean> {
  // With fewer than four bytes `getUint32` throws, and `onLoad` reports the document as
  // unreadable.
  const signature = new DataView(await blob.slice(0, 4).arrayBuffer()).getUint32(0);
  if (signature === COMPOUND_FILE_SIGNATURE) {
    const { headers, body, footnotes, textboxes } = await upload('read-word-document-text', {}, blob);
    // Attached before it is filled, because `offsetWidth` below needs a layout: a page 1588 pixels
    // wide gets 794 / 1588 = 0.5 on paper.
    const page = pages.appendChild(document.createElement('section'));
    page.className = 'text-page';
    const isWhole = drawWord97(headers, [body, textboxes, footnotes].filter(Boolean).join('\r\r'), page);
    // The page grows with a wide table, but paper doesn't.
    page.style.setProperty('--on-paper', String(Math.min(1, A4_WIDTH / page.offsetWidth)));
    return isWhole;
  }
  const original = signature === ZIP_SIGNATURE ? blob : flatWordXmlToDocx(await blob.text());
  const { docx, texts, tabStops, hasMore } = await toDrawableDocx(original);
  // `useBase64URL` embeds images and fonts as `data:` URLs, the only kind that the frame's policy
  // lets through. Without a wrapper the sections become direct children of `#document`, as the
  // skeleton's selectors expect.
  await renderAsync(docx, pages, styles, { inWrapper: false, useBase64URL: true, renderAltChunks: false });
  const isInColumns = placeTabs(pages, tabStops);
  contrastText(pages);
  uncoverText(pages);
  return !hasMore && isInColumns && areDrawn(texts, pages);
}

/**
 * Compares exact strings and counts them, so a text that occurs twice must also be drawn twice:
 * for two "A" and a single text node "A", the first takes the count from 1 to 0 and the second
 * fails. The order of the texts plays no part.
 */
function areDrawn(texts: string[], pages: HTMLElement): boolean {
  const drawn = new Map<string, number>();
  const nodes = document.createTreeWalker(pages, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const text = nodes.currentNode.textContent!;
    drawn.set(text, (drawn.get(text) ?? 0) + 1);
  }
  return texts.every((text) => {
    const left = drawn.get(text) ?? 0;
    drawn.set(text, left - 1);
    return left > 0;
  });
}
