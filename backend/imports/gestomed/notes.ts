import { entryDay } from '#shared/imports/values.ts';

export interface NoteEntry {
  /** Null for what stands before the first date. */
  day: string | null;
  text: string;
}

/** A line that begins with a date begins an entry: "12.03.2019: Toux", "04/03/19". */
const HEADING = /^[ \t]*(\d{1,2}[./-]\d{1,2}[./-](?:\d{4}|\d{2}))(?=[\s:;,–-]|$)[ \t]*[:;,–-]?[ \t]*/;

/** Takes the notes apart that a register keeps in one text, each headed by its date. */
export function splitNotes(text: string): NoteEntry[] {
  const entries: { day: string | null; lines: string[] }[] = [{ day: null, lines: [] }];
  for (const line of text.split('\n')) {
    const [heading, written] = HEADING.exec(line) ?? [];
    const day = entryDay(written);
    if (day) entries.push({ day, lines: [line.slice(heading!.length)] });
    else entries.at(-1)!.lines.push(line);
  }
  return entries
    .map(({ day, lines }) => ({ day, text: lines.join('\n').trim() }))
    .filter((entry) => entry.text);
}
