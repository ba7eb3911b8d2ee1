/* What other features may use of the record documents. */

import type { PdfAOptions } from './pdf-a/pdf-a.ts';

export { documentBody } from './kind-operations.ts';
export { pageContext } from './page-context.ts';
export { printedDocument } from './patient-documents.ts';
export { documentStore, printedPatient } from './store.ts';
export { templateInUse } from './templates.ts';
export { transmissionStore } from './transmission.ts';

/** Rewrites a PDF as PDF/A-1b. The PDF library is loaded on first use. */
export const convertToPdfA1b = async (pdf: Uint8Array, options?: PdfAOptions): Promise<Uint8Array> =>
  (await import('./pdf-a/pdf-a.ts')).convertToPdfA1b(pdf, options);
