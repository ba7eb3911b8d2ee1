import { ensureDoctorDatabase } from './doctor-databases.ts';
import { testMigrationContext } from './testing.ts';

// A back end that does nothing but open a doctor's database, for tests that kill it or run it as another user.
const [folder, user] = process.argv.slice(2);
if (user) process.setuid!(Number(user));
process.stdout.write('opening\n');
try {
  ensureDoctorDatabase('1', folder!, testMigrationContext);
  process.stdout.write('open\n');
} catch (error) {
  process.stdout.write(`${(error as { code?: string }).code ?? error}\n`);
}
