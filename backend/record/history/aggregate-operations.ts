import type { OfColleagues } from '#shared/records/aggregate.ts';
import * as field from '../../core/calls/fields.ts';
import { type Call, type Operation, operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { isAccessRefusal } from '../../core/refusal.ts';
import { listChronicTreatmentLists } from '../fixed-data/chronic-lists.ts';
import { listFixedData } from '../fixed-data/fixed-data.ts';
import { byMatricule, byPatient, invalidPatient } from '../inputs.ts';
import { originOf } from '../origin.ts';
import { doubtfulPatientIds, identityOf, patientIdsOf } from '../patient-store.ts';
import { getPatientAggregateFixedData, getPatientAggregateHistory } from './aggregate.ts';
import type { textTasks } from './texts.worker.ts';

const needs = 'patients.profile';
const texts = askWorker<typeof textTasks>('record-texts');

const identity = operation('GET patient-aggregate/identity/:patientId', {
  needs,
  input: byPatient,
  run: ({ patientId }, { db }) => identityOf(db, patientId),
});

const historyByMatricule = operation('GET patient-aggregate/history/by-matricule/:matricule', {
  needs,
  reads: 'record',
  input: byMatricule,
  run: (patient, { db }) => getPatientAggregateHistory(db, patientIdsOf(db, patient), { withInvoices: true }),
});

const fixedDataByMatricule = operation('GET patient-aggregate/fixed-data/by-matricule/:matricule', {
  needs,
  reads: 'fixedData',
  input: byMatricule,
  run(patient, { db }) {
    const ids = patientIdsOf(db, patient);
    return { fixedData: listFixedData(db, ids), chronicTreatmentLists: listChronicTreatmentLists(db, ids) };
  },
});

const query = { query: field.shortText };
const documentTextsByMatricule = operation('GET patient-aggregate/document-texts/by-matricule/:matricule', {
  needs,
  reads: 'record',
  input: { ...byMatricule, ...query },
  run: ({ query, ...patient }, { db }) => texts.find(db.file, patientIdsOf(db, patient), query),
});

const doubtfulCardsByMatricule = operation('GET patient-aggregate/doubtful-cards/:matricule', {
  needs,
  reads: 'patients',
  input: byMatricule,
  run: (patient, { db }) => ({ patientIds: doubtfulPatientIds(db, patient) }),
});

export const aggregateOperations = {
  'get-patient-aggregate-history': operation('GET patient-aggregate/history/:patientId', {
    needs,
    reads: ['record', 'recordTypes'],
    refusals: invalidPatient,
    input: byPatient,
    run: ({ patientId }, { db }) => getPatientAggregateHistory(db, [patientId]),
  }),
  'get-patient-aggregate-fixed-data': operation('GET patient-aggregate/fixed-data/:patientId', {
    needs,
    // Saving a consultation deletes the drafts that other workstations still show. And a number that is filled in on a card
    // brings what colleagues note under it.
    reads: ['fixedData', 'record', 'recordTypes', 'patients'],
    others: true,
    refusals: invalidPatient,
    input: byPatient,
    run: ({ patientId }, call) => getPatientAggregateFixedData(call, patientId),
  }),
  'get-patient-aggregate-identity': identity,
  'get-patient-aggregate-history-by-matricule': historyByMatricule,
  'get-patient-aggregate-fixed-data-by-matricule': fixedDataByMatricule,

  /** Searches the texts that were read from documents. They are large, so the history comes without them. */
  'find-document-texts': operation('GET patient-aggregate/document-texts/:patientId', {
    needs,
    reads: 'record',
    input: { ...byPatient, ...query },
    run: ({ patientId, query }, { db }) => texts.find(db.file, [patientId], query),
  }),
  'find-document-texts-by-matricule': documentTextsByMatricule,
  'find-colleagues-document-texts': operation('desktop', {
    needs: 'delegated',
    reads: 'record',
    input: { ...byPatient, ...query },
    async run({ patientId, query }, call) {
      const patient = await call.ask(identity, { patientId });
      if (!patient) return { colleagues: [], failed: [] };
      const { answers, failed } = await call.ofPractice(
        documentTextsByMatricule,
        { ...patient, query },
        { colleaguesOnly: true },
      );
      return {
        colleagues: answers.map(({ doctor, answer }) => ({ doctorCode: doctor, texts: answer })),
        failed: failed.filter((each) => !isAccessRefusal(each)).map(({ doctor }) => originOf(doctor)),
      };
    },
  }),

  'get-doubtful-cards-by-matricule': doubtfulCardsByMatricule,
  /** The colleagues' cards that may be the same person's. Their records are shown once somebody has said so. */
  'get-doubtful-colleague-cards': operation('desktop', {
    needs: 'delegated',
    reads: 'patients',
    input: byPatient,
    run: ({ patientId }, call) => askColleagues(call, patientId, doubtfulCardsByMatricule),
  }),
  /** Each colleague's history of the same person, with its origin. */
  'get-colleagues-history': operation('desktop', {
    needs: 'delegated',
    reads: ['record', 'patients'],
    input: byPatient,
    run: ({ patientId }, call) => askColleagues(call, patientId, historyByMatricule),
  }),
  /** Each colleague's fixed texts and chronic lists. The texts of the patient's home doctor are among them. */
  'get-colleagues-fixed-data': operation('desktop', {
    needs: 'delegated',
    reads: ['fixedData', 'patients'],
    input: {
      ...byPatient,
      /** For what is shown later: somebody slow may still answer. */
      waitsForAll: field.flag.optional(),
    },
    run: ({ patientId, waitsForAll }, call) =>
      askColleagues(call, patientId, fixedDataByMatricule, {
        patienceMs: waitsForAll ? undefined : PATIENCE_MS,
      }),
  }),
};

/** The allergies that the others note don't wait longer for a colleague whose computer sleeps. */
const PATIENCE_MS = 5_000;

/** Runs on the user's own computer, so that a client reaches each colleague at that colleague's practice server. */
export async function askColleagues<Answer>(
  call: Call,
  patientId: number,
  read: Operation<typeof byMatricule, Answer>,
  { patienceMs }: { patienceMs?: number } = {},
): Promise<OfColleagues<Answer> & { matricule: string | null }> {
  const patient = await call.ask(identity, { patientId });
  if (!patient) return { matricule: null, colleagues: [], failed: [], isRestricted: false };
  const { answers, failed } = await call.ofPractice(read, patient, { colleaguesOnly: true, patienceMs });
  return {
    matricule: patient.matricule,
    colleagues: answers
      .map(({ doctor, answer }) => ({ ...answer, ...originOf(doctor) }))
      .sort((one, other) => one.doctorName.localeCompare(other.doctorName)),
    failed: failed
      .filter((each) => !isAccessRefusal(each))
      .map(({ doctor, code }) => ({ ...originOf(doctor), code })),
    isRestricted: failed.some(isAccessRefusal),
  };
}
