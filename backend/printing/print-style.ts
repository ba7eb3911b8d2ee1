import { z } from 'zod';
import { flag, oneOf } from '../core/calls/fields.ts';

const side = z.number().min(5).max(2000);
const margin = z.number().min(0).max(200).default(0);

/** Lengths are in millimetres. Each option that is given overrides the document's own `@page` rule. */
export const pageSetup = z.object({
  pageSize: z.union([oneOf('A4', 'A5'), z.object({ width: side, height: side })]).optional(),
  landscape: flag.optional(),
  margins: z.object({ top: margin, right: margin, bottom: margin, left: margin }).optional(),
});
type PageSetup = z.output<typeof pageSetup>;

/** Adds the print style to a document: scale, paper and margins. The spooler and the dialog get the same result. */
export function applyPrintScale(html: string, scale: number, setup: PageSetup): string {
  const { margins } = setup;
  const style = `<style id="__print_scale_style">
    @page {
      ${setup.pageSize || setup.landscape ? `size: ${sizeOf(setup)};` : ''}
      ${margins ? `margin: ${margins.top}mm ${margins.right}mm ${margins.bottom}mm ${margins.left}mm;` : ''}
    }
    @media print {
      .noPrint { display: none !important }
      html, body { margin: 0; padding: 0; height: auto; print-color-adjust: exact }
      ${scale === 1 ? '' : `body { zoom: ${scale} }`}
    }
  </style>`;
  // The defaults go before the document's own rules, and the caller's options after them.
  const defaults = '<style>@page { size: A4; margin: 0 }</style>';
  const withDefaults = html.replace(/^(\s*<!doctype[^>]*>)?/i, (doctype) => doctype + defaults);
  return html.includes('</head>')
    ? withDefaults.replace('</head>', () => `${style}</head>`)
    : withDefaults + style;
}

function sizeOf({ pageSize = 'A4', landscape }: PageSetup): string {
  if (typeof pageSize === 'string') return landscape ? `${pageSize} landscape` : pageSize;
  const { width, height } = pageSize;
  return landscape && width < height ? `${height}mm ${width}mm` : `${width}mm ${height}mm`;
}
