/*
 * Builds the demo practice in a temporary data folder, then has SQLite copy the resulting
 * databases there, and reports both costs and their ratio.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { demoDoctors } from '../core/data/demo-practice.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { installFeatures } from '../core/feature.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { removeDataFolder, testMigrationContext } from '../db/testing.ts';
import { features } from '../features.ts';
import { createDemoPractice } from './demo.ts';

/** The processor time that the demo practice takes, against SQLite writing the finished databases. */
export async function bench() {
  installFeatures(features);
  const folder = mkdtempSync(join(tmpdir(), 'demo-bench-'));
  setUserDataFolder(folder);
  // The cast hides that only `secure` exists here; its encrypt merely adds a prefix.
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  try {
    const value = await processorTime(createDemoPractice);
    // Has to come second, since it copies the databases that the creation filled.
    const against = await processorTime(() => {
      for (const doctor of demoDoctors) databaseOf(doctor).run`VACUUM INTO ${join(folder, `${doctor}.db`)}`;
    });
    return [{ name: 'demo-practice', value, unit: 'ms', against, ratio: value / against }];
  } finally {
    // Runs after a failure too, and closes the databases before deleting their folder.
    await removeDataFolder(folder);
  }
}

async function processorTime(work: () => unknown): Promise<number> {
  const start = process.cpuUsage();
  await work();
  // Covers the whole process in microseconds, without idle waiting: 1,200,000 user and 300,000
  // system give 1500 ms.
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000;
}
