/*
 * Stores, prints and sends the summaries of adult patients. The operations in `stored` work on the
 * practice's database; the two that send ask `prepare-adult-patient-summary` for PDF, digest and
 * card data, and pass these to `sendSummary`. Download and sending both print through
 * `generateAnnotatedPDF`, so they show the same values in the same way. A save that names its base
 * is merged with what has been stored meanwhile.
 */
import { z } from 'zod';
import { type MergeField, mergeLists } from '#shared/changes.ts';
import { parseMoment, printedDay } from '#shared/dates.ts';
import type { SummaryForm } from '#shared/esante/summary/fields.ts';
import { keepNewLines } from '#shared/esante/summary/merge.ts';
import { summaryValues } from '#shared/esante/summary/values.ts';
import { asObject, canonicalJson } from '#shared/json.ts';
import { file } from '../../core/calls/bytes.ts';
import { editInput, mergeEdit } from '../../core/calls/edit.ts';
import { day, listOf, rowId, shortText } from '../../core/calls/fields.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { Database } from '../../core/database.ts';
import { type Call, operation } from '../../core/operation.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { convertToPdfA1b } from '../../documents/documents.ts';
import { readCard, shownRow } from '../../patients/patients.ts';
import { failureText } from '../failure-text.ts';
import type { printTasks } from './print.worker.ts';
import {
  countSummariesSentUntil,
  deleteAdultPatientSummary,
  getAdultPatientSummary,
  listAdultPatientSummaries,
  saveAdultPatientSummary,
  updateAdultPatientSummarySentDate,
} from './store.ts';

const needs = 'patients.profile';
const patientId = { patientId: rowId };
const form = z.record(z.string(), z.unknown()) as unknown as z.ZodType<SummaryForm, SummaryForm>;
/** Its packages are large. */
const sending = () => import('./send.ts');
const print = askWorker<typeof printTasks>('esante-print');

/** The form as PDF/A-1b, with what tells it from another version. */
async function generateAnnotatedPDF(db: Database, id: number, data: SummaryForm) {
  // Both refusals come before the costly steps: without a patient's card or a doctor no PDF is
  // begun.
  const patient = shownRow(readCard(db, id) ?? refuse('patient_missing'));
  const doctor = getDoctorRow(db) ?? refuse('no_doctor');
  const values = summaryValues(data, { patient, doctor } as Parameters<typeof summaryValues>[1]);
  const title = 'Résumé patient adulte';
  // The digest is made from the printed values, not from the file's bytes. Two forms that differ
  // only in something that isn't printed therefore count as the same version.
  return {
    pdf: await convertToPdfA1b(await print.fillForm(values), { title }),
    digest: canonicalJson(values),
  };
}

/**
 * Turns a missing summary into a refusal, for the callers that can't go on without one.
 */
const storedForm = (db: Database, patientId: number): SummaryForm =>
  getAdultPatientSummary(db, patientId) ?? refuse('not_found');

/** Two windows may begin the same summary, each with its own time. Only the day is printed. */
const mergeField: MergeField = (field, versions) => {
  // A form begun at 2024-03-05T08:10 in one window and at 2024-03-05T08:12 in the other gives
  // 2024-03-05 twice, so the stored time stays and no conflict arises. Different days go the usual
  // way through `mergeLists`.
  const [theirs, mine] = [versions.theirs, versions.mine].map((date) => String(date ?? '').slice(0, 10));
  const isSameDay = field === 'data.establishmentDate' && theirs === mine;
  return isSameDay ? versions.theirs : mergeLists(field, versions);
};

