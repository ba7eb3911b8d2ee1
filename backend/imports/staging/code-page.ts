import { stagedTables } from '../staged-rows.ts';
import type { StagedExport } from './staging.ts';
import { quoted } from './staging-file.ts';

const MOST_SAMPLES = 8;

/** Names with accents, by which somebody sees whether the tables' code page is right; null where there is none to choose. */
export function codePageOf({ db, source, found }: StagedExport) {
  if (!source.names) return null;
  const { table, columns } = source.names;
  const staged = stagedTables(db).find(({ name }) => name.toLowerCase() === table.toLowerCase());
  const samples = columns.flatMap((wanted) => {
    const column = staged?.columns.find((name) => name.toLowerCase() === wanted.toLowerCase());
    return column
      ? db.all<{ name: string }>`SELECT DISTINCT ${quoted(column)} AS name FROM ${quoted(staged!.name)}
          WHERE ${quoted(column)} GLOB ${'*[^ -~]*'} LIMIT ${MOST_SAMPLES}`
      : [];
  });
  return { chosen: found.codePage ?? null, samples: samples.map(({ name }) => name).slice(0, MOST_SAMPLES) };
}
