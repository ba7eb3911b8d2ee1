import { changesOf, type MergeField, mergeChanges } from '#shared/changes.ts';
import { measurementsText, parseMeasurements } from '#shared/records/measures.ts';
import type { Database } from '../../core/database.ts';
import { getBmiFormula } from '../settings.ts';

/** Two people may measure different things: the measures of a visit are one text, but merge one by one. */
export function mergeMeasures(db: Database): MergeField {
  const type = db.value<number>`SELECT id FROM consultation_data_types WHERE is_health_parameters = 1`;
  return (field, { start, theirs, mine }) => {
    if (field !== `data.${type}`) return undefined;
    // The BMI follows from the others.
    const [before, stored, typed] = [start, theirs, mine].map((text) => {
      const { imc: _, ...values } = parseMeasurements(text as string | null);
      return values;
    });
    const { changes, base } = changesOf(before!, typed!);
    const { merged, conflicts } = mergeChanges(stored!, changes, base);
    return conflicts.length ? undefined : measurementsText({ ...stored, ...merged }, getBmiFormula(db));
  };
}
