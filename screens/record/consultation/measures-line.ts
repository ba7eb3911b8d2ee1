/*
 * Turns a stored measurements text into one readable line of labels and values, in the order of
 * `measures`.
 */
import type { TFunction } from 'i18next';
import { computeBmi, measures, parseMeasurements } from '#shared/records/measures.ts';
import { measureLabels } from './measure-labels.ts';

/** A text without a readable measure is shown as it is stored. */
export function measuresLine(
  text: string,
  { t, bmiFormula }: { t: TFunction; bmiFormula: string | null },
): string {
  const stored = parseMeasurements(text);
  // The stored BMI serves only when none can be computed from the other values.
  const values = { ...stored, imc: computeBmi(stored, bmiFormula) ?? stored.imc };
  const parts = measures.flatMap(({ key }) =>
    values[key] ? `${t(measureLabels[key].key, measureLabels[key].french)}:\u00a0${values[key]}` : [],
  );
  // A text that starts with a brace but holds no filled measure gives an empty line.
  return parts.length || text.trim().startsWith('{') ? parts.join(', ') : text;
}
