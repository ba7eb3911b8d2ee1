import type { Cents } from '#shared/money.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, listTableColumns, sql } from '../../core/database.ts';
import { extensionsOf } from '../../core/feature.ts';
import { patientTables, type UsageCategory, type UsageItem, usageCategories } from './patient-tables.ts';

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
  const dependent = {
    openAmounts: [] as Cents[],
    fixedDataSeenBy: [] as DoctorCode[],
    fixedDataKeepers: [] as DoctorCode[],
  };
  runHooks('patient-usage', db, { doctor, patientId: id, ...dependent });
  const { openAmounts, ...readers } = dependent;
  return { ...counts, invoiceIds, openAmount: openAmounts.reduce((sum, each) => sum + each, 0), ...readers };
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

/** The categories whose items are listed with their texts. */
const listers: Partial<Record<UsageCategory, (db: Database, id: number) => UsageItem[]>> = {
  invoices: (db, id) => db.all`SELECT id, created_at AS date, NULL AS title, NULL AS text FROM invoices
    WHERE patient_id = ${id} AND fully_deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
  prescriptions: (db, id) => db.all`SELECT id, created_at AS date, NULL AS title, text FROM texts
    WHERE patient_id = ${id} AND deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
  files: (db, id) => db.all`SELECT id, created_at AS date, name AS title, NULL AS text FROM files
    WHERE patient_id = ${id} AND parent_id IS NULL ORDER BY created_at DESC, id DESC`,
};

export function getPatientUsageDetails(db: Database, id: number, category: UsageCategory): UsageItem[] {
  const list = extensionsOf(patientTables).find((table) => table.category === category && table.list)?.list;
  return (list ?? listers[category])?.(db, id) ?? rowsOf(db, id, category);
}
