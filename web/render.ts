/*
 * Turns HTML into PDFs and pictures, or evaluates an expression in it. In each case withDocument
 * lays the HTML out in a hidden frame of a given width and removes the frame afterwards. For a
 * PDF, pagesOf cuts the laid-out document into strips, paint makes a picture of each strip, and
 * each picture gets a sheet. Layout is measured in CSS pixels, while paper sizes come in
 * millimetres and a PDF counts in points.
 */
import type { ImageOptions, PdfOptions } from '#desktop/desktop.ts';

/*
 * A page can't make a PDF of a document by itself. So its pages are painted, and put into a PDF as pictures.
 */

const PIXELS_PER_MM = 96 / 25.4;
const POINTS_PER_PIXEL = 72 / 96;
/**
 * In millimetres, upright.
 */
const SIZES = { A4: { width: 210, height: 297 }, A5: { width: 148, height: 210 } };
/** How many dots a printed pixel gets. */
const SHARPNESS = 2;

interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

export async function renderPdf(html: string, options: PdfOptions): Promise<Uint8Array> {
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const size = typeof options.page === 'object' ? options.page : SIZES[options.page ?? 'A4'];
  // An A4 page of 210 by 297 mm becomes 793 by 1122 pixels, rounded down from 793.7 and 1122.5.
  const [width, height] = [size.width, size.height].map((side) => Math.floor(side * PIXELS_PER_MM)) as [
    number,
    number,
  ];
  const [wide, high] = options.landscape ? [height, width] : [width, height];
  const margin = (options.margin ?? 0) * PIXELS_PER_MM;
  // What the margins leave is both the width of the layout and the greatest height of a strip.
  const room = { width: wide - 2 * margin, height: high - 2 * margin };
  return withDocument(html, room.width, async (page) => {
    const pdf = await PDFDocument.create();
    for (const { from, to } of pagesOf(page, room.height)) {
      // A strip is painted only as high as it is, so a short last page isn't stretched.
      const picture = await paint(page, { x: 0, y: from, width: room.width, height: to - from }, SHARPNESS);
      const image = await pdf.embedPng(picture);
      const sheet = pdf.addPage([wide * POINTS_PER_PIXEL, high * POINTS_PER_PIXEL]);
      sheet.drawImage(image, {
        x: margin * POINTS_PER_PIXEL,
        y: (high - margin - (to - from)) * POINTS_PER_PIXEL,
        width: room.width * POINTS_PER_PIXEL,
        height: (to - from) * POINTS_PER_PIXEL,
      });
    }
    return pdf.save();
  });
}

export function renderImages(html: string, options: ImageOptions): Promise<Uint8Array[]> {
  const { width = 810, scale = 1, selector, pageHeight, most } = options;
  return withDocument(html, width, async (page) => {
    const height = heightOf(page);
    // Without a page height the whole document is one picture. With 1000, a document of 2500 gives
    // three pictures, from 0, 1000 and 2000, and the last is also 1000 high.
    const step = pageHeight ?? height;
    // The frame is never scrolled, so an element's place in the view is also its place in the
    // document.
    const areas: Area[] = selector
      ? [...page.querySelectorAll(selector)].map((element) => element.getBoundingClientRect())
      : Array.from({ length: Math.ceil(height / step) }, (_, at) => ({
          ...{ x: 0, y: at * step },
          ...{ width, height: step },
        })).slice(0, most);
    return Promise.all(areas.map((area) => paint(page, area, scale)));
  });
}

export const evaluate = (html: string, expression: string): Promise<unknown> =>
  withDocument(html, 810, async (page) => (page.defaultView as typeof globalThis & Window).eval(expression));

