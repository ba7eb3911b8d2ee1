/*
 * Measures what a new doctor's database costs beyond its bare tables. Every round times both ways
 * in new folders, so that a slow spell of the machine affects both alike. The medians go into one
 * result, whose ratio says how many times longer the whole creation takes.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Database } from '../core/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from './doctor-databases.ts';
import { testMigrationContext } from './testing.ts';

/** Times the creation of a doctor's database, against SQLite creating only its tables. */
export async function bench() {
  const schema = readFileSync(join(import.meta.dirname, 'schema.sql'), 'utf8');
  const whole: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < 25; round++) {
    whole.push(inNewFolder((folder) => ensureDoctorDatabase('1', folder, testMigrationContext)));
    bare.push(
      inNewFolder((folder) => {
        const db = new Database(join(folder, 'db.db'), { create: true });
        // One transaction for the whole schema; otherwise SQLite would commit after every
        // statement, and the comparison would mostly time those commits.
        db.script(`BEGIN; ${schema} COMMIT`);
        db.close();
      }),
    );
  }
  const [value, against] = [median(whole), median(bare)];
  return [{ name: 'new-database', value, unit: 'ms', against, ratio: value / against }];
}

/**
 * Sorts the given array in place. Of 25 times it takes index 12, the middle one, so a few slow
 * rounds don't count.
 */
const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;

function inNewFolder(work: (folder: string) => void): number {
  const folder = mkdtempSync(join(tmpdir(), 'schema-bench-'));
  const start = performance.now();
  work(folder);
  const time = performance.now() - start;
  closeAllDatabases();
  rmSync(folder, { recursive: true });
  return time;
}
