import { asObject, parseJson } from '#shared/json.ts';
import type { Database } from '../../core/database.ts';
import { getMedicationsList } from '../../prescriptions/prescriptions.ts';
import { listChronicTreatmentLists } from '../../record/record.ts';
import type { ImportInvoice, ImportRecord } from '../source.ts';
import type { Lookups } from './lookups.ts';

/**
 * What an earlier version of this application has imported for a patient, or another installation whose data were taken in
 * here. There are no references to it, so its rows are recognised by date and content.
 */
export class EarlierRows {
  readonly #known = new Map<string, number>();

  constructor(db: Database, patientId: number) {
    const referenced = referencedRows(db, patientId);
    const add = (table: string, key: string, id: number) => {
      if (!referenced.has(`${table} ${id}`)) this.#known.set(key, id);
    };
    for (const { id, at, data } of db.all<{ id: number; at: string; data: string }>`
      SELECT id, created_at AS at, data FROM consultation_data WHERE patient_id = ${patientId}`)
      for (const when of [at, ANY_DATE])
        add(
          'consultation_data',
          keyOf('visit', when, Object.values(asObject(parseJson(data))).join(' ')),
          id,
        );
    for (const { id, at, text } of db.all<{ id: number; at: string; text: string }>`
      SELECT id, created_at AS at, text FROM texts WHERE patient_id = ${patientId}`)
      for (const when of [at, ANY_DATE]) add('texts', keyOf('text', when, text), id);
    for (const { id, at, name } of db.all<{ id: number; at: string; name: string }>`
      SELECT id, created_at AS at, name FROM files WHERE patient_id = ${patientId} AND (batch_id IS NOT NULL OR source = 'import')`)
      add('files', keyOf('file', at.slice(0, 10), name), id);
    for (const [id, lines] of Map.groupBy(
      getMedicationsList(db, [patientId]),
      (line) => line.medication_list_id,
    ))
      add(
        'medications_list',
        keyOf(
          'medicines',
          lines[0]!.medication_created_at ?? '',
          lines.map((line) => line.full_name).join(' '),
        ),
        id,
      );
    for (const { id, lines } of listChronicTreatmentLists(db, [patientId]))
      add(
        'chronic_treatment_lists',
        keyOf('chronic-list', ANY_DATE, lines.map(({ full_name, text }) => full_name ?? text).join(' ')),
        id,
      );
    for (const { id, at, total } of db.all<{ id: number; at: string; total: number }>`
      SELECT id, created_at AS at, total_amount AS total FROM invoices
      WHERE patient_id = ${patientId} AND json_valid(details) AND details ->> 'source' IS NOT NULL`)
      add('invoices', keyOf('invoice', at.slice(0, 10), String(total)), id);
    for (const { id, at, number } of db.all<{ id: number; at: string; number: string }>`
      SELECT id, created_at AS at, custom_invoice_number AS number FROM invoices
      WHERE patient_id = ${patientId} AND custom_invoice_number <> ''`)
      add('invoices', keyOf('number', at.slice(0, 10), number), id);
  }

  /** Returns the row's id. */
  find(record: ImportRecord | ImportInvoice, lookups: Lookups): number | undefined {
    const at = record.isUndated ? ANY_DATE : record.at;
    switch (record.kind) {
      case 'visit':
        return this.#known.get(keyOf('visit', at, Object.values(lookups.visitData(record.texts)).join(' ')));
      case 'text':
        return this.#known.get(keyOf('text', at, record.text));
      case 'medicines':
        return this.#known.get(keyOf('medicines', record.at, record.lines.map(({ name }) => name).join(' ')));
      case 'chronic-list': {
        const last = record.versions.toSorted((one, other) => one.date.localeCompare(other.date)).at(-1);
        return this.#known.get(
          keyOf('chronic-list', ANY_DATE, last?.lines.map(({ name }) => name).join(' ') ?? ''),
        );
      }
      case 'file':
        return this.#known.get(keyOf('file', record.at.slice(0, 10), record.file.name));
      case 'lab-result':
        // Its PDF may be missing here. The store of deliveries knows the report by its content.
        return record.pdf ? undefined : this.#known.get(keyOf('file', record.at.slice(0, 10), record.name));
      case 'invoice': {
        const day = record.invoice.createdAt.slice(0, 10);
        return (
          this.#known.get(keyOf('number', day, record.number ?? '')) ??
          this.#known.get(keyOf('invoice', day, String(record.invoice.totalAmount)))
        );
      }
      default:
        return undefined;
    }
  }
}

/** An export's record without a date was dated when it came. */
const ANY_DATE = '';

const keyOf = (kind: string, at: string, content: string): string =>
  `${kind} ${at} ${content.replace(DATE_REMARK, '').replace(/\s+/g, ' ').trim().toLowerCase()}`;
/** What an import writes before such a record. */
const DATE_REMARK = /^\(Sans date dans [^)]*\)/;

/** What came with references. Another record of the same day may well look like it, such as a second "scan.pdf". */
function referencedRows(db: Database, patientId: number): ReadonlySet<string> {
  const rows = db.all<{ row: string }>`
    SELECT tables.name || ' ' || row_key AS row FROM import_people AS person
      JOIN import_journal ON person_id = person.id JOIN import_journal_tables AS tables ON tables.id = table_id
      WHERE patient_id = ${patientId} AND before IS NULL
    UNION ALL SELECT (value ->> 0) || ' ' || (value ->> 1) FROM import_identities AS identity
      JOIN import_references ON identity_id = identity.id JOIN json_each(written) WHERE patient_id = ${patientId}`;
  return new Set(rows.map(({ row }) => row));
}
