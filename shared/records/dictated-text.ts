import { fold } from '../text.ts';

export interface DictatedEdit {
  /** New lines to add below the text. */
  add: string;
  replace: readonly { old: string; new: string }[];
}

/** Changes passages where they stand, and adds the lines that the text lacks. A passage that is gone becomes a line. */
export function mergeDictatedText(text: string, { add, replace }: DictatedEdit): string {
  const missing: string[] = [];
  let merged = text;
  for (const { old, new: next } of replace) {
    const place = placeOf(old, merged);
    if (place) merged = merged.slice(0, place.start) + next + merged.slice(place.end);
    else missing.push(next);
  }
  const known = new Set(['', ...merged.split('\n').map(comparedLine)]);
  const lines = [...missing, add]
    .join('\n')
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line) => !known.has(comparedLine(line)) && known.add(comparedLine(line)));
  return lines.length ? [merged.trimEnd(), ...lines].filter(Boolean).join('\n') : merged;
}

/** Finds a passage also if its case or the blanks between its words differ. */
function placeOf(passage: string, text: string): { start: number; end: number } | undefined {
  const exact = text.indexOf(passage);
  if (exact >= 0) return { start: exact, end: exact + passage.length };
  const words = passage
    .trim()
    .split(/\s+/)
    .map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'));
  const found = new RegExp(words.join('\\s+'), 'i').exec(text);
  return found ? { start: found.index, end: found.index + found[0].length } : undefined;
}

/** A line without its accents, bullet and full stop. */
const comparedLine = (line: string): string =>
  fold(line)
    .replace(/^[\s•*–-]+|[\s.;]+$/g, '')
    .replace(/\s+/g, ' ');
