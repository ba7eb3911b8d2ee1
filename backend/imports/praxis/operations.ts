/*
 * Pairs the two sides of a choice: each fixed field of the staged export with its count of filled
 * cards, and the id and name of each type in one doctor's database.
 */
import { doctorCode } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { getFixedDataTypes } from '../../record/record.ts';
import { requireImportRights } from '../rights.ts';
import { stagedExport } from '../staging/staging.ts';
import { countFilled } from './fixed-data.ts';
import { fixedFields } from './layout.ts';

export const praxisOperations = {
  /** The permanent texts of the export's cards, and the doctor's types that can receive them. */
  'get-praxis-card-texts': operation('computer', {
    needs: 'first-start',
    reads: 'imports',
    input: { of: doctorCode },
    async run({ of }, call) {
      // Awaited first: a rejection here ends the run before the export or the doctor's database is
      // read.
      await requireImportRights(call, [of]);
      // Takes no doctor: `of` decides the rights and the types, while the counts cover the staged
      // export whoever is asked for.
      const { db } = stagedExport();
      return {
        fields: fixedFields.map((field) => ({ ...field, cards: countFilled(db, field) })),
        types: getFixedDataTypes(databaseOf(of)).map(({ id, name }) => ({ id, name })),
      };
    },
  }),
};
