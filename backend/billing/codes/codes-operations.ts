import { z } from 'zod';
import { withOwnCodes, withOwnCodesByName } from '#shared/billing/codes/code-tables.ts';
import { cents, euros } from '#shared/money.ts';
import { filled, flag, listOf, rowId, whole } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { getCnsIndexes, setCnsIndex } from './cns-indexes.ts';
import { loadNomenclature, nomenclatureInUse, nomenclatureTables } from './nomenclature.ts';
import {
  addOwnCode,
  changeOwnCode,
  deleteCodeTemplate,
  deleteOwnCode,
  listCodeTemplates,
  listOwnCodes,
  saveCodeTemplate,
} from './own-codes.ts';

const ownCode = {
  code: filled,
  desc: filled,
  /** Its price in euros. */
  coefficient: z
    .string()
    .regex(/^\d{1,7}(,\d*)?$/)
    .transform((price) => euros(cents(price))),
  send_to_cns: flag.nullish().transform(Boolean),
};
const template = { name: filled, codes: z.string() };
const indexValue = z.object({ valid_from: z.string().trim(), cns_index: z.string().trim() });

/** Acts and their prices. */
export const codesOperations = {
  /** For prices: official acts and the doctor's own by their code. A failed read is an error, never an empty list. */
  'fetch-cns-codes-indexed-by-code-data': operation('GET json/cns-codes-indexed-by-code-data', {
    needs: 'nothing',
    reads: 'codes',
    run: (_, { db }) => withOwnCodes(nomenclatureTables()['cnsCodesIndexesByCode.json'], listOwnCodes(db)),
  }),
  /** For lists to choose from: the same under "code: label". */
  'fetch-cns-codes-indexed-data': operation('GET json/cns-codes-indexed-data', {
    needs: 'nothing',
    reads: 'codes',
    run: (_, { db }) => withOwnCodesByName(nomenclatureTables()['cnsCodesIndexes.json'], listOwnCodes(db)),
  }),
  'fetch-cns-codes-data': operation('GET json/cns-codes-data', {
    needs: 'nothing',
    reads: 'codes',
    run: () => nomenclatureTables()['cnsCodes.json'],
  }),
  /** The acts as the billing rules read them. */
  'fetch-cns-livre-bleu-data': operation('GET json/cns-livre-bleu', {
    needs: 'user',
    reads: 'codes',
    run: () => nomenclatureTables()['cnsLivreBleu.json'],
  }),

  /** Which official list is in use; `sample` means that it is only an example. */
  'get-nomenclature': operation('GET nomenclature', {
    needs: 'user',
    reads: 'codes',
    run: nomenclatureInUse,
  }),
  /** Loads the text of a chosen file. If it has `problems`, they are returned and the old list stays. */
  'load-nomenclature': operation('PUT nomenclature', {
    needs: 'settings.access',
    input: { text: z.string() },
    largeInput: true,
    run: ({ text }) => loadNomenclature(text),
  }),

  'get-cns-codes': operation('GET cns-codes', {
    needs: 'user',
    reads: 'codes',
    run: (_, { db }) => listOwnCodes(db),
  }),
  'add-cns-codes': operation('POST cns-codes', {
    needs: 'settings.access',
    once: true,
    status: 201,
    input: ownCode,
    run: (code, call) => call.once(() => addOwnCode(call, { ...code, code: code.code.toUpperCase() })),
  }),
  'update-cns-code': operation('PUT cns-codes/:code', {
    needs: 'settings.access',
    input: ownCode,
    stored: ({ code }, { db }) => listOwnCodes(db).find((own) => own.code === code),
    run: (code, call) => changeOwnCode(call, code),
  }),
  'delete-cns-code': operation('DELETE cns-codes/:code', {
    needs: 'settings.access',
    input: { code: filled },
    run: ({ code }, call) => deleteOwnCode(call, code),
  }),

  'get-cns-codes-templates': operation('GET cns-codes-templates', {
    needs: 'user',
    reads: 'codes',
    run: (_, { db }) => listCodeTemplates(db),
  }),
  'add-cns-codes-templates': operation('POST cns-codes-templates', {
    needs: 'settings.access',
    once: true,
    status: 201,
    input: template,
    run: (added, call) => call.once(() => saveCodeTemplate(call, added)),
  }),
  'update-cns-codes-templates': operation('PUT cns-codes-templates/:id', {
    needs: 'settings.access',
    status: 201,
    input: { id: rowId, ...template },
    stored: ({ id }, { db }) => listCodeTemplates(db).find((each) => each.id === id),
    run: (changed, call) => saveCodeTemplate(call, changed),
  }),
  'delete-cns-codes-templates': operation('DELETE cns-codes-templates/:id', {
    needs: 'settings.access',
    input: { id: rowId },
    run: ({ id }, call) => deleteCodeTemplate(call, id),
  }),

  'get-cns-indexes': operation('GET cns-indexes', {
    needs: 'user',
    reads: 'codes',
    run: (_, { db }) => getCnsIndexes(db),
  }),
  /** All dated values of a nomenclature, or one value that holds from today. */
  'update-cns-index': operation('PUT cns-indexes/:nomenclature', {
    needs: 'settings.access',
    input: { nomenclature: whole, history: listOf(indexValue).optional(), value: filled.optional() },
    stored: ({ nomenclature }, { db }) =>
      getCnsIndexes(db).find((index) => index.nomenclature === nomenclature),
    run: ({ nomenclature, history, value }, call) =>
      setCnsIndex(
        call,
        nomenclature,
        history ? { history } : { value: value ?? refuse('cns_index_invalid') },
      ),
  }),
};
