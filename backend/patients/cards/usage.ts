import type { Database, DoctorData } from '../../core/database.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { runHooks } from '../../core/hooks.ts';

/** What would be lost with a card: how much of each kind, and of when the newest is. */
export function getPatientUsage({ db, doctor }: DoctorData, id: number) {
  const counts = db.get<{
    invoices: number;
    invoicesLastAt: string | null;
    prescriptions: number;
    prescriptionsLastAt: string | null;
    consultations: number;
    consultationsLastAt: string | null;
    files: number;
    filesLastAt: string | null;
    fixedData: number;
    chronicTreatmentLists: number;
    autoSavings: number;
  }>`SELECT * FROM
    (SELECT count(*) AS invoices, max(created_at) AS invoicesLastAt FROM invoices
      WHERE patient_id = ${id} AND fully_deleted_at IS NULL),
    (SELECT count(*) AS prescriptions, max(created_at) AS prescriptionsLastAt FROM texts
      WHERE patient_id = ${id} AND deleted_at IS NULL),
    (SELECT count(*) AS consultations, max(created_at) AS consultationsLastAt FROM consultation_data
      WHERE patient_id = ${id} AND deleted_at IS NULL),
    (SELECT count(*) AS files, max(created_at) AS filesLastAt FROM files
      WHERE patient_id = ${id} AND parent_id IS NULL),
    (SELECT count(*) AS fixedData FROM fixed_data WHERE patient_id = ${id}),
    (SELECT count(*) AS chronicTreatmentLists FROM chronic_treatment_lists
      WHERE patient_id = ${id} AND deleted_at IS NULL),
    (SELECT count(*) AS autoSavings FROM auto_savings WHERE patient_id = ${id})`!;
  const invoiceIds = db.all<{ id: number }>`SELECT id FROM invoices
    WHERE patient_id = ${id} AND fully_deleted_at IS NULL ORDER BY id`.map((invoice) => invoice.id);
  const fixedDataSeenBy: DoctorCode[] = [];
  runHooks('patient-usage', db, { doctor, patientId: id, fixedDataSeenBy });
  return { ...counts, invoiceIds, fixedDataSeenBy };
}

interface UsageItem {
  id: number;
  date: string | null;
  title: string | null;
  text: string | null;
}

/** How to list what a card holds of each kind. */
const categories = {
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
} satisfies Record<string, (db: Database, id: number) => UsageItem[]>;

export type UsageCategory = keyof typeof categories;
export const usageCategories = Object.keys(categories) as [UsageCategory, ...UsageCategory[]];

export function getPatientUsageDetails(db: Database, id: number, category: UsageCategory): UsageItem[] {
  return categories[category](db, id);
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
