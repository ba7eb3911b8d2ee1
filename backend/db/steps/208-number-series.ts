import { script } from './makers.ts';

/** The last numbers that were given so far. They go on from there, also once the rows are gone. */
export const step = script(`
  INSERT INTO sqlite_sequence (name, seq)
    SELECT 'cns memos', max(number) FROM (SELECT number FROM cns_memos UNION ALL SELECT number FROM cns_file_memos)
    HAVING max(number) > 0;
  INSERT INTO sqlite_sequence (name, seq)
    SELECT 'cns statements', max(id) FROM cns_releves HAVING max(id) > 0;
  INSERT INTO sqlite_sequence (name, seq)
    SELECT 'custom invoices', max(invoice_number) FROM custom_invoices HAVING max(invoice_number) > 0;
  INSERT INTO sqlite_sequence (name, seq)
    SELECT 'invoice previews', max(id) FROM (
      SELECT id FROM invoices_preview UNION ALL SELECT source_id FROM invoice_sources WHERE kind = 'preview')
    HAVING max(id) > 0;
  INSERT INTO sqlite_sequence (name, seq)
    SELECT 'invoices of ' || substr(custom_invoice_number, 1, 4), max(CAST(substr(custom_invoice_number, 5) AS INTEGER))
    FROM invoices
    WHERE custom_invoice_number >= '2000' AND custom_invoice_number < '2100' AND length(custom_invoice_number) >= 9
      AND custom_invoice_number NOT GLOB '*[^0-9]*'
    GROUP BY substr(custom_invoice_number, 1, 4);
`);
