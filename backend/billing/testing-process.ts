import { createInterface } from 'node:readline';
import { dispatch } from '../app/dispatch.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { setUserDataFolder } from '../core/installation.ts';
import { databaseOf } from '../db/doctor-databases.ts';

// A back end that writes one invoice for each line it is told, ten screens asking for it at once, for tests that kill it.
setUserDataFolder(process.argv[2]!);
const doctor = DoctorCode.from('10000001');
const caller = { window: null, address: null, doctor, password: null };

databaseOf(doctor);
process.stdout.write('ready\n');
createInterface(process.stdin).on('line', async (line) => {
  const invoice = JSON.parse(line);
  const answers = await Promise.all(
    Array.from({ length: 10 }, () => dispatch('add-invoice-as-paid-by-patient', invoice, caller)),
  );
  const ids = new Set(answers.map((answer) => (answer as { invoiceId: number }).invoiceId));
  process.stdout.write(`${invoice.requestKey} ${[...ids].join()}\n`);
});
