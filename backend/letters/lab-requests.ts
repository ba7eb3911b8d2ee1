/*
 * Stores lab requests, each as a row of analyses_list with its tests as rows of analyse_details,
 * and offers the operations that read and change them. Writes go through the shared prescription
 * store, which gets the request's head together with a function that writes its tests. Reads go
 * through one join that gives a row for each test, so a caller that needs whole requests has to
 * group the rows.
 */
import { z } from 'zod';
import { groupLabRequests, type LabTestPrescriptionRow } from '#shared/letters/lab-requests.ts';
import * as field from '../core/calls/fields.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import {
  draftsInput,
  headInput,
  issue,
  notUploaded,
  prescriptionStore,
  replaceLines,
} from '../prescriptions/prescriptions.ts';
import { byMatricule, byPatient, patientIdsOf } from '../record/record.ts';

const requests = prescriptionStore('analyses_list');
const details = { table: 'analyse_details', parentColumn: 'analyse_list_id', itemColumn: 'cns_code_id' };

/**
 * A block may come without a test. Null blocks store no line, so the tests [2, null, 1] are kept
 * as 2 and 1.
 */
const body = { ...headInput, analysesBlocks: field.listOf(z.object({ cnsCodeId: field.whole.nullish() })) };
type Body = z.output<z.ZodObject<typeof body>>;

/** The newest request first, its tests in the order of entry. A request without tests is left out. */
export const getAnalysesList = (db: Database, patientIds: readonly number[]): LabTestPrescriptionRow[] =>
  db.all`SELECT list.patient_id, analyse_list_id, list.created_at AS analyse_created_at,
      incident_number AS analyse_incident_number, incident_date AS analyse_incident_date, meta AS analyse_list_meta,
      uploaded_at, backend_prescription_id, line.id AS analyse_details_id, test.id AS code_id,
      coalesce(code, '') AS code, coalesce(label, '') AS label, printf('%s %s %s %s', code, label, info0, info1) AS "desc"
    FROM analyses_list AS list JOIN analyse_details AS line ON analyse_list_id = list.id
    LEFT JOIN cns_codes_official AS test ON test.id = cns_code_id
    WHERE list.patient_id IN ${sql.list(patientIds)} AND list.deleted_at IS NULL ORDER BY list.id DESC, line.id`;

/**
 * Passes the store a function instead of finished lines, because a new request's id is known only
 * after its row is inserted. The lines are replaced as a whole, so an update must send every test
 * that should remain. If a line can't be written, the head's change is undone too.
 */
const withTests = (db: Database, { analysesBlocks }: Body) => ({
  writeLines: (id: number) =>
    replaceLines(
      db,
      details,
      id,
      analysesBlocks.map(({ cnsCodeId }) => cnsCodeId),
    ),
});

/** Returns the new request's id. */
export const insertLabRequest = (here: DoctorData, patientId: number, request: Body): number =>
  requests.insert(here, patientId, request, withTests(here.db, request));

const needs = 'patients.profile';

export const labRequestOperations = {
  'get-analyses-list-by-patient-id': operation('GET analyses-list/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => getAnalysesList(db, [patientId]),
  }),
  'get-analyses-list-by-matricule': operation('GET analyses-list/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    // One identity can match several patient rows. Their requests come back in one list, sorted by
    // request id and not by patient.
    run: (identity, { db }) => getAnalysesList(db, patientIdsOf(db, identity)),
  }),
  'get-analyses-list-next-id': operation('GET analyses-list/next-id', {
    needs,
    reads: 'record',
    run: (_, { db }) => requests.nextId(db),
  }),
  'add-analyses': operation('POST analyses-list/patient/:patientId', {
    needs,
    once: true,
    status: 201,
    input: { ...byPatient, ...draftsInput, ...body },
    // The insert is passed as a function, so that `issue` runs it and builds the answer from the
    // new id, with both upload fields still null.
    run: (input, call) => issue(call, input, () => insertLabRequest(call, input.patientId, input)),
  }),
  'update-analyses': operation('PUT analyses-list/:id', {
    needs,
    input: { id: field.rowId, ...body },
    // Reads the request in the grouped form that clients see, by grouping all of the patient's
    // requests and picking one. The join leaves out a request that has no tests or is marked
    // deleted, so nothing is found for it, as for an unknown id.
    stored({ id }, { db }) {
      const request = requests.get(db, id);
      return (
        request && groupLabRequests(getAnalysesList(db, [request.patient_id])).find((each) => each.id === id)
      );
    },
    // The id only selects the row; the rest is the new content. Head fields that are left out keep
    // their values, such as an earlier remark, while the tests are always replaced.
    run({ id, ...request }, call) {
      requests.update(call, id, request, withTests(call.db, request));
      return notUploaded;
    },
  }),
  'delete-analyses-list': operation('DELETE analyses-list/:id', {
    needs,
    input: { id: field.rowId },
    run: ({ id }, call) => requests.remove(call, id),
  }),
};
