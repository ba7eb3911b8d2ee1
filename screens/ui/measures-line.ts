import type { TFunction } from 'i18next';
import { computeBmi, measures, measureWithUnit, parseMeasurements } from '#shared/records/measures.ts';
import { numberLocale } from '../data/numbers.ts';
import { colon } from '../data/text.ts';
import { measureLabels } from './measure-labels.ts';

/**
 * A text without a readable measure is shown as it is stored. Where the practice's own BMI formula isn't known, the BMI
 * that was stored with the measures counts.
 */
export function measuresLine(
  text: string,
  { t, bmiFormula }: { t: TFunction; bmiFormula?: string | null },
): string {
  const stored = parseMeasurements(text);
  const computed = computeBmi(stored, bmiFormula);
  const imc = bmiFormula === undefined ? (stored.imc ?? computed) : (computed ?? stored.imc);
  const values = { ...stored, imc };
  const parts = measures.flatMap(({ key, unit }) => {
    const label = t(measureLabels[key].key, measureLabels[key].french);
    return values[key] ? `${label}${colon()}\u00a0${measureWithUnit(values[key], unit, numberLocale())}` : [];
  });
  return parts.length || text.trim().startsWith('{') ? parts.join(', ') : text;
}

/** A visit's whole text, whose measures stand on lines of their own. */
export const withReadableMeasures = (text: string, t: TFunction): string =>
  text.replace(/^\{".*\}$/gm, (stored) => measuresLine(stored, { t }));
