import { asObject, parseJson } from '../json.ts';
import { writeNumber } from '../numbers.ts';
import { evaluateFormula } from './formula.ts';
import type { MeasurementKey } from './layout/vocabulary.ts';

interface Measure {
  /** The key inside the stored JSON text. */
  key: string;
  /** The name by which a layout item chooses the measure. */
  layoutKey: MeasurementKey;
  unit: string;
  /** For a language model. */
  meaning: string;
}

/** The ten measures of a visit, in the order in which they are stored and listed. */
export const measures = [
  { key: 'sys', layoutKey: 'bloodPressureSystolic', unit: 'mmHg', meaning: 'systolic blood pressure' },
  { key: 'dia', layoutKey: 'bloodPressureDiastolic', unit: 'mmHg', meaning: 'diastolic blood pressure' },
  { key: 'pou', layoutKey: 'pulse', unit: '/min', meaning: 'pulse' },
  { key: 'temp', layoutKey: 'temperature', unit: '°C', meaning: 'body temperature' },
  { key: 'spo2', layoutKey: 'oxygenSaturation', unit: '%', meaning: 'oxygen saturation' },
  { key: 'waist', layoutKey: 'waistCircumference', unit: 'cm', meaning: 'waist circumference' },
  { key: 'tai', layoutKey: 'height', unit: 'cm', meaning: 'height' },
  { key: 'head', layoutKey: 'headCircumference', unit: 'cm', meaning: 'head circumference' },
  { key: 'poi', layoutKey: 'weight', unit: 'kg', meaning: 'weight' },
  { key: 'imc', layoutKey: 'bmi', unit: 'kg/m²', meaning: 'body mass index' },
] as const satisfies readonly Measure[];

export type MeasureKey = (typeof measures)[number]['key'];

export const unitOf = (key: MeasureKey): string => measures.find((measure) => measure.key === key)!.unit;

/** The measures of one visit, as typed. */
export type Measurements = Partial<Record<MeasureKey, string>>;

/** Reads the text of the measurements type. Blank values are left out; anything but a JSON object is empty. */
export function parseMeasurements(text: string | null | undefined): Measurements {
  const stored = asObject(parseJson(text));
  const values: Measurements = {};
  for (const { key } of measures) {
    const value = stored[key];
    if (typeof value === 'number' || (typeof value === 'string' && value.trim())) values[key] = String(value);
  }
  return values;
}

/**
 * Whether a changed text of measures holds another weight or, without one, another height. A blood pressure, or a height,
 * that is typed beside a forgotten weight doesn't make that one today's.
 */
export function isMeasuredAnew(before: string | null | undefined, now: string | null | undefined): boolean {
  const [old, present] = [parseMeasurements(before), parseMeasurements(now)];
  const key = present.poi ? 'poi' : 'tai';
  return present[key] !== old[key];
}

/** Returns the text to store, with the BMI brought up to date. Without a value it is empty, not "{}". */
export function measurementsText(values: Measurements, bmiFormula?: string | null): string {
  const complete = { ...values, imc: computeBmi(values, bmiFormula) };
  const filled = measures.flatMap(({ key }) => (complete[key]?.trim() ? [[key, complete[key]]] : []));
  return filled.length ? JSON.stringify(Object.fromEntries(filled)) : '';
}

/** Reads a typed value, with a decimal point or comma. */
export function measureNumber(typed: string | undefined): number | null {
  const value = Number(typed?.trim().replace(',', '.') || Number.NaN);
  return Number.isFinite(value) ? value : null;
}

/** A measure as it is read everywhere: "80,8 kg". What is no number stays as it was typed. */
export function measureWithUnit(typed: string, unit: string, locale = 'fr'): string {
  const value = measureNumber(typed);
  return `${value === null ? typed : writeNumber(value, locale, value < 10 ? 2 : 1)}\u00a0${unit}`;
}

/** A height up to 10 was typed in metres, a larger one in centimetres. */
export const heightInMetres = (height: number): number => (height > 10 ? height / 100 : height);

/** Returns the BMI with two decimals. A formula that is blank or unusable falls back to weight ÷ height². */
export function computeBmi(values: Measurements, formula?: string | null): string | null {
  const [typedHeight, weight] = [measureNumber(values.tai) ?? 0, measureNumber(values.poi) ?? 0];
  if (typedHeight <= 0 || weight <= 0) return null;
  const height = heightInMetres(typedHeight);
  const own = formula ? evaluateFormula(formula, { height, heightCm: height * 100, weight }) : null;
  return (own ?? weight / height ** 2).toFixed(2);
}

/** The latest height, in centimetres, and the latest weight. A measure that was never taken is missing. */
export type LatestMeasures = { readonly [Key in 'tai' | 'poi']?: { value: number; day: string } };
