/*
 * Lets a model read the record of one patient of the recording during a fill. The model names a
 * patient by label, and run looks up the patientId in the request, reads the period asked for and
 * returns the answer as JSON text. Problems come back as failed answers instead of exceptions, so
 * the model can correct itself or go on without the record.
 */
import { z } from 'zod';
import type { FillRequest } from '#shared/ai/dictation.ts';
import {
  buildRecordReadAnswer,
  failed,
  parseRecordPeriod,
  readPatientRecordForAi,
  tool,
} from '../../ai/ai.ts';
import type { Call } from '../../core/operation.ts';
import { Refusal } from '../../core/refusal.ts';

/** The tool by which a model reads the records of the recording's patients, without what names them. */
export const readRecord = tool('read_record', {
  title: 'Read the record',
  description:
    'Reads the record of a patient of this visit: earlier visits, results, prescriptions, documents. Without since, the last twelve months.',
  hints: 'read',
  offered: ['fill'],
  input: {
    patient: z.string().describe('The label of a patient of this visit, such as "P1".'),
    since: z.string().optional().describe('The first day to read, such as "2024-01-31", or "all".'),
    before: z.string().optional().describe('Reads on from where an answer was complete.'),
  },
  async run({ patient, since, before }, { call, request }: { call: Call; request: FillRequest }) {
    // The search covers the patients of this request alone, so a label can't lead to another
    // record, whatever the model asks for.
    const asked = request.patients.find(({ label }) => label === patient.trim());
    if (!asked) return failed('Only the patients of this visit can be read, by their label (P1, P2…).');
    const period = parseRecordPeriod({ since, before });
    if ('error' in period) return failed(period.error);
    try {
      const record = await readPatientRecordForAi(call, asked.patientId, period);
      const answer = buildRecordReadAnswer(record, period, 'read_record', { isAnonymous: true });
      return { text: JSON.stringify(answer) };
    } catch (error) {
      // The reason goes to the console, while the model gets a fixed sentence without details.
      const reason = error instanceof Refusal ? error.code : (error as Error).message;
      console.error('[ai dictation] record not read:', reason);
      return failed('The record could not be read.');
    }
  },
});
