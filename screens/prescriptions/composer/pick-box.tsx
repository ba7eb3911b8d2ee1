/*
 * A checkbox whose state is derived from the composer, so it follows lines that are added or
 * removed elsewhere.
 */
import { Checkbox, type CheckboxProps } from '@mantine/core';
import { useSlice } from '../../data/observable.ts';
import { isPicked, type Pickable, withoutPicked, withPicked } from './selection.ts';
import { useComposer } from './store.ts';

/** Copies one or several lines into the composer, or takes them out again. */
export function PickBox({
  patientId,
  lines,
  ...checkbox
}: CheckboxProps & { patientId: number; lines: readonly Pickable[] }) {
  const composer = useComposer(patientId);
  const count = useSlice(composer, (state) => lines.filter((line) => isPicked(state, line)).length);
  // The first condition keeps an empty list unticked, as 0 of 0 would count as whole. With 1 of 3
  // lines picked the box is indeterminate, and a click adds instead of removing.
  const isWhole = count > 0 && count === lines.length;
  return (
    <Checkbox
      size="xs"
      {...checkbox}
      checked={isWhole}
      indeterminate={count > 0 && !isWhole}
      onChange={() => composer.set((isWhole ? withoutPicked : withPicked)(composer.state, lines))}
    />
  );
}
