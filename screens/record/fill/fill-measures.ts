/*
 * Lets a dictated answer fill the measures of a visit, which are stored together as one text. The
 * read method parses that text and hands out the values as a snapshot; apply later compares the
 * snapshot with the text of that moment to see which measures are still free to change. Writes go
 * through one helper that merges into the current text.
 */
import i18next from 'i18next';
import {
  type Measurements,
  measurementsText,
  measures,
  parseMeasurements,
} from '#shared/records/measures.ts';
import { measureLabels } from '../../ui/measure-labels.ts';
import type { FillTarget } from '../extension-points.ts';
import { alreadyFilled, nothingToFill } from './fill-text.ts';

/** The BMI follows from the others. */
const fillable = measures.filter(({ key }) => key !== 'imc');

export const measureFields = () =>
  fillable.map(({ key, unit, meaning }) => ({
    key,
    label: `${i18next.t(measureLabels[key].key, measureLabels[key].french)} — ${meaning}, ${unit}`,
  }));

/** Fills the measures of a visit, given how to read and write their text. */
export const fillMeasures = (
  read: () => string,
  write: (text: string) => void,
  bmiFormula: string | null,
): Pick<FillTarget, 'read' | 'apply'> => {
  // Reads the text again at each write, so measures outside the changes keep their latest values.
  const put = (changes: Measurements) =>
    write(measurementsText({ ...parseMeasurements(read()), ...changes }, bmiFormula));
  return {
    read() {
      const values = parseMeasurements(read());
      // A measure without a value gives an empty array, which flatMap drops, so no blank line
      // appears.
      const lines = fillable.flatMap(({ key }) => (values[key] ? `${key}: ${values[key]}` : []));
      return { text: lines.join('\n'), snapshot: values };
    },
    apply(answer, snapshot) {
      if (answer.kind !== 'measurements' || !Object.keys(answer.values).length) return nothingToFill();
      const [before, asked] = [parseMeasurements(read()), snapshot as Measurements];
      // A value that was typed while the model worked is the doctor's.
      const taken = fillable.filter(
        ({ key }) => answer.values[key] && answer.values[key] !== before[key] && before[key] === asked[key],
      );
      if (!taken.length) return alreadyFilled();
      const filled: Measurements = Object.fromEntries(taken.map(({ key }) => [key, answer.values[key]]));
      put(filled);
      // Measures still holding the filled value. If two were filled and one was retyped since,
      // undo restores just the other, to its earlier value or to empty.
      const untouched = () => {
        const now = parseMeasurements(read());
        return taken.filter(({ key }) => now[key] === filled[key]);
      };
      return {
        ...{ kind: 'ok', text: '', applied: filled },
        holds: () => untouched().length > 0,
        undo: () => put(Object.fromEntries(untouched().map(({ key }) => [key, before[key] ?? '']))),
      };
    },
  };
};
