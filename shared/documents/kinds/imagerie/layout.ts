/*
 * Describes how an imaging request is stored: three plain text columns, and one JSON column that
 * holds the flags and their texts under short keys. `pack` translates the form's names into those
 * keys on the way in, and risksOf in risks.ts uses the same two maps on the way out.
 */
import { type Layout, storedValue } from '../../pages/columns.ts';

/** The body's fields by their keys in the column `information`. */
export const riskFlags = {
  GRS: 'isPregnant',
  IRN: 'renalInsufficiency',
  DBM: 'diabetesMetformin',
  APC: 'contrastAllergy',
  CIIRM: 'contraindicationMRI',
  INF: 'infection',
  TAC: 'anticoagulantTreatment',
  EXA: 'previousExams',
  AUT: 'others',
} as const;
/**
 * These keys share one JSON object with those of `riskFlags`, so none may appear in both maps: the
 * text would overwrite the flag.
 */
export const riskTexts = { DFG: 'renalDFG', PREV: 'previousExamsDetails', OTHER: 'othersDetails' } as const;

/**
 * Gives each form field in a map the same type: { DFG: 'renalDFG' } with 'text' becomes {
 * renalDFG: 'text' }. The cast restores the exact field names, which Object.fromEntries loses.
 */
const typed = <Field extends string, Type extends string>(fields: Record<string, Field>, type: Type) =>
  Object.fromEntries(Object.values(fields).map((field) => [field, type])) as Record<Field, Type>;

/**
 * `examen` has the same name in the row and in the form; `fields` renames the other two columns.
 */
export const layout = {
  columns: { examen: 'text', context: 'text', purpose: 'text' },
  fields: { context: 'clinicalContext', purpose: 'diagnosisPurpose' },
  packed: {
    fields: {
      ...typed(riskFlags, 'flag'),
      ...typed(riskTexts, 'text'),
      accidentNumber: 'text',
      accidentDate: 'day',
    },
    // Rebuilds `information` whole from the body, without merging earlier values. If the body
    // names just one accident field, both accident columns are still written.
    pack: (body) => ({
      information: JSON.stringify(
        Object.fromEntries([
          ...Object.entries(riskFlags).map(([key, field]) => [key, storedValue.flag(body[field])]),
          ...Object.entries(riskTexts).map(([key, field]) => [key, storedValue.textOrEmpty(body[field])]),
        ]),
      ),
      // A body that names neither keeps the stored accident.
      ...((body.accidentNumber !== undefined || body.accidentDate !== undefined) && {
        accident_number: storedValue.text(body.accidentNumber),
        accident_date: storedValue.day(body.accidentDate),
      }),
    }),
    rest: { information: (stored) => stored },
  },
  answerKey: 'imagerieMedicaleId',
} as const satisfies Layout;
