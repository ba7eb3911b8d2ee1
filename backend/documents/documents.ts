/* What other features may use of the record documents. */

import { askWorker } from '../core/processes/worker.ts';
import type { PdfAOptions } from './pdf-a/pdf-a.ts';
import type { pdfATasks } from './pdf-a/pdf-a.worker.ts';

export { documentBody } from './kind-operations.ts';
export { pageContext } from './page-context.ts';
export { printedDocument } from './patient-documents.ts';
export { formStore, printedPatient } from './store.ts';
export { shippedHtml, templateInUse } from './templates.ts';
export { transmissionStore } from './transmission.ts';
export { readWordDocumentText } from './word/word-text.ts';

/**
 * The tasks are imported as a type only, so loading this module does not load the conversion code.
 * The type argument gives `convert` its signature, while the worker itself is found by the name in
 * the string.
 */
const pdfA = askWorker<typeof pdfATasks>('documents-pdf-a');

/** Rewrites a PDF as PDF/A-1b. */
export const convertToPdfA1b = (pdf: Uint8Array, options?: PdfAOptions): Promise<Uint8Array> =>
  pdfA.convert(pdf, options);
