import { withOwnCodes } from '#shared/billing/codes/code-tables.ts';
import type { Database } from '../../core/database.ts';
import { getCnsIndexes } from './cns-indexes.ts';
import { nomenclatureTables } from './nomenclature.ts';
import { listOwnCodes } from './own-codes.ts';

/** The official and the doctor's own acts by their code, and the indexes that price them. */
export const actPrices = (db: Database) => ({
  codes: withOwnCodes(nomenclatureTables()['cnsCodesIndexesByCode.json'], listOwnCodes(db)),
  indexes: getCnsIndexes(db),
});
