/*
 * Measures reading a long patient record for a language model beside the request that serves the
 * same record to its page. It opens an installation, seeds one patient's record, and passes both
 * reads to figure as functions that serialize their answers to JSON, so that the cost of building
 * the text counts on both sides.
 */
import { runOperation } from '../app/dispatch.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';
import { insert } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { seedLargeRecord } from '../record/record.bench.ts';
import { parseRecordPeriod, type RecordPeriod } from './record/period.ts';
import { buildRecordReadAnswer, readPatientRecordForAi } from './record/read-record.ts';

/** A long record as a model reads it, against the answer from which the record's page shows it. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const { db, doctor, ask } = addDoctor();
    const patientId = insert(db, 'patients', {
      ...{ matricule: 1985031512316, title: '', name: 'Jean', surname: 'Muller', address: '' },
    });
    seedLargeRecord(db, patientId);
    const period = parseRecordPeriod({ since: 'all' }) as RecordPeriod;
    // The read is wrapped in an operation so that it goes through runOperation, as a dispatched
    // request does, and gets its `call` from there.
    const read = operation('GET bench', {
      needs: 'user',
      run: async (_, call) =>
        buildRecordReadAnswer(await readPatientRecordForAi(call, patientId, period), period, 'read_record'),
    });
    const caller = { window: 'bench', address: null, doctor, password: null };
    return [
      await figure(
        'ai-record',
        async () => JSON.stringify(await runOperation(read, {}, caller)),
        async () => JSON.stringify(await ask('get-patient-aggregate-history', { patientId })),
      ),
    ];
  } finally {
    // Runs after a failed measurement too, so that the installation doesn't stay open.
    await close();
  }
}