const stored = {
  'get-adult-patient-summaries': operation('GET adult-patient-summaries', {
    needs,
    reads: ['summaries', 'patients'],
    // The list carries names and matricules beside the summaries, hence the two entries in
    // `reads`.
    run: (_, { db }) => listAdultPatientSummaries(db),
  }),
  'count-summaries-sent-until': operation('GET adult-patient-summaries/sent-until/:day', {
    needs,
    reads: 'summaries',
    input: { day },
    run: ({ day }, { db }) => countSummariesSentUntil(db, day),
  }),
  'get-adult-patient-summary': operation('GET adult-patient-summaries/:patientId', {
    needs,
    reads: 'summaries',
    input: patientId,
    run: ({ patientId }, { db }) => getAdultPatientSummary(db, patientId),
  }),
  'has-adult-patient-summary': operation('GET adult-patient-summaries/:patientId/exists', {
    needs,
    reads: 'summaries',
    input: patientId,
    run: ({ patientId }, { db }) => ({ exists: getAdultPatientSummary(db, patientId) !== null }),
  }),
  'save-adult-patient-summary': operation('PUT adult-patient-summaries/:patientId', {
    needs,
    input: { ...patientId, data: form, ...editInput },
    // Reading, merging and saving share one transaction, so no other save can slip in between and
    // be lost.
    run: ({ patientId, data, base }, call) =>
      call.db.transaction(() => {
        if (!readCard(call.db, patientId)) refuse('patient_missing');
        // A patient without a summary is merged against an empty form.
        const present = getAdultPatientSummary(call.db, patientId) ?? {};
        // Without a base there is nothing to compare with, so the given form replaces the stored
        // one as a whole.
        if (!base) return saveAdultPatientSummary(call, patientId, data);
        // Both sides come back adjusted, so the merge below must use `stored` and `edit` rather
        // than `present` and `data`.
        const { stored, edit } = keepNewLines(present, { edit: data, start: asObject(base.data) });
        const merged = mergeEdit({ data: stored }, { data: edit, base }, mergeField).data;
        // If the merge yields no form, the stored one is written again.
        saveAdultPatientSummary(call, patientId, merged ?? stored);
      }),
  }),
  'delete-adult-patient-summary': operation('DELETE adult-patient-summaries/:patientId', {
    needs,
    input: patientId,
    run: ({ patientId }, call) => deleteAdultPatientSummary(call, patientId),
  }),
  'update-adult-patient-summary-sent-date': operation('PUT adult-patient-summaries/:id/sent-date', {
    needs,
    input: { id: rowId },
    run: ({ id }, call) => updateAdultPatientSummarySentDate(call, id),
  }),
  'download-adult-patient-summary': operation('GET adult-patient-summaries/:patientId/download', {
    needs,
    input: patientId,
    async run({ patientId }, { db }) {
      // Prints the stored form only; changes still open in a window don't appear.
      const { pdf } = await generateAnnotatedPDF(db, patientId, storedForm(db, patientId));
      const name = `adult-patient-summary-${patientId}.pdf`;
      return file(pdf, { type: 'application/pdf', name, download: true });
    },
  }),
  /** The list may hold thousands of people: more than fits into an address, so a window asks for it by `upload`. */
  'print-adult-patient-summaries': operation('POST adult-patient-summaries/list/print', {
    needs,
    upload: { maxBytes: 0, isOptional: true },
    input: { patientIds: listOf(rowId) },
    async run({ patientIds }, { db }) {
      const rows = new Map(listAdultPatientSummaries(db).map((row) => [row.patient_id, row]));
      // The print follows the order of the ids, not that of the database. For 3, 9 and 1, where 9
      // has no summary, it lists 3 and then 1.
      const listed = patientIds.flatMap((id) => {
        const row = rows.get(id);
        if (!row) return [];
        const { surname, name, matricule, sent_to_esante_at: sent } = row;
        // A summary never sent, or one whose date can't be read, shows a hyphen.
        const sentOn = (parseMoment(sent) && printedDay(sent)) || '-';
        return [{ surname, name, matricule: String(matricule ?? ''), sentOn }];
      });
      return file(await print.printList(listed), {
        type: 'application/pdf',
        name: `all-adult-patient-summaries-${Date.now()}.pdf`,
      });
    },
  }),
  /** What a sending needs of the practice's data. */
  'prepare-adult-patient-summary': operation('POST adult-patient-summaries/:patientId/prepared', {
    needs,
    input: { ...patientId, data: form.optional() },
    async run({ patientId, data }, { db }) {
      // A form given with the call goes before the stored one and isn't saved by this. Without
      // either the call is refused as `not_found`.
      const { pdf, digest } = await generateAnnotatedPDF(db, patientId, data ?? storedForm(db, patientId));
      const card = readCard(db, patientId)!;
      // As base64 the PDF fits into one answer with the digest and the card.
      return { pdf: Buffer.from(pdf).toString('base64'), digest, card };
    },
  }),
};
/**
 * Derived from the operation itself, so a change to its answer reaches the code that sends.
 */
export type PreparedSummary = Awaited<ReturnType<(typeof stored)['prepare-adult-patient-summary']['run']>>;

/**
 * `stored` stays a constant of its own because the operations below refer to its entries when they
 * ask for the prepared summary.
 */
export const summaryOperations = {
  ...stored,
  /** Sends the stored summary with the card in this computer's reader. */
  'send-adult-patient-summary': operation('desktop', {
    needs,
    input: { ...patientId, samePerson: shortText.optional() },
    run: async ({ patientId, samePerson }, call) => {
      // Passes no form, so what goes out is the stored summary: a window has to save its changes
      // first.
      const prepared = await call.ask(stored['prepare-adult-patient-summary'], { patientId });
      await (await sending()).sendSummary(call, patientId, prepared, { samePerson });
    },
  }),
  /** For other programs: it uses the card in the server's own reader, and answers every failure in the same form. */
  'post-adult-patient-summary': operation('POST adult-patient-summaries/:patientId', {
    needs,
    seconds: 180,
    input: { ...patientId, data: form, pinCode: shortText.optional() },
    async run({ patientId, data, pinCode }, call: Call) {
      try {
        // Here the form comes with the call. It is printed and sent, but this operation doesn't
        // store it as the patient's summary.
        const prepared = await call.ask(stored['prepare-adult-patient-summary'], { patientId, data });
        // The PIN comes with the call, as do the metadata, which are read from the form itself.
        await (await sending()).sendSummary(call, patientId, prepared, {
          pin: pinCode,
          metadata: asObject(data.metadata),
        });
        return { success: true as const, message: 'Adult patient summary sent successfully!' };
      } catch (error) {
        // The error ends here and the caller gets an ordinary answer, so it has to be reported by
        // hand. `success` tells the two answers apart.
        reportError(error, 'send-adult-patient-summary', call.doctor);
        return { success: false as const, error: failureText(error) };
      }
    },
  }),
};
