/*
 * Runs one import from start to end in a process of its own, with the data folder and the doctor's
 * code from the command line. Folder, desktop and features are set before the import starts, and
 * two words on the output tell a parent process how far it has come.
 */
import type { Desktop } from '#desktop/desktop.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { setUserDataFolder } from '../../core/data/installation.ts';
import { installFeatures } from '../../core/feature.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { features } from '../../features.ts';
import { runImport } from './run.ts';
import { planOf, testTools } from './testing.ts';
import { practiceToKill } from './testing-kill.ts';

// An import for a test that kills it.
const [folder, code] = process.argv.slice(2);
setUserDataFolder(folder!);
setDesktop({ secure: testMigrationContext.secure } as Desktop);
installFeatures(features);
// Comes after the set-up and before the first step of the import, so a parent can time its kill
// from here.
process.stdout.write('ready\n');
await runImport(planOf(DoctorCode.from(code!), practiceToKill()), testTools());
process.stdout.write('done\n');
// Ends the process even if something still keeps the event loop alive.
process.exit(0);
