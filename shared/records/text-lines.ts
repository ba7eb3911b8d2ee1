import { alignLines } from './align-lines.ts';

/** A line of a text prescription or a letter. Stored lines have no ids, but a tick in the history needs one. */
export interface TextLine {
  /** Null for a line that was typed in the composer. */
  line_id: string | null;
  line_text: string;
}

/** Gives each line of a stored text an id that is stable, and unique across texts. */
export const assignTextLineIds = (lines: readonly string[], groupId: string | number): TextLine[] =>
  lines.map((line_text, index) => ({ line_id: `${groupId}-${index}`, line_text }));

/** Carries the ids of unchanged lines over to the composer's new text. */
export function rematchTextLines(before: readonly TextLine[], texts: readonly string[]): TextLine[] {
  const pairs = alignLines(
    before.map(({ line_text }) => line_text),
    texts,
  );
  return pairs.flatMap(({ before: old, after }) =>
    after === null ? [] : { line_id: old === null ? null : before[old]!.line_id, line_text: texts[after]! },
  );
}
