import { type Database, type Sql, sql } from '../../core/database.ts';

/** The patient's invoice that carries one of these identifiers of a CNS answer or fee note. */
export const findInvoiceByCnsId = (
  db: Database,
  patientId: number,
  identifiers: readonly string[],
): number | undefined =>
  db.value<number>`SELECT invoices.id FROM invoices, json_each(${JSON.stringify(identifiers)}) AS wanted
    WHERE patient_id = ${patientId}
      AND (${hasIdentifier(sql`data`, sql`'$.totalResult'`)} OR ${hasIdentifier(sql`econnector_response`, sql`'$'`)})
    LIMIT 1`;

/** Only the fields for identifiers count: a short one may also be the code of an act. */
const hasIdentifier = (json: Sql, path: Sql): Sql => sql`EXISTS (
  SELECT 1 FROM json_tree(iif(json_valid(${json}), ${json}, '{}'), ${path}) AS field
  WHERE field.key LIKE 'id%' AND field.atom = wanted.value COLLATE NOCASE)`;
