import crypto from 'node:crypto';
import { rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { demoDoctors } from '#backend/core/data/demo-practice.ts';
import type { DoctorCode } from '#backend/core/data/doctor-code.ts';
import {
  getDbPath,
  getMachineHash,
  setIsMulti,
  setIsServer,
  setUserDataFolder,
  userDataFile,
} from '#backend/core/data/installation.ts';
import { installFeatures } from '#backend/core/feature.ts';
import { setDesktop } from '#backend/core/processes/desktop.ts';
import { closeAllDatabases, databaseOf, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { migrationContextOf } from '#backend/db/migration-context.ts';
import { createDemoPractice } from '#backend/demo/demo.ts';
import { features } from '#backend/features.ts';
import { getPrintersConfig, setPrintersConfig } from '#backend/printing/printers-config.ts';
import type { Desktop } from '#desktop/desktop.ts';
import { secure } from './secure.ts';
import { prepareTour } from './tour.ts';

/** Run at build time: `node practice.mjs FOLDER` fills a folder with the practice that visitors see. */
let ids = 0;
// Every visitor loads them, and random ones don't compress.
const randomUUID = () => `00000000-0000-4000-8000-${String(++ids).padStart(12, '0')}`;
Object.assign(crypto, { randomUUID });
syncBuiltinESMExports();
installFeatures(features);
setUserDataFolder(process.argv[2]!);
setDesktop({ secure } as Desktop);
// Host pages name the patients 1 and 2, so these databases get no range of numbers of their own.
setIsMulti(true);
for (const doctor of demoDoctors)
  ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor))
    .run`UPDATE exchange_install SET machine_hash = ${getMachineHash()}`;
await createDemoPractice();
setIsServer(false);
// Printing opens the browser's dialog.
setPrintersConfig({ ...getPrintersConfig(), regular: 'system' });
const [first] = demoDoctors as [DoctorCode];
prepareTour({ doctor: first, db: databaseOf(first) });
for (const doctor of demoDoctors) {
  const db = databaseOf(doctor);
  // Nobody signs in: a visitor is at once where he wants to be.
  db.run`DELETE FROM users`;
  rmSync(userDataFile('doctors', doctor, 'userPassword.json'), { force: true });
  rmSync(userDataFile('doctors', doctor, 'demoPeople.json'), { force: true });
  db.script('PRAGMA journal_mode = DELETE; VACUUM');
}
closeAllDatabases();
process.exit();
