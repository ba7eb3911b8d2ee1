import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { fetchAnswer } from '../../data/operations.ts';
import type { MemoireOriginal } from '../memoire-points.ts';

/** After a later payment, the CNS's page would show what is no longer true. */
export const originalIdOf = (row: InvoiceHistoryRow): string | null =>
  row.invoice_econnector_accepted && row.invoice_cns_original_current
    ? row.invoice_econnector_document_id
    : null;

/** The memoires of these rows as one page, in order, each by the CNS's own sheets where it returned any. */
export async function pageWithOriginals(
  rows: readonly InvoiceHistoryRow[],
  originalOf: MemoireOriginal,
  doctor: string | undefined,
): Promise<string> {
  const pages: string[] = [];
  for (const row of rows) {
    const documentId = originalIdOf(row);
    const original = documentId ? await originalOf(documentId, '', doctor) : undefined;
    pages.push(
      original?.html ?? (await fetchAnswer('get-printed-invoices', { ids: [row.invoice_id!] }, doctor)),
    );
  }
  // All come from `printable`, so they have the same styles.
  const body = /(?<=<body>)[\s\S]*(?=<\/body>)/;
  return pages[0]!.replace(body, () => pages.map((page) => body.exec(page)?.[0]).join(''));
}
