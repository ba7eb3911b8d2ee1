import { serveTasks } from '../../core/processes/worker.ts';
import { convertToPdfA1b, type PdfAOptions } from './pdf-a.ts';

export const pdfATasks = serveTasks({
  /** Returns bytes of their own: a Buffer may share its memory, which can't leave the worker. */
  convert: async (pdf: Uint8Array, options?: PdfAOptions) =>
    new Uint8Array(await convertToPdfA1b(pdf, options)),
});
