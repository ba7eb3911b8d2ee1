/*
 * Offers reading, saving and restoring of a patient's fixed data, and the upkeep of its types. A
 * patient's texts may have their home in a colleague's database, so saves and restores for a
 * patient first look up that home. Types that are kept here are written to the caller's own card,
 * the others at the home. Writing at a colleague goes through `writeAtHome`, which waits for a
 * running import, so these paths are asynchronous.
 */
import { z } from 'zod';
import type { FixedDataSaveItem, FixedDataSaveResult } from '#shared/records/fixed-data.ts';
import * as field from '../../core/calls/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { runWrite } from '../../db/hold-writes.ts';
import { atColleague, badRequest, byMatricule, byPatient, invalidPatient, optionalText } from '../inputs.ts';
import { patientIdsOf, requirePatientOf } from '../patient-store.ts';
import { renameTypes } from '../type-names.ts';
import {
  getFixedDataTypes,
  listFixedData,
  restoreFixedDataVersion,
  saveFixedDataWithConflicts,
  updateFixedDataTypes,
} from './fixed-data.ts';
import { type FixedDataHome, findFixedDataHome } from './home.ts';
import { findFixedDataIncidents } from './incidents.ts';
import { listKeepers } from './keepers.ts';
import { listSharedFixedData, listSharedHistory, saveKeptHere, typesKeptHere } from './own-types.ts';

const needs = 'patients.profile';

/**
 * Both base fields end up as one `base_text`. The shown text only steps in when `base_text` is
 * missing: `{ base_shown_text: 'a' }` gives `base_text: 'a'`, while a `base_text` that is sent
 * wins, and `base_shown_text` is dropped either way.
 */
const saveItem = z
  .object({
    fixed_data_type_id: field.rowId,
    text: optionalText,
    base_text: optionalText,
    base_shown_text: optionalText,
  })
  .transform(
    ({ base_shown_text, base_text = base_shown_text, ...item }): FixedDataSaveItem => ({
      ...item,
      base_text,
    }),
  );
/**
 * Takes an array or an object of items, whose keys are dropped: `{ "0": a, "1": b }` becomes `[a,
 * b]`. Missing data counts as an empty list.
 */
const saveItems = z
  .union([z.array(saveItem), z.record(z.string(), saveItem).transform((items) => Object.values(items))])
  .default([]);

const fixedDataByPatient = operation('GET fixed-data/patient-id/:patientId', {
  needs,
  executors: true,
  reads: 'fixedData',
  others: true,
  refusals: invalidPatient,
  input: byPatient,
  run: ({ patientId }, call) =>
    listSharedFixedData(ownCard(call, patientId), findFixedDataHome(call, patientId)),
});

/**
 * Gives the caller's own card the same shape as a home, so that functions which compare or join
 * the two take both alike.
 */
const ownCard = ({ doctor, db }: Call, patientId: number): FixedDataHome => ({ doctor, db, patientId });

/** Writes at a colleague who is the patient's home, once no import holds his database. */
const writeAtHome = <Result>(
  call: Call,
  ownId: number,
  write: (home: FixedDataHome) => Result,
): Promise<Result> =>
  runWrite({ name: 'PUT fixed-data', doctor: findFixedDataHome(call, ownId).doctor }, async () =>
    // The import may have moved the texts.
    write(findFixedDataHome(call, ownId)),
  );

/**
 * Splits a save between the patient's home and the caller's own card, and returns the conflicts of
 * both. The home is written first and awaited: if that fails, the items kept here are not written
 * either. The two writes share no transaction, so a failure in the second leaves the first in
 * place.
 */
async function saveAtHome(
  call: Call,
  ownId: number,
  data: FixedDataSaveItem[],
): Promise<FixedDataSaveResult> {
  const home = findFixedDataHome(call, ownId);
  // When the home is the caller's own database, everything is saved there at once, with no split
  // and no waiting for an import.
  if (home.doctor === call.doctor) return saveFixedDataWithConflicts(call, home.patientId, data);
  const own = ownCard(call, ownId);
  const kept = typesKeptHere(own, home);
  // The order `[true, false]` must match `[here, there]`. With items of types 1, 2 and 3 and only
  // type 2 kept here, `here` gets 2 and `there` gets 1 and 3.
  const [here, there] = [true, false].map((isHere) =>
    data.filter((item) => kept.includes(item.fixed_data_type_id) === isHere),
  ) as [FixedDataSaveItem[], FixedDataSaveItem[]];
  // With nothing for the home, the colleague's database is left alone, and a save of types kept
  // here needn't wait for its import.
  const saved = there.length
    ? await writeAtHome(call, ownId, (home) => saveFixedDataWithConflicts(home, home.patientId, there))
    : null;
  const conflicts = here.length ? saveKeptHere(own, home, here).conflicts : [];
  return { success: true, conflicts: [...(saved?.conflicts ?? []), ...conflicts] };
}

export const saveFixedData = operation('PUT fixed-data/patient-id/:patientId', {
  needs,
  others: 'asked',
  refusals: invalidPatient,
  input: { ...byPatient, data: saveItems },
  run: ({ patientId, data }, call): Promise<FixedDataSaveResult> => saveAtHome(call, patientId, data),
});

