/*
 * Offers the chronic treatment lists as operations, while the reading and writing is done in
 * `chronic-lists.ts`. Requests by patient id go straight there. Those with a matricule first find
 * the card in this database, and their writes drop the medication ids. The two desktop operations
 * pass the request on to a colleague through `call.ask`, where the same update or delete runs in
 * his database.
 */
import { z } from 'zod';
import { editInput } from '../../core/calls/edit.ts';
import * as field from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { atColleague, byMatricule, byPatient, medicationBlock, optionalText } from '../inputs.ts';
import { patientIdsOf, requirePatientOf } from '../patient-store.ts';
import {
  type ChronicListBody,
  createChronicTreatmentList,
  deleteChronicTreatmentList,
  listChronicTreatmentListHistory,
  listChronicTreatmentLists,
  saveChronicTreatmentList,
} from './chronic-lists.ts';

const needs = 'patients.profile';

const body = {
  name: optionalText,
  blocks: z.array(medicationBlock).optional(),
  texts: z.array(z.string()).optional(),
};

/** A request that names a matricule comes from a colleague, whose medication ids mean other medicines here. */
const withoutMedicationIds = (list: ChronicListBody): ChronicListBody => ({
  ...list,
  blocks: list.blocks?.map((each) => ({ ...each, medicationId: null })),
});

const updateList = operation('PUT chronic-treatment-lists/:id', {
  needs,
  input: { id: field.rowId, matricule: optionalText, ...body, ...editInput },
  // With a matricule, the list must be on that person's card: an id that belongs to another
  // patient here is refused with `chronic_list_missing`. Passing the patient also makes a merge
  // read the stored blocks in their form for another database, so that they compare with what the
  // colleague sent.
  run: ({ id, matricule, ...list }, call) =>
    matricule
      ? saveChronicTreatmentList(
          call,
          id,
          withoutMedicationIds(list),
          requirePatientOf(call.db, { matricule }),
        )
      : saveChronicTreatmentList(call, id, list),
});

const deleteList = operation('DELETE chronic-treatment-lists/:id', {
  needs,
  input: { id: field.rowId, matricule: optionalText },
  // Without a matricule the patient stays undefined, and the list is then found by its id alone.
  run: ({ id, matricule }, call) =>
    deleteChronicTreatmentList(call, id, matricule ? requirePatientOf(call.db, { matricule }) : undefined),
});

const chronicListsByMatricule = operation('GET chronic-treatment-lists/by-matricule/:matricule', {
  needs,
  reads: 'fixedData',
  input: byMatricule,
  run: (identity, { db }) => listChronicTreatmentLists(db, patientIdsOf(db, identity)),
});

/**
 * The matricule is required here though `updateList` and `deleteList` leave it optional: without
 * it the colleague's side would skip the card check and keep medication ids from this database.
 */
const ofColleague = { ...atColleague, matricule: field.filled };

export const chronicListOperations = {
  'get-chronic-treatment-lists': operation('GET chronic-treatment-lists/patient/:patientId', {
    needs,
    reads: 'fixedData',
    input: byPatient,
    run: ({ patientId }, { db }) => listChronicTreatmentLists(db, [patientId]),
  }),
  'get-chronic-treatment-lists-by-matricule': chronicListsByMatricule,
  'get-chronic-treatment-list-history': operation('GET chronic-treatment-lists/history/patient/:patientId', {
    needs,
    reads: 'fixedData',
    input: byPatient,
    run: ({ patientId }, { db }) => listChronicTreatmentListHistory(db, patientId),
  }),
  'create-chronic-treatment-list': operation('POST chronic-treatment-lists/patient/:patientId', {
    needs,
    once: true,
    status: 201,
    input: { ...byPatient, ...body },
    run: ({ patientId, ...list }, call) => call.once(() => createChronicTreatmentList(call, patientId, list)),
  }),
  'create-chronic-treatment-list-by-matricule': operation(
    'POST chronic-treatment-lists/by-matricule/:matricule',
    {
      needs,
      once: true,
      status: 201,
      input: { ...byMatricule, ...body },
      // The input still carries the matricule, which does no harm, since creating a list reads
      // only the name, blocks and texts.
      run: (input, call) =>
        call.once(() =>
          createChronicTreatmentList(call, requirePatientOf(call.db, input), withoutMedicationIds(input)),
        ),
    },
  ),
  'update-chronic-treatment-list': updateList,
  'delete-chronic-treatment-list': deleteList,

  'update-chronic-treatment-list-for-doctor': operation('desktop', {
    needs: 'delegated',
    input: { ...ofColleague, id: field.rowId, ...body, ...editInput },
    // `doctorCode` only says whom to ask. The rest, matricule included, becomes the input of
    // `updateList`, and `id` is the list's id in the colleague's database.
    run: ({ doctorCode, ...list }, call) => call.ask(updateList, list, doctorCode),
  }),
  'delete-chronic-treatment-list-for-doctor': operation('desktop', {
    needs: 'delegated',
    input: { ...ofColleague, id: field.rowId },
    run: ({ doctorCode, ...list }, call) => call.ask(deleteList, list, doctorCode),
  }),
};
