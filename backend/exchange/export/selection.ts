import { statSync } from 'node:fs';
import { parseMoment, utcMoment } from '#shared/dates.ts';
import {
  type ExchangeOptions,
  type ExchangePeriod,
  type ExportSummary,
  exchangeCategories,
} from '#shared/exchange.ts';
import { normalizeExtension } from '#shared/files/file-types.ts';
import { normalizeUuidHex } from '../../core/data/uuid.ts';
import { type Database, type DoctorData, type Sql, sql } from '../../core/database.ts';
import { reportAlive } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { shippedHtml } from '../../documents/documents.ts';
import { findStoredFile } from '../../files/files.ts';
import { type ExchangeCatalog, type ExchangeTableSpec, liveRowConditions, stampOf } from '../catalogue.ts';
import { ExchangeIdResolver } from '../identities.ts';
import { lastExportTime } from '../log.ts';
import { SelectedRows } from '../selected-rows.ts';
import { findUnsent } from '../sent-rows.ts';

export interface ExchangeSelection extends ExportSummary {
  /** The chosen rows by table, in the order of the catalogue. A table of lines may have none: its documents lost them. */
  tableIds: ReadonlyMap<ExchangeTableSpec, readonly number[]>;
  identity: ExchangeIdResolver;
  /** By table of lines, the documents that go along with all their lines. */
  completeChildSets: Record<string, string[]>;
  files: StoredFile[];
  templates: { name: string; html: string; updated_at: string | null }[];
}

export interface StoredFile {
  id: number;
  uuidHex: string;
  extension: string;
  /** Null if it is missing. */
  path: string | null;
  size: number;
}

/** Refuses a period that can't be meant. */
export function resolveExchangePeriod(
  db: Database,
  { mode, from, to }: ExchangeOptions['period'],
): ExchangePeriod {
  if (mode === 'all') return { mode, fromUtc: null, toUtc: null };
  if (mode === 'sinceLastExport')
    return { mode, fromUtc: lastExportTime(db) ?? refuse('noPreviousExport'), toUtc: null };
  const [first, last] = [dayOf(from), dayOf(to)];
  if ((!first && !last) || (first && last && first > last)) refuse('badPeriod');
  // The day after, at midnight: a day can have 23 or 25 hours.
  last?.setDate(last.getDate() + 1);
  return { mode, fromUtc: first && utcMoment(first), toUtc: last && utcMoment(last) };
}

const dayOf = (day: string | null | undefined): Date | null =>
  /^\d{4}-\d{2}-\d{2}$/.test(day ?? '') ? parseMoment(day) : null;

/** Chooses what goes along. A row brings all that it points to, and a document its lines. */
export function selectExportRows(
  own: DoctorData,
  catalog: ExchangeCatalog,
  options: ExchangeOptions,
  period: ExchangePeriod,
): ExchangeSelection {
  const { db } = own;
  const chosen = catalog.filter(
    ({ category, isPointedTo }) => options.categories.includes(category) && !isPointedTo,
  );
  const everything = () => selectRows(db, catalog, chosen, () => sql`1`);
  const rows =
    period.mode === 'sinceLastExport'
      ? selectRows(db, catalog, chosen, findUnsent(db, catalog, chosen, everything(), options.includeFiles))
      : selectRows(db, catalog, chosen, (spec) => inPeriod(spec, period));

  const identity = new ExchangeIdResolver(db, rows);
  const tableIds = new Map<ExchangeTableSpec, number[]>();
  const completeChildSets: ExchangeSelection['completeChildSets'] = {};
  for (const spec of catalog) {
    const ids = rows.ids(spec);
    const documents = spec.ownedBy && catalog.find(({ name }) => name === spec.ownedBy!.table)!;
    const complete = documents ? rows.identities(documents) : [];
    if (complete.length) completeChildSets[spec.name] = complete;
    if (ids.length || complete.length) tableIds.set(spec, ids);
  }
  const templates = options.categories.includes('settings') ? latestTemplates(db) : [];
  const files = options.includeFiles ? listStoredFiles(own, rows, catalog) : [];
  return {
    period,
    tableIds,
    identity,
    completeChildSets,
    files,
    templates,
    ...countsOf(tableIds, templates.length),
    ...sizesOf(files),
    filesRestoring: 0,
    templatesCount: templates.length,
    sessionsToBill: countSessionsToBill(db, catalog, chosen),
  };
}

