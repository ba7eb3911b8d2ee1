/*
 * Builds an HTML page for printing images, such as scans, with an optional header and a footer
 * that counts the pages. Labels, values and image sources go through `html`, which escapes them.
 */
import { html } from './html.ts';

export interface HeaderItem {
  label: string;
  value: string;
  strong?: boolean;
}

interface Options {
  /**
   * Repeated on each page; an empty list leaves out the header element altogether.
   */
  header?: readonly HeaderItem[];
  /** For images that are pages themselves: no margin and no page number. */
  isFullPage?: boolean;
}

/** Returns a complete document with one A4 page per image, scaled to fit without distortion. */
export function imagePages(images: readonly string[], { header = [], isFullPage }: Options = {}): string {
  const items = header.map(
    ({ label, value, strong }) => html`<span>${label} ${strong ? html`<b>${value}</b>` : value}</span>`,
  );
  // `index` starts at 0, so the first of three images reads "1 / 3".
  const pages = images.map(
    (image, index) =>
      html`<section${isFullPage && html` style="padding:0"`}>
${items.length > 0 && html`<header>${items}</header>`}<img src="${image}" alt="">
${!isFullPage && html`<footer>${index + 1} / ${images.length}</footer>`}</section>`,
  );
  // The break stands between two sections, so no blank page comes first. `min-height: 0` lets a
  // tall image shrink into the space that header and footer leave.
  return String(html`<!doctype html><html><head><meta charset="utf-8"><title>Print PDF</title><style>
@page { size: A4; margin: 0 }
body { margin: 0; font-family: Arial, sans-serif }
section { display: flex; flex-direction: column; box-sizing: border-box; width: 210mm; height: 297mm; padding: 6mm 6mm 0; overflow: hidden }
section + section { break-before: page }
header { display: flex; flex-wrap: wrap; column-gap: 8mm; margin-bottom: 3mm; padding-bottom: 1mm; border-bottom: 1px solid #999; font-size: 12px }
img { flex: 1; width: 100%; min-height: 0; object-fit: contain }
footer { font-size: 10px; line-height: 8mm; text-align: center }
</style></head><body>${pages}</body></html>`);
}
