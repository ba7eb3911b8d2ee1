/*
 * Reads and replaces the tables of growth percentiles. A key stands for a dataset, whose type and
 * sex select the rows in the database. Reading an unknown key gives null, while writing to one is
 * refused.
 */
import { type GrowthPercentileRow, growthDatasets, mergePercentiles } from '#shared/charts/growth.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';

const datasetOf = (key: string) => growthDatasets.find((dataset) => dataset.key === key);

export function getGrowthPercentilesByType(db: Database, key: string) {
  const dataset = datasetOf(key);
  if (!dataset) return null;
  const rows = db.all<GrowthPercentileRow>`SELECT month, p3, p25, p50, p75, p97 FROM growth_percentiles
    WHERE type = ${dataset.type} AND sex = ${dataset.sex} ORDER BY month`;
  return { rows, updatedAt: null };
}

/**
 * The keys come from growthDatasets itself, so the lookup can't give null here.
 */
export const getGrowthPercentiles = (db: Database) =>
  Object.fromEntries(growthDatasets.map(({ key }) => [key, getGrowthPercentilesByType(db, key)!]));

export function setGrowthPercentiles(
  { db, doctor }: DoctorData,
  key: string,
  rows: GrowthPercentileRow[],
): void {
  // Refused before the transaction starts, so an unknown key deletes nothing.
  const { type, sex } = datasetOf(key) ?? refuse('not_found');
  // Deleting and inserting belong together: if one row fails, the former table stays as it was.
  db.transaction(() => {
    db.run`DELETE FROM growth_percentiles WHERE type = ${type} AND sex = ${sex}`;
    for (const { month, p3, p25, p50, p75, p97 } of mergePercentiles(rows))
      db.run`INSERT INTO growth_percentiles (type, sex, month, p3, p25, p50, p75, p97)
        VALUES (${type}, ${sex}, ${month}, ${p3}, ${p25}, ${p50}, ${p75}, ${p97})`;
    announce('growthPercentiles', doctor);
  });
}
