/*
 * Gathers the module's operations into one table and defines those that only read for display.
 * These take checked input, query through the call's db and put records and people together into
 * one answer. Opening a file has one step more: a reply is first traced back to the billing file
 * that it answers, and the memos are looked up by that file. Prescriptions, sessions, memos,
 * printing and the exchange bring their own tables, which are merged at the end.
 */
import { listOf, rowId, shortText } from '../core/calls/fields.ts';
import { sql } from '../core/database.ts';
import { searchPatientCards } from '../patients/patients.ts';
import { getCnsAddresses } from '../printing/printing.ts';
import { healthNetConfig } from './config.ts';
import { courseOperations } from './courses/operations.ts';
import { hasLeft } from './exchange/file-memos.ts';
import { exchangeOperations } from './exchange/operations.ts';
import { healthNetOperation, refuseHealthNet } from './healthnet-operation.ts';
import { memoOperations } from './memos/operations.ts';
import { printOperations } from './print/operations.ts';
import { queryCnsFiles } from './records/files.ts';
import { queryCnsMemos } from './records/memos.ts';
import { queryCnsOrdonnances } from './records/ordonnances.ts';
import { activeProblemsOf, healthNetOverview, loadHealthNetPatient } from './records/overview.ts';
import { loadPatientsById } from './records/people.ts';
import { listPrescribers } from './records/prescribers.ts';
import { sessionOperations } from './sessions/operations.ts';
import { visitMarkOperations } from './sessions/visit-marks.ts';

/**
 * Shared by the calls that load whole patients or files. A single patient adds fixedData to it,
 * and that call alone also returns the active problems.
 */
const reads = ['healthnet', 'patients', 'invoices', 'record'] as const;

const readOperations = {
  /** The rules of the profession, and where the CNS's forms and people are found. */
  'get-healthnet-config': healthNetOperation('config', {
    needs: 'user',
    run: () => ({ config: healthNetConfig(), addresses: healthNetAddresses() }),
  }),
  'get-healthnet-patient': healthNetOperation('patient', {
    reads: [...reads, 'fixedData'],
    input: { patientId: rowId },
    // The problems are added after the spread, so they would replace a field of that name in the
    // loaded patient. They need the whole call, not only its db.
    run: ({ patientId }, call) => ({
      ...loadHealthNetPatient(call.db, patientId),
      problems: activeProblemsOf(call, patientId),
    }),
  }),
  /** The same for the patients of a day, by their ids. */
  'get-healthnet-patients': healthNetOperation('patients', {
    reads,
    input: { patientIds: listOf(rowId, 1000) },
    // Keyed by patient id, so an id that is sent twice ends up as one entry. Each patient is
    // loaded on its own, which makes the work grow with the length of the list.
    run: ({ patientIds }, { db }) =>
      Object.fromEntries(patientIds.map((patientId) => [patientId, loadHealthNetPatient(db, patientId)])),
  }),
  'search-healthnet-patients': healthNetOperation('patient-search', {
    reads: 'patients',
    input: { query: shortText },
    run: ({ query }, { db }) => searchPatientCards(db, query).map(({ id, value }) => ({ id, label: value })),
  }),
  /** The prescriptions of all patients, without what was billed. */
  'get-healthnet-courses': healthNetOperation('ordonnances', {
    reads: ['healthnet', 'patients'],
    run(_, { db }) {
      const ordonnances = queryCnsOrdonnances(db);
      // Only people named by a prescription are loaded. An id occurs here as often as the patient
      // has prescriptions.
      const patientIds = ordonnances.map(({ patientId }) => patientId);
      return { ordonnances, patients: loadPatientsById(db, patientIds) };
    },
  }),
  'get-healthnet-overview': healthNetOperation('overview', {
    reads,
    seconds: 120,
    run: (_, { db }) => healthNetOverview(db),
  }),
  'get-healthnet-prescribers': healthNetOperation('prescribers', {
    reads: 'healthnet',
    run: (_, { db }) => listPrescribers(db),
  }),
  'get-healthnet-file': healthNetOperation('file-detail', {
    reads,
    input: { fileId: rowId },
    run({ fileId: chosen }, { db }) {
      // A reply holds no memos: show the billing file that it answers.
      const answered = db.value<number>`
        SELECT fac.id FROM cns_files AS reply JOIN cns_files AS fac ON fac.reference = reply.reference
        WHERE reply.id = ${chosen} AND reply.kind = 'RETFAC'
          AND fac.kind = 'FAC' AND fac.direction = 'up' AND ${hasLeft} ORDER BY fac.id DESC`;
      // If reply 12 and billing file 9 share a reference, opening 12 shows 9. Opening 9 itself
      // finds nothing above, as it is no reply, and stays 9. A reply without a matching file is
      // shown as itself. Where several files match, the order puts the newest first.
      const fileId = answered ?? chosen;
      // The default is evaluated only when the query finds no file, so an unknown id is refused
      // before any memos are read.
      const [file = refuseHealthNet('notFound')] = queryCnsFiles(db, sql`file.id = ${fileId}`);
      // Either column is enough: a memo that names this file only as the one that rejected it is
      // still listed with it.
      const memos = queryCnsMemos(db, sql`(file_id = ${fileId} OR rejected_file_id = ${fileId})`);
      return {
        file,
        memos,
        patients: loadPatientsById(
          db,
          memos.map(({ patientId }) => patientId),
        ),
      };
    },
  }),
};

/** Until they are entered, the links lead to the CNS's site, and nobody is named. */
function healthNetAddresses() {
  const { web, healthNet } = getCnsAddresses();
  const links = { servicesForm: web, vpn: web, accessForm: web };
  // The order matters: the defaults come first, so that entered addresses replace them and only
  // the missing ones keep the general link or the empty name.
  return { ...links, accessContact: '', billingContact: '', ...healthNet };
}

/**
 * A key in a later table silently replaces the same key in an earlier one, so operation names have
 * to be unique across all of these.
 */
export const healthNetOperations = {
  ...readOperations,
  ...courseOperations,
  ...sessionOperations,
  ...memoOperations,
  ...visitMarkOperations,
  ...printOperations,
  ...exchangeOperations,
};
