import { extensionPoint } from '#shared/extension-point.ts';
import type { Analysis } from '#shared/reference/entries.ts';
import { type Database, sql } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';

/** The lab analyses among the acts in use. `loadedAt` is null for the shipped list. */
export interface LabAnalyses {
  analyses: readonly { code: string; label: string }[];
  sample: boolean;
  loadedAt: string | null;
}
export const analysesSource = extensionPoint<() => LabAnalyses>();

export const analysesInUse = (): LabAnalyses =>
  extensionsOf(analysesSource)[0]?.() ?? { analyses: [], sample: false, loadedAt: null };

export const LAB_NOMENCLATURE = 60;

/** The analyses that can be prescribed, with their ids in this doctor's database. */
export function listAnalyses(db: Database): Analysis[] {
  copyAnalyses(db);
  return db.all<Analysis>`
    SELECT id, code, label, trim(code || coalesce(' ' || nullif(label, ''), '')
      || coalesce(' ' || nullif(info0, ''), '') || coalesce(' ' || nullif(info1, ''), '')) AS desc
    FROM cns_codes_official WHERE nomenclature_no = ${LAB_NOMENCLATURE} ORDER BY code`;
}

/**
 * Brings `cns_codes_official` in line with the acts in use. Requests point to its rows, so a code keeps its id, and
 * one that has left the list only loses its nomenclature number.
 */
function copyAnalyses(db: Database): void {
  const { analyses, loadedAt } = analysesInUse();
  const stored = db.all<{ id: number; code: string; label: string; nomenclature_no: number | null }>`
    SELECT id, code, label, nomenclature_no FROM cns_codes_official
    WHERE coalesce(nomenclature_no, ${LAB_NOMENCLATURE}) = ${LAB_NOMENCLATURE}`;
  // The shipped list never replaces analyses, such as those of a database that was restored on another computer. Those
  // that a colleague's requests brought along are no list.
  if (!loadedAt && stored.some((row) => row.nomenclature_no !== null)) return;
  const byCode = new Map(stored.map((row) => [row.code, row]));
  db.transaction(() => {
    for (const { code, label } of analyses) {
      const row = byCode.get(code);
      if (!row)
        db.run`INSERT INTO cns_codes_official (code, label, nomenclature_no) VALUES (${code}, ${label}, ${LAB_NOMENCLATURE})`;
      else if (row.label !== label || row.nomenclature_no === null)
        db.run`UPDATE cns_codes_official SET label = ${label}, nomenclature_no = ${LAB_NOMENCLATURE} WHERE id = ${row.id}`;
    }
    db.run`UPDATE cns_codes_official SET nomenclature_no = NULL
      WHERE nomenclature_no = ${LAB_NOMENCLATURE} AND code NOT IN ${sql.list(analyses.map(({ code }) => code))}`;
  });
}