/** Lays a document out in a frame outside the view, as it would be printed. */
async function withDocument<Result>(
  html: string,
  width: number,
  use: (page: Document) => Promise<Result>,
): Promise<Result> {
  const frame = document.createElement('iframe');
  // Scripts in the HTML don't run, but this page can still reach into the frame to measure it.
  frame.setAttribute('sandbox', 'allow-same-origin');
  frame.style.cssText = `position:fixed;left:-500vw;width:${width}px;height:100px;border:0;color-scheme:light`;
  // The frame counts as a screen, so print rules are made to apply to it and screen rules to match
  // nothing.
  frame.srcdoc = html
    .replace(/@media\s+print\b/g, '@media all')
    .replace(/@media\s+screen\b/g, '@media not all');
  document.body.append(frame);
  try {
    await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
    // Text set in a fallback font would have other measures, and the cuts would fall in the wrong
    // places.
    await frame.contentDocument!.fonts.ready;
    // The await keeps the frame until the work is done; otherwise it would be removed while it is
    // still being painted.
    return await use(frame.contentDocument!);
  } finally {
    frame.remove();
  }
}

/**
 * Measures the content, not the frame, which is just 100 pixels high.
 */
const heightOf = (page: Document) => Math.ceil(page.documentElement.getBoundingClientRect().height);

/** Cuts a document where it asks for it, and elsewhere between its lines. */
function pagesOf(page: Document, room: number): { from: number; to: number }[] {
  const lines: { top: number; bottom: number }[] = [];
  // The end of the document counts as the last break.
  const breaks = [heightOf(page)];
  for (const element of page.body.querySelectorAll('*')) {
    const { top, bottom, height } = element.getBoundingClientRect();
    const { breakBefore, breakAfter } = page.defaultView!.getComputedStyle(element);
    if (breakBefore === 'page') breaks.push(top);
    if (breakAfter === 'page') breaks.push(bottom);
    // Only elements without children and table rows are kept whole. Those as high as a page are
    // left out, since no page could hold them.
    if (height && height < room && (!element.childElementCount || element.matches('tr')))
      lines.push({ top, bottom });
  }
  const pages: { from: number; to: number }[] = [];
  let from = 0;
  for (const end of breaks.sort((one, other) => one - other)) {
    // Breaks that coincide, or lie at the very top, leave no more than a pixel and so make no
    // empty page.
    while (end - from > 1) {
      let to = Math.min(end, from + room);
      // Finds a line that the page's end would cut through, with a pixel of tolerance. With room
      // for 1000, a line from 990 to 1010 ends the page at 990 and starts the next one. It must
      // begin below the page's start, or the loop would not advance.
      const cut = lines.find(({ top, bottom }) => top > from && top < to - 1 && bottom > to + 1);
      if (cut) to = cut.top;
      pages.push({ from, to });
      from = to;
    }
  }
  return pages;
}

/**
 * Paints one area by way of an SVG picture that embeds the document, whose view box shifts and
 * crops it to that area.
 */
async function paint(page: Document, area: Area, scale: number): Promise<Uint8Array> {
  const { width } = page.documentElement.getBoundingClientRect();
  // An SVG has to be well-formed XML, which HTML source often isn't.
  const content = new XMLSerializer().serializeToString(page.documentElement);
  const picture = new Image();
  // Encoded, because a # in the styles would otherwise end the address.
  picture.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${area.width * scale}" height="${area.height * scale}"
      viewBox="${area.x} ${area.y} ${area.width} ${area.height}"
      ><foreignObject width="${width}" height="${heightOf(page)}">${content}</foreignObject></svg>`,
  )}`;
  await picture.decode();
  const canvas = new OffscreenCanvas(Math.ceil(area.width * scale), Math.ceil(area.height * scale));
  const brush = canvas.getContext('2d')!;
  // A canvas starts transparent, and paper is white.
  brush.fillStyle = 'white';
  brush.fillRect(0, 0, canvas.width, canvas.height);
  brush.drawImage(picture, 0, 0);
  // convertToBlob makes a PNG unless told otherwise, and renderPdf embeds the bytes as one.
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}
