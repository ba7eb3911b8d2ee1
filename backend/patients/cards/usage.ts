import { type Database, type DoctorData, listTableColumns, sql } from '../../core/database.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { extensionsOf } from '../../core/feature.ts';
import { runHooks } from '../../core/hooks.ts';
import { patientTables, type UsageCategory, usageCategories } from './patient-tables.ts';

/** Counts what would be lost with a card, by category, with the date of the newest where that is shown. */
export function getPatientUsage({ db, doctor }: DoctorData, id: number) {
  const counts = Object.fromEntries(
    usageCategories.flatMap((category) => {
      const rows = rowsOf(db, id, category);
      const newest = datedCategories.some((dated) => dated === category)
        ? [[`${category}LastAt`, rows[0]?.date ?? null]]
        : [];
      return [[category, rows.length], ...newest];
    }),
  ) as Record<UsageCategory, number> & Record<`${(typeof datedCategories)[number]}LastAt`, string | null>;
  const invoiceIds = db.all<{ id: number }>`SELECT id FROM invoices
    WHERE patient_id = ${id} AND fully_deleted_at IS NULL ORDER BY id`.map((invoice) => invoice.id);
  const fixedDataSeenBy: DoctorCode[] = [];
  runHooks('patient-usage', db, { doctor, patientId: id, fixedDataSeenBy });
  return { ...counts, invoiceIds, fixedDataSeenBy };
}

const datedCategories = ['invoices', 'prescriptions', 'consultations', 'files'] as const;

/** Lists the patient's rows in all tables of a category, newest first. */
function rowsOf(db: Database, id: number, category: UsageCategory): UsageItem[] {
  const tables = extensionsOf(patientTables).filter((declared) => declared.category === category);
  const rows = tables.flatMap(({ table, title = null, where }) => {
    const columns = listTableColumns(db, table);
    const date = columns.includes('created_at') ? sql`created_at` : sql`NULL`;
    const counts = where ?? (columns.includes('deleted_at') ? sql`deleted_at IS NULL` : sql`1`);
    return db.all<UsageItem>`SELECT rowid AS id, ${date} AS date, ${title} AS title, NULL AS text
      FROM ${sql.named(table)} WHERE patient_id = ${id} AND ${counts}`;
  });
  return rows.sort((a, b) => (b.date ?? '').localeCompare(a.date ?? ''));
}

interface UsageItem {
  id: number;
  date: string | null;
  title: string | null;
  text: string | null;
}

/** The categories whose items are listed with their texts. */
const listers: Partial<Record<UsageCategory, (db: Database, id: number) => UsageItem[]>> = {
  invoices: (db, id) => db.all`SELECT id, created_at AS date, NULL AS title, NULL AS text FROM invoices
    WHERE patient_id = ${id} AND fully_deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
  prescriptions: (db, id) => db.all`SELECT id, created_at AS date, NULL AS title, text FROM texts
    WHERE patient_id = ${id} AND deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
  consultations: (db, id) => {
    const rows = db.all<UsageItem>`SELECT id, created_at AS date, NULL AS title, data AS text
      FROM consultation_data WHERE patient_id = ${id} AND deleted_at IS NULL ORDER BY created_at DESC, id DESC`;
    return rows.map((row) => ({ ...row, text: consultationText(db, row.text) }));
  },
  files: (db, id) => db.all`SELECT id, created_at AS date, name AS title, NULL AS text FROM files
    WHERE patient_id = ${id} AND parent_id IS NULL ORDER BY created_at DESC, id DESC`,
  fixedData: (db, id) => db.all`SELECT fixed_data.id, NULL AS date, name AS title, text FROM fixed_data
    LEFT JOIN fixed_data_types ON fixed_data_types.id = fixed_data_type_id
    WHERE patient_id = ${id} ORDER BY position, fixed_data.id`,
  autoSavings: (db, id) => db.all`SELECT auto_savings.id, NULL AS date, text,
      coalesce(consultation_data_types.name, fixed_data_types.name, 'Prescription') AS title
    FROM auto_savings
    LEFT JOIN consultation_data_types ON consultation_data_types.id = consultation_data_type_id
    LEFT JOIN fixed_data_types ON fixed_data_types.id = fixed_data_type_id
    WHERE patient_id = ${id} ORDER BY auto_savings.id`,
  chronicTreatmentLists: (db, id) => db.all`SELECT list.id, coalesce(updated_at, created_at) AS date,
      list.name AS title, (SELECT group_concat(line, char(10)) FROM (
        SELECT coalesce(chronic_treatment_lines.text, concat_ws(' ',
          coalesce(extra.name, esante.name, b1cns.name), instructions)) AS line
        FROM chronic_treatment_lines
        LEFT JOIN medication_instructions ON medication_instructions.id = medication_instruction_id
        LEFT JOIN medication_instructions_text ON medication_instructions_text.id = instruction_text_id
        LEFT JOIN medications ON medications.id = medication_id
        LEFT JOIN medications_extra_registry AS extra ON extra.id = extra_id
        LEFT JOIN medications_esante_registry AS esante ON esante.id = esante_id
        LEFT JOIN medications_b1cns_registry AS b1cns ON b1cns.cns_id = medications.cns_id
        WHERE list_id = list.id ORDER BY position)
        WHERE trim(line) <> '') AS text
    FROM chronic_treatment_lists AS list
    WHERE patient_id = ${id} AND deleted_at IS NULL ORDER BY position, list.id`,
};

export function getPatientUsageDetails(db: Database, id: number, category: UsageCategory): UsageItem[] {
  return listers[category]?.(db, id) ?? rowsOf(db, id, category);
}

/** A consultation is kept as texts by kind: each with its kind's name above it. */
function consultationText(db: Database, data: string | null): string {
  const names = new Map(
    db.all<{ id: number; name: string }>`SELECT id, name FROM consultation_data_types`.map(({ id, name }) => [
      String(id),
      name,
    ]),
  );
  return Object.entries(readTexts(data))
    .flatMap(([type, text]) =>
      typeof text === 'string' && text.trim() ? `${names.get(type) ?? type}:\n${text}` : [],
    )
    .join('\n\n');
}

function readTexts(data: string | null): object {
  try {
    return JSON.parse(data ?? '') ?? {};
  } catch {
    return {};
  }
}
