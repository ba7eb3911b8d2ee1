/*
 * Turns the lines of a chronic list into what `PickBox` can tick: a medicine becomes a block,
 * anything else a text line.
 */
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type { ChronicListCheckProps } from '../../record/extension-points.ts';
import { PickBox } from './pick-box.tsx';
import type { Pickable } from './selection.ts';

/** Copies lines of a chronic list into the composer. */
export function ChronicListCheck({ patientId, lines, isColleagues, label }: ChronicListCheckProps) {
  // The `line_id` is derived from the text, so it stays the same from one render to the next.
  const picked = lines.map(
    (line): Pickable =>
      line.kind === 'med'
        ? { block: blockOf(line, isColleagues) }
        : { textLine: { line_id: `chronic-${line.text}`, line_text: line.text ?? '' } },
  );
  return (
    <PickBox
      patientId={patientId}
      lines={picked}
      disabled={!lines.length}
      aria-label={label}
      title={lines.length === 1 ? undefined : label}
    />
  );
}
