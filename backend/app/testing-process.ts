/*
 * Sets up one doctor's back end in a process of its own, from a folder and a doctor's code on the
 * command line, and passes calls from standard input to the dispatch. The folder must be set
 * before the database opens.
 */
import { createInterface } from 'node:readline';
import type { Desktop } from '#desktop/desktop.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { installFeatures } from '../core/feature.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { features } from '../features.ts';
import { dispatch } from './dispatch.ts';

// A back end for tests that kill it. It reads JSON lines of [id, name, input] and writes [id, answer].
const [folder, code] = process.argv.slice(2);
setUserDataFolder(folder!);
const hidden = { pdf: async () => Buffer.from('%PDF-1.4') };
const dialogs = { open: async () => [process.env.VUZO_CHOSEN_FILE!] };
setDesktop({ secure: testMigrationContext.secure, hidden, dialogs } as unknown as Desktop);
installFeatures(features);
const doctor = DoctorCode.from(code!);
databaseOf(doctor);
// The starting test takes the first output as the sign that the database is open, so nothing may
// be printed earlier.
process.stdout.write('ready\n');
createInterface(process.stdin).on('line', async (line) => {
  const [id, name, input] = JSON.parse(line);
  // Lines don't wait for each other, so answers may come out of order; the id matches them.
  const answer = await dispatch(name, input, { window: null, address: null, doctor, password: null });
  process.stdout.write(`${JSON.stringify([id, answer])}\n`);
});
