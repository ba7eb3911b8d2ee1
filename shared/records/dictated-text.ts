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

/** A place between two words or numbers: "5 mg" doesn't stand in "2,5 mg". */
const BREAK = String.raw`(?!(?<=[\p{L}\p{N}])[\p{L}\p{N}]|(?<=\p{N}[.,])\p{N}|(?<=\p{N})[.,]\p{N})`;
const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** Finds a passage, also if its case or its blanks differ. One that stands there twice could mean either medicine. */
function placeOf(passage: string, text: string): { start: number; end: number } | undefined {
  const words = passage.trim().split(/\s+/).map(literal).join(String.raw`\s+`);
  const find = (pattern: string, flags: string) => [
    ...text.matchAll(new RegExp(BREAK + pattern + BREAK, flags)),
  ];
  const exact = find(literal(passage), 'gu');
  const [found, ...others] = exact.length ? exact : find(words, 'giu');
  return found && !others.length ? { start: found.index, end: found.index + found[0].length } : undefined;
}

/** A line without its accents, bullet and full stop. */
const comparedLine = (line: string): string =>
  fold(line)
    .replace(/^[\s•*–-]+|[\s.;]+$/g, '')
    .replace(/\s+/g, ' ');
