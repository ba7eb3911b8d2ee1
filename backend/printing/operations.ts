import { text as readText } from 'node:stream/consumers';
import { file } from '../core/bytes.ts';
import { desktop } from '../core/desktop.ts';
import { flag, number, oneOf, record, text, whole } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { getPrintersConfig, type PrintersConfig, setPrintersConfig } from './printers-config.ts';

/** Printing is local: printers and their settings belong to the user's computer. */
export const printingOperations = {
  'get-printers': operation('local', {
    needs: 'user',
    run: () => {
      desktop().hidden.prepare();
      return desktop().printers.list();
    },
  }),

  'get-printers-config': operation('local', {
    needs: 'user',
    reads: 'installation',
    run: () => getPrintersConfig(),
  }),

  'set-printers-config': operation('local', {
    needs: 'user',
    input: {
      regular: text().optional(),
      label: text().nullable().optional(),
      settings: record({
        regular: record({
          scaleFactor: number.nullable(),
          dpi: record({ horizontal: number.optional(), vertical: number.optional() }),
        }).optional(),
        label: record({ orientation: oneOf('horizontal', 'vertical'), printImmediately: flag }).optional(),
        letter: record({ duplex: flag }).optional(),
      }).optional(),
    },
    run: ({ regular, label, settings }) => {
      const before = getPrintersConfig();
      return setPrintersConfig({
        regular: regular ?? before.regular,
        label: label === undefined ? before.label : label,
        settings: { ...before.settings, ...withoutGaps(settings ?? {}) } as PrintersConfig['settings'],
      });
    },
  }),

  /** Turns the uploaded HTML document into a PDF. */
  'render-pdf': operation('local', {
    needs: 'user',
    upload: { maxBytes: 200 * 1024 * 1024 },
    run: async (_, { upload }) =>
      file(await desktop().hidden.pdf(await readText(upload)), { type: 'application/pdf' }),
  }),

  /** Prints a document without a dialog. What the spooler says against it reaches the screen. */
  'fast-print': operation('local', {
    needs: 'user',
    input: {
      html: text(),
      /** "default": the stored printer, else the system's own; else a printer's name. */
      printerSelection: text('default'),
      copies: whole.catch(1).optional(),
      noScale: flag.optional(),
      scaleFactor: number.optional(),
      duplex: flag.optional(),
      page: oneOf('A4', 'A5').optional(),
      landscape: flag.optional(),
    },
    largeInput: true,
    seconds: 120,
    run: async ({
      html,
      printerSelection,
      copies = 1,
      noScale,
      scaleFactor,
      duplex,
      page = 'A4',
      landscape,
    }) => {
      const { settings } = getPrintersConfig();
      const scale = noScale ? 1 : (scaleFactor ?? settings.regular.scaleFactor ?? 1);
      const pdf = await desktop().hidden.pdf(applyPrintScale(html, scale), { page, landscape });
      await desktop()
        .printers.print(pdf, {
          printer: printerOf(printerSelection),
          copies: Math.max(1, copies),
          duplex: duplex ? 'longEdge' : 'simplex',
          page,
          resolution: settings.regular.dpi,
        })
        .catch((error: Error) => refuse('print_refused', { reason: error.message }));
    },
  }),
};

/** Nothing for the system's own printer, also where the user chooses in the dialog that a page opens. */
function printerOf(selection: string): string | undefined {
  const printer = selection === 'default' ? getPrintersConfig().regular : selection;
  return ['default', 'system'].includes(printer) ? undefined : printer;
}

/** The rules that hold for every printed sheet, and its size on paper where a printer shrinks or grows it. */
export function applyPrintScale(html: string, scale: number): string {
  const style = `<style id="__print_scale_style">@media print {
    .noPrint { display: none !important }
    html, body { margin: 0; padding: 0; height: auto; print-color-adjust: exact }
    ${scale === 1 ? '' : `body { zoom: ${scale} }`}
  }</style>`;
  return html.includes('</head>') ? html.replace('</head>', () => `${style}</head>`) : style + html;
}

function withoutGaps<Value extends object>(value: Value): Partial<Value> {
  return Object.fromEntries(Object.entries(value).filter(([, part]) => part !== undefined)) as Partial<Value>;
}
