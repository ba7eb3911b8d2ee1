import { buffer, text as readText } from 'node:stream/consumers';
import { z } from 'zod';
import { type PrintOptions, SilentPrinterError } from '#desktop/desktop.ts';
import { printedMoment, utcMoment } from '#shared/dates.ts';
import { file } from '../core/calls/bytes.ts';
import { flag, number, oneOf, record, text, whole } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { doctorSetting } from '../db/doctor-setting.ts';
import { applyPrintScale, pageSetup } from './print-style.ts';
import { getPrintersConfig, type PrintersConfig, setPrintersConfig } from './printers-config.ts';

/** Stored as it is sent: `labelSettingsOf` completes it field by field. */
const [getLabelSettings, setLabelSettings] = doctorSetting(
  'patient-label-print-settings',
  z.record(z.string(), z.unknown()).nullable(),
  null,
);

/** Printers and their settings belong to the user's computer. The labels' font is the doctor's. */
export const printingOperations = {
  'get-patient-label-print-settings': getLabelSettings,
  'set-patient-label-print-settings': setLabelSettings,

  'get-printers': operation('desktop', {
    needs: 'user',
    run: () => {
      desktop().hidden.prepare();
      return desktop().printers.list().catch(refuseIfSilent);
    },
  }),

  'get-printers-config': operation('desktop', {
    needs: 'user',
    reads: 'installation',
    run: () => getPrintersConfig(),
  }),

  'set-printers-config': operation('desktop', {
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

  /** Turns the uploaded HTML document into a PDF. `pageHeader` puts the date and the page number on each page. */
  'render-pdf': operation('desktop', {
    needs: 'user',
    upload: { maxBytes: 200 * 1024 * 1024 },
    input: { pageHeader: flag.optional() },
    async run({ pageHeader }, { upload }) {
      const pdf = await desktop().hidden.pdf(
        await readText(upload),
        pageHeader ? { header: pageHeaderTemplate() } : {},
      );
      return file(pdf, { type: 'application/pdf' });
    },
  }),

  /** Sends the uploaded PDF to the regular printer as it is. The system's dialog is left to the window. */
  'print-pdf': operation('desktop', {
    needs: 'user',
    upload: { maxBytes: 200 * 1024 * 1024 },
    async run(_, { upload }) {
      const { regular, settings } = getPrintersConfig();
      const pdf = await buffer(upload);
      if (regular === 'system') return { needsDialog: true };
      await spool(pdf, regular, { page: 'A4', resolution: settings.regular.dpi });
      return { needsDialog: false };
    },
  }),

  /**
   * Sends a document to the spooler. For the printer "system" it prints nothing, and returns the prepared document for
   * the window's print dialog. Screens call it through `useFastPrint`, which handles both.
   */
  'fast-print': operation('desktop', {
    needs: 'user',
    input: {
      html: text(),
      /** "default" (the stored printer, else the system's default), "system", or a printer's name. */
      printerSelection: text().optional(),
      copies: whole
        .refine((copies) => copies >= 1)
        .catch(1)
        .optional(),
      noScale: flag.optional(),
      scaleFactor: number.refine((scale) => scale > 0).optional(),
      duplex: flag.optional(),
      ...pageSetup.shape,
    },
    largeInput: true,
    seconds: 120,
    run: async ({
      html,
      printerSelection = 'default',
      copies = 1,
      noScale,
      scaleFactor,
      duplex,
      ...setup
    }) => {
      const { regular, settings } = getPrintersConfig();
      const scale = noScale ? 1 : (scaleFactor ?? settings.regular.scaleFactor ?? 1);
      const prepared = applyPrintScale(html, scale, setup);
      const printer = printerSelection === 'default' ? regular : printerSelection;
      if (printer === 'system') return { dialog: { html: prepared, copies } };
      const page = setup.pageSize ?? 'A4';
      await spool(await desktop().hidden.pdf(prepared, { page }), printer, {
        copies,
        duplex: duplex ? 'longEdge' : 'simplex',
        page,
        resolution: settings.regular.dpi,
      });
      return { dialog: null };
    },
  }),
};

const spool = (pdf: Uint8Array, printer: string, options: PrintOptions) =>
  desktop()
    .printers.print(pdf, { ...options, printer: printer === 'default' ? undefined : printer })
    .catch(refuseIfSilent)
    .catch((error: Error) => {
      if (error instanceof Refusal) throw error;
      const { message } = error;
      for (const [code, words] of complaints) if (words.test(message)) refuse(code);
      refuse('print_refused', { reason: message });
    });

function refuseIfSilent(error: Error): never {
  if (error instanceof SilentPrinterError) refuse('printer_silent');
  throw error;
}

/** The spooler complains in English, whatever the language of the practice. */
const complaints = [
  [
    'printer_missing',
    /does not exist|no default destination|unknown (printer|destination)|there is no printer/i,
  ],
  ['printing_not_running', /scheduler|unable to connect|connection refused|lp is missing/i],
] as const;

/** The browser fills the two spans. It would write the date too, but in the system's language. */
export const pageHeaderTemplate = () => `<div style="position:fixed;top:5px;right:28px;font-size:10px">
${printedMoment(utcMoment())}. Page <span class="pageNumber"></span> de <span class="totalPages"></span></div>`;

function withoutGaps<Value extends object>(value: Value): Partial<Value> {
  return Object.fromEntries(Object.entries(value).filter(([, part]) => part !== undefined)) as Partial<Value>;
}
