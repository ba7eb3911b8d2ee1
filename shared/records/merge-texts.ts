/**
 * Adds an imported text to the one that a patient has, which comes first. Returns null if that says it all already. Blank
 * lines and white space around lines don't count.
 */
export function mergeImportedText(stored: string | null | undefined, incoming: string): string | null {
  const [known, added] = [linesOf(stored ?? ''), linesOf(incoming)];
  if (!added.length || indexOfRun(known, added) >= 0) return null;
  if (!known.length) return incoming.trim();
  const start = indexOfRun(added, known);
  if (start < 0) return `${stored!.trimEnd()}\n\n${incoming.trim()}`;
  return [...added.slice(0, start), stored!.trim(), ...added.slice(start + known.length)].join('\n');
}

const linesOf = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean);

/** Where the second list stands in the first one, or -1. */
const indexOfRun = (lines: readonly string[], run: readonly string[]): number =>
  lines.findIndex((_, start) => run.every((line, index) => lines[start + index] === line));
