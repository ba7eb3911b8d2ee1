import { z } from 'zod';
import { doctorCode, filled, flag, listOf, oneOf, rowId, shortText, whole } from '../../core/calls/fields.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import { type Call, operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { isAccessRefusal, refuse } from '../../core/refusal.ts';
import { cardEdit, cardOf } from '../cards/card.ts';
import {
  isBirthDate,
  keepSamePersonAnswer,
  patientUsage,
  readPatient,
  takePatient,
  usageReads,
} from '../cards/operations.ts';
import { searchPatients, summarizePatients } from '../search/operations.ts';
import { mergeFoundPatients } from '../search/practice-search.ts';
import type { comparisonTasks } from './comparison.worker.ts';
import { comparisonOrders } from './comparison-cache.ts';

/** Whoever types goes on typing after that many. */
const MOST_FOUND = 25;

/** Somebody who searches has a patient in front of him. The list names the colleagues who haven't answered. */
const PATIENCE_MS = 2_500;

const comparison = askWorker<typeof comparisonTasks>('patients-comparison');

/** These span all doctors of the practice, wherever their data are. */
export const practiceOperations = {
  'search-practice-patients': operation('desktop', {
    needs: 'delegated',
    reads: 'patients',
    input: {
      q: shortText.default(''),
      /** For a program that goes by the result: somebody else may be the one whom it looks for. */
      waitsForAll: flag.optional(),
    },
    run: async ({ q, waitsForAll }, call) => {
      const { answers, failed } = await call.ofPractice(
        searchPatients,
        { q, limit: MOST_FOUND },
        { patienceMs: waitsForAll ? undefined : PATIENCE_MS },
      );
      return {
        persons: mergeFoundPatients(answers, call.doctorIfAny, call.language),
        failed: failed.filter((each) => !isAccessRefusal(each)),
        /** A doctor may have further patients whom the text fits. */
        isCut: answers.some(({ answer }) => answer.length >= MOST_FOUND),
      };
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
          const doctorName = getDoctorName(doctor) ?? doctorCode;
          return { doctorCode, doctorName, patientId: id, card, usage };
        }),
      ),
  }),
  /**
   * Copies a colleague's card to the calling doctor: what his own card of the person lacks or has of an earlier day, and
   * every filled field if the user has chosen that card. Returns its id there.
   */
  'bring-patient': operation('desktop', {
    needs: 'delegated',
    input: { fromDoctor: doctorCode, patientId: rowId, isChosen: flag.optional() },
    run: async ({ fromDoctor, patientId, isChosen }, call) => {
      if (fromDoctor === call.doctor) return { patientId };
      const card = (await call.ask(readPatient, { id: patientId }, fromDoctor)) ?? refuse('patient_missing');
      const { uuid, matricule, updated_at: updatedAt, edited_at: editedAt } = card;
      const stored = cardOf({ ...card, ...card.stored });
      const birthDate = isBirthDate(stored.birthDate) ? stored.birthDate : undefined;
      return call.ask(takePatient, {
        ...{ ...stored, uuid, birthDate, matricule, updatedAt, editedAt, isChosen },
      });
    },
  }),
  /** Keeps at both doctors whether a card of the calling one and a colleague's are the same person's. */
  'answer-same-person': operation('desktop', {
    needs: 'delegated',
    input: {
      patientId: rowId,
      other: z.object({ doctorCode, patientId: rowId }),
      isSame: flag,
      isChangeCopied: flag.optional(),
      edit: cardEdit.optional(),
    },
    run: async ({ patientId, other, isSame, isChangeCopied, edit }, call) => {
      const [own, theirs] = await Promise.all([
        call.ask(readPatient, { id: patientId }),
        call.ask(readPatient, { id: other.patientId }, other.doctorCode),
      ]);
      if (!own?.uuid || !theirs?.uuid) return refuse('patient_missing');
      // The colleague's first: the change that is then copied to him goes by his answers.
      const answer = { id: other.patientId, uuid: own.uuid, isSame };
      await call.ask(keepSamePersonAnswer, answer, other.doctorCode);
      const { uuid, matricule } = theirs;
      await call.ask(keepSamePersonAnswer, {
        ...{ id: patientId, uuid, isSame, isChangeCopied, edit, matricule },
      });
    },
  }),
};

async function comparePractice(call: Call) {
  const { answers, failed } = await call.ofPractice(summarizePatients, {});
  const names = Object.fromEntries(answers.map(({ doctor }) => [doctor, getDoctorName(doctor) ?? doctor]));
  return {
    ...(await comparison.keep(answers, names)),
    failed: failed.filter((each) => !isAccessRefusal(each)),
  };
}