const saveByMatricule = operation('PUT fixed-data/patient/:matricule', {
  needs,
  others: 'asked',
  input: { ...byMatricule, data: saveItems },
  run: (input, call) => saveAtHome(call, requirePatientOf(call.db, input), input.data),
});

const fixedDataByMatricule = operation('GET fixed-data/patient/:matricule', {
  needs,
  reads: 'fixedData',
  input: byMatricule,
  // Reads only the cards in this database. Unlike the read by patient id, it doesn't look for a
  // home elsewhere.
  run: (identity, { db }) => listFixedData(db, patientIdsOf(db, identity)),
});

type Restored = ReturnType<typeof restoreFixedDataVersion>;

/**
 * A history id counts only within one database, so the same number may be a different entry at the
 * home. The type tells which history is meant: one that is kept here is restored on the caller's
 * own card, anything else at the home.
 */
async function restoreAtHome(
  call: Call,
  historyId: number,
  ownId: number,
  typeId: number | undefined,
): Promise<Restored> {
  const home = findFixedDataHome(call, ownId);
  if (home.doctor === call.doctor) return restoreFixedDataVersion(call, historyId, home.patientId);
  if (typeId && typesKeptHere(ownCard(call, ownId), home).includes(typeId))
    return restoreFixedDataVersion(call, historyId, ownId);
  return writeAtHome(call, ownId, (home) => restoreFixedDataVersion(home, historyId, home.patientId));
}

const restore = operation('POST fixed-data/restore', {
  needs,
  others: 'asked',
  refusals: badRequest('historyId is required'),
  /** Without `typeId`, the entry is one of the patient's home. */
  input: { historyId: field.rowId, patientId: field.rowId.nullish(), typeId: field.rowId.optional() },
  // Without a patient no home can be looked up, so the entry is taken from the caller's own
  // database.
  run: async ({ historyId, patientId, typeId }, call): Promise<Restored> =>
    patientId ? restoreAtHome(call, historyId, patientId, typeId) : restoreFixedDataVersion(call, historyId),
});

export const fixedDataOperations = {
  'get-fixed-data-by-patient-id': fixedDataByPatient,
  'get-fixed-data-by-matricule': fixedDataByMatricule,
  'get-fixed-data-history': operation('GET fixed-data/history/patient/:patientId', {
    needs,
    reads: 'fixedData',
    others: true,
    refusals: invalidPatient,
    input: byPatient,
    run: ({ patientId }, call) =>
      listSharedHistory(ownCard(call, patientId), findFixedDataHome(call, patientId)),
  }),
  'save-fixed-data-by-patient-id': saveFixedData,
  'save-fixed-data-by-matricule': saveByMatricule,
  /** `patientId` is the patient's id in the colleague's database. */
  'save-colleague-fixed-data': operation('desktop', {
    needs: 'delegated',
    input: { ...atColleague, patientId: field.rowId.nullish(), matricule: optionalText, data: saveItems },
    run({ doctorCode, patientId, matricule, data }, call) {
      // The id wins if both are given, and the matricule is then not sent on.
      if (patientId) return call.ask(saveFixedData, { patientId, data }, doctorCode);
      // `refuse` ends the call, so below this line the matricule is a filled string.
      if (!matricule) refuse('invalid_input', { field: 'matricule' });
      return call.ask(saveByMatricule, { matricule, data }, doctorCode);
    },
  }),
  'restore-fixed-data': restore,

  /** Who gets the doctor's fixed texts and chronic lists if he is removed. */
  'get-fixed-data-keepers': operation('GET fixed-data/keepers', {
    needs: 'settings.access',
    reads: ['fixedData', 'patients'],
    others: true,
    run: (_, call) => listKeepers(call),
  }),

  'get-fixed-data-incident-report': operation('GET fixed-data/incident-report', {
    needs,
    reads: 'fixedData',
    run: (_, { db }) => findFixedDataIncidents(db),
  }),
  /** When the database was created, in UTC. A recent one can't have had the incident. */
  'get-first-migration-date': operation('GET settings/first-migration-date', {
    needs: 'user',
    run: (_, { db }) => db.value<string | null>`SELECT min(created_at) FROM migrations` ?? null,
  }),

  'get-fixed-data-types': operation('GET fixed-data/types', {
    needs: 'user',
    reads: 'recordTypes',
    run: (_, { db }) => getFixedDataTypes(db),
  }),
  'update-fixed-data-types': operation('PUT fixed-data/types', {
    needs: 'settings.access',
    input: {
      data: z.array(
        z.object({
          id: field.rowId.optional(),
          name: field.filled,
          position: field.whole.nullable(),
          is_active: field.flag.nullable(),
        }),
      ),
    },
    run({ data }, call) {
      updateFixedDataTypes(call, data);
      return { success: true };
    },
  }),
  'rename-fixed-data-types': renameTypes('PUT fixed-data/types/names', 'fixed_data_types'),
};
