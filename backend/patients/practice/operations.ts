import { z } from 'zod';
import { DoctorCode } from '../../core/doctor-code.ts';
import { filled, flag, listOf, oneOf, rowId, shortText, whole } from '../../core/fields.ts';
import { getDoctorName } from '../../core/installation.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { askWorker } from '../../core/worker.ts';
import { cardOf } from '../cards/card.ts';
import { isBirthDate, patientUsage, readPatient, syncPatient, usageReads } from '../cards/operations.ts';
import { searchPatients, summarizePatients } from '../search/operations.ts';
import { mergeFoundPatients } from '../search/practice-search.ts';
import type { comparisonTasks } from './comparison.worker.ts';
import { comparisonOrders } from './comparison-cache.ts';

const comparison = askWorker<typeof comparisonTasks>('patients-comparison');

/** These span all doctors of the practice, wherever their data are. */
export const practiceOperations = {
  'search-practice-patients': operation('desktop', {
    needs: 'delegated',
    reads: 'patients',
    input: { q: shortText.default('') },
    run: async ({ q }, call) => {
      const { answers, failed } = await call.ofPractice(searchPatients, { q });
      return { persons: mergeFoundPatients(answers, call.doctorIfAny, call.language), failed };
    },
  }),
  /** How many numbers go by several names, and names by several numbers; and the id under which to ask for the rows. */
  'compare-practice-patients': operation('desktop', {
    needs: 'delegated',
    reads: 'patients',
    run: (_, call) => comparePractice(call),
  }),
  /** The id is a digest of the compared cards, known only to whoever was allowed to read them. */
  'get-compared-patients': operation('desktop', {
    needs: 'delegated',
    input: {
      id: filled,
      tab: oneOf('all', 'conflicts', 'duplicates'),
      q: shortText.default(''),
      order: oneOf(...comparisonOrders).optional(),
      descending: flag.optional(),
      from: whole.default(0),
    },
    // A comparison that has left the cache is computed again.
    run: async ({ id, from, ...search }, call) =>
      (await comparison.read(id, search, from)) ??
      (await comparison.read((await comparePractice(call)).id, search, from))!,
  }),
  /** Cards of several doctors side by side, each with its usage. Null in place of one that can't be read. */
  'get-practice-cards': operation('desktop', {
    needs: 'delegated',
    reads: usageReads,
    input: { cards: listOf(z.object({ doctorCode: filled, patientId: rowId })) },
    run: ({ cards }, call) =>
      Promise.all(
        cards.map(async ({ doctorCode, patientId: id }) => {
          const doctor = DoctorCode.parse(doctorCode) ?? refuse('no_doctor');
          const asked = Promise.all([
            call.ask(readPatient, { id }, doctor),
            call.ask(patientUsage, { id }, doctor),
          ]);
          const [card, usage] = await asked.catch(() => [null, null]);
          return { doctorCode, patientId: id, card, usage };
        }),
      ),
  }),
  /** Copies the newest card of a colleague's patient to the calling doctor. Returns its id there. */
  'bring-patient': operation('desktop', {
    needs: 'delegated',
    // A card with another first name is overwritten only after the user has compared both.
    input: { fromDoctor: filled, patientId: rowId, isCompared: flag.default(false) },
    run: async ({ fromDoctor, patientId, isCompared }, call) => {
      const doctor = DoctorCode.parse(fromDoctor) ?? refuse('no_doctor');
      if (doctor === call.doctor) return { patientId };
      const card = (await call.ask(readPatient, { id: patientId }, doctor)) ?? refuse('patient_missing');
      const { matricule, updated_at: updatedAt } = card;
      const copy = await call.ask(syncPatient, {
        ...cardOf(card),
        birthDate: isBirthDate(card.birth_date) ? card.birth_date : undefined,
        matricule,
        updatedAt,
        spareStranger: !isCompared,
      });
      return { patientId: copy?.id ?? refuse('patient_number_taken') };
    },
  }),
};

async function comparePractice(call: Call) {
  const { answers, failed } = await call.ofPractice(summarizePatients, {});
  const names = Object.fromEntries(answers.map(({ doctor }) => [doctor, getDoctorName(doctor) ?? doctor]));
  return { ...(await comparison.keep(answers, names)), failed };
}
