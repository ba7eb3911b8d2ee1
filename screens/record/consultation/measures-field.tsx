import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeasurementKey } from '#shared/records/layout/vocabulary.ts';
import {
  computeBmi,
  heightInMetres,
  type MeasureKey,
  measurementsText,
  measureNumber,
  measures,
  parseMeasurements,
} from '#shared/records/measures.ts';
import { numberLocale } from '../../data/numbers.ts';
import { measureLabels } from '../../ui/measure-labels.ts';
import classes from './measures-field.module.css';

interface Props {
  text: string;
  /** The measures to show, in this order. Without it, all are shown. */
  measurementKeys?: readonly MeasurementKey[];
  bmiFormula: string | null;
  onChange(text: string): void;
  onBlur(): void;
}

const NUMBER_BEING_TYPED = /^\d*\.?\d*$/;

/** A pasted "81.5 kg" is 81.5. Another unit stays, and is refused: "3450 g" would become 3450 kg. */
function withoutUnit(typed: string, key: MeasureKey, unit: string): string {
  const own = key === 'tai' && /^\d\./.test(typed) ? 'm' : unit;
  return typed.toLowerCase().endsWith(own.toLowerCase()) ? typed.slice(0, -own.length).trim() : typed;
}

/** Spreads the inputs evenly over as few rows as possible. */
const evenColumns = (count: number, most: number): number => Math.ceil(count / Math.ceil(count / most));

/** One input per measure, in as many columns as the block's width holds. */
export function MeasuresField({ text, measurementKeys, bmiFormula, onChange, onBlur }: Props) {
  const { t } = useTranslation();
  const mark = numberLocale() === 'en' ? '.' : ',';
  const values = parseMeasurements(text);
  const chosen = measurementKeys?.flatMap(
    (name) => measures.find(({ layoutKey }) => layoutKey === name) ?? [],
  );
  // A value that would be saved must be visible, such as one that was taken from a past visit.
  const unlisted = measures.filter((measure) => chosen && !chosen.includes(measure) && values[measure.key]);
  const height = measureNumber(values.tai);
  const isInMetres = height !== null && /\./.test(values.tai ?? '') && heightInMetres(height) === height;
  const shown = [...(chosen ?? measures), ...unlisted];
  const columns = {
    '--narrow': evenColumns(shown.length, 3),
    '--medium': evenColumns(shown.length, 4),
    '--wide': evenColumns(shown.length, 6),
  };
  return (
    <div className={classes.measures} style={columns as CSSProperties}>
      {shown.map(({ key, unit }) => (
        <label key={key} className={classes.measure}>
          <span>{t(measureLabels[key].key, measureLabels[key].french)}</span>
          <input
            name={key}
            aria-label={t(measureLabels[key].key, measureLabels[key].french)}
            inputMode="decimal"
            autoComplete="off"
            disabled={key === 'imc'}
            // Stored with a point, whatever the language.
            value={((key === 'imc' ? computeBmi(values, bmiFormula) : values[key]) ?? '').replace('.', mark)}
            onBlur={onBlur}
            onChange={({ currentTarget }) => {
              const typed = withoutUnit(currentTarget.value.trim().replace(',', '.'), key, unit);
              const isDeletion = typed.length < (values[key]?.length ?? 0);
              if (isDeletion || NUMBER_BEING_TYPED.test(typed)) {
                onChange(measurementsText({ ...values, [key]: typed }, bmiFormula));
              }
            }}
          />
          <small>{key === 'tai' && isInMetres ? 'm' : unit}</small>
        </label>
      ))}
    </div>
  );
}
