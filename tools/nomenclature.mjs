// Makes the tables of acts in resources/nomenclature/ from its nomenclature.csv. Run it after every change of the list.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';

const top = join(import.meta.dirname, '..');
const folder = join(top, 'resources', 'nomenclature');
/**
 * Vite's runner loads the application's TypeScript modules directly, without a build. Their
 * exports are under `module`.
 */
const load = async (file) => (await runnerImport(join(top, 'shared', 'billing', file))).module;
const { parseNomenclatureFile } = await load('codes/nomenclature.ts');
const { nomenclatureFiles } = await load('codes/code-tables.ts');

const { nomenclature, problems } = parseNomenclatureFile(
  readFileSync(join(folder, 'nomenclature.csv'), 'utf8'),
);
// Every problem is listed before the exit. Nothing has been written by then, so the existing
// tables stay as they were.
if (problems.length) {
  for (const { row, column, value, rule } of problems) {
    console.error(`Ligne ${row}, ${column} « ${value} » : ${rule}`);
  }
  process.exit(1);
}
// The keys are file names within the folder, and each table becomes one line of JSON.
for (const [name, table] of Object.entries(nomenclatureFiles(nomenclature))) {
  writeFileSync(join(folder, name), `${JSON.stringify(table)}\n`);
}