/** Two places would bill them, so they stay. Elsewhere they count as not held. */
function countSessionsToBill(
  db: Database,
  catalog: ExchangeCatalog,
  chosen: readonly ExchangeTableSpec[],
): number {
  const spec = chosen.find(({ name }) => name === 'cns_sessions');
  if (!spec?.where) return 0;
  const isLive = liveRowConditions({ ...spec, where: undefined }, catalog);
  return db.value<number>`SELECT count(*) FROM cns_sessions WHERE ${isLive} AND (${spec.where}) IS NOT TRUE`!;
}

function selectRows(
  db: Database,
  catalog: ExchangeCatalog,
  chosen: readonly ExchangeTableSpec[],
  condition: (spec: ExchangeTableSpec) => Sql,
): SelectedRows {
  const rows = new SelectedRows(db, catalog);
  for (const spec of chosen) rows.add(spec, spec.kind === 'config' ? sql`1` : condition(spec));
  const next = rows.addPointedTo(0);
  for (const spec of chosen) {
    if (spec.followParent)
      rows.add(spec, rows.includes(spec.followParent.table, sql.named(spec.followParent.column)), next);
    const { column, table, grows } = spec.jsonRefList ?? {};
    if (grows)
      rows.add(
        spec,
        sql`EXISTS (SELECT 1 FROM json_each(iif(json_valid(${sql.named(column!)}), ${sql.named(column!)}, '[]')) AS made
          WHERE ${rows.includes(table!, sql`made.value`)})`,
        next,
      );
  }
  rows.addPointedTo(next);
  return rows;
}

/** A row without a time of change only goes along with one that points to it. */
function inPeriod(spec: ExchangeTableSpec, { fromUtc, toUtc }: ExchangePeriod): Sql {
  if (!fromUtc && !toUtc) return sql`1`;
  const stamp = stampOf(spec);
  return sql`${stamp} >= ${fromUtc ?? ''} AND ${stamp} < ${toUtc ?? '9999'}`;
}

function countsOf(tableIds: ExchangeSelection['tableIds'], templates: number) {
  const tables = [...tableIds].map(([{ name, category }, ids]) => ({ name, category, rows: ids.length }));
  const sum = (of: typeof tables) => of.reduce((total, { rows }) => total + rows, 0);
  return {
    counts: Object.fromEntries(tables.map(({ name, rows }) => [name, rows])),
    totalRows: sum(tables) + templates,
    categoryCounts: exchangeCategories.map((category) => ({
      category,
      rows:
        sum(tables.filter((table) => table.category === category)) +
        (category === 'settings' ? templates : 0),
    })),
  };
}

export function sizesOf(files: readonly StoredFile[]) {
  const found = files.filter(({ path }) => path);
  return {
    filesCount: found.length,
    filesBytes: found.reduce((total, { size }) => total + size, 0),
    filesMissing: files.length - found.length,
  };
}

/** The latest version of each that was changed here. A shipped one would replace the recipient's own if it is newer. */
const latestTemplates = (db: Database): ExchangeSelection['templates'] =>
  db.all<ExchangeSelection['templates'][number]>`
    SELECT template_name AS name, html, updated_at FROM template_history
    WHERE id IN (SELECT max(id) FROM template_history GROUP BY template_name) ORDER BY template_name`.filter(
    ({ name, html }) => html !== shippedHtml(name),
  );

function listStoredFiles(
  { db, doctor }: DoctorData,
  rows: SelectedRows,
  catalog: ExchangeCatalog,
): StoredFile[] {
  const files = rows.ids(catalog.find(({ name }) => name === 'files')!);
  return db.all<{ id: number; uuid: Buffer; type: string | null; patient_id: number }>`
    SELECT id, uuid, type, patient_id FROM files WHERE id IN ${sql.list(files)} ORDER BY id`.map((row) => {
    reportAlive();
    const path = findStoredFile(doctor, row);
    return {
      id: row.id,
      uuidHex: normalizeUuidHex(row.uuid)!,
      extension: normalizeExtension(row.type),
      path,
      size: path ? statSync(path).size : 0,
    };
  });
}
