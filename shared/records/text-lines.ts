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

/** Unticks the history lines whose text the composer no longer holds. Returns the same set if nothing is dropped. */
export function pruneTextLineSelection(
  ticked: ReadonlySet<string>,
  groups: Readonly<Record<string, { list: readonly string[] }>>,
  composer: readonly TextLine[],
): ReadonlySet<string> {
  const typed = new Set(composer.map(({ line_text }) => line_text).filter((text) => text.trim()));
  const dropped = Object.entries(groups).flatMap(([groupId, { list }]) => {
    // A blank line has no text to go by: it stays with its own id, or with the rest of its text.
    const isGroupHeld = list.some((text) => typed.has(text));
    const isHeld = ({ line_id, line_text }: TextLine) =>
      line_text.trim()
        ? typed.has(line_text)
        : typed.size > 0 && (isGroupHeld || composer.some((line) => line.line_id === line_id));
    return assignTextLineIds(list, groupId).filter((line) => ticked.has(line.line_id!) && !isHeld(line));
  });
  if (!dropped.length) return ticked;
  return new Set([...ticked].filter((id) => !dropped.some(({ line_id }) => line_id === id)));
}
