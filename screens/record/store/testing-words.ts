import { mergeFixedDataTexts } from '#shared/records/text-conflict.ts';

/**
 * Somebody who types words that occur nowhere else. `typed` holds those that nobody has taken out again on purpose, so
 * each of them must still be somewhere.
 */
export class Typist {
  readonly typed = new Set<string>();
  readonly #random: (below: number) => number;
  #last: number;

  constructor(random: (below: number) => number, seed: number) {
    this.#random = random;
    // Runs that share a process must not share words.
    this.#last = seed * 10_000;
  }

  word(): string {
    const word = `w${++this.#last}`;
    this.typed.add(word);
    return word;
  }

  /** Adds a line, adds to a line, or replaces a word. */
  edit(text: string): string {
    const lines = text.split('\n');
    const at = this.#random(lines.length);
    const line = lines[at]!;
    const change = this.#random(4);
    if (!line || change === 0) return [...lines.filter(Boolean), this.word()].join('\n');
    if (change === 1) return lines.with(at, `${line} ${this.word()}`).join('\n');
    if (change === 2) return lines.with(at, `${this.word()} ${line}`).join('\n');
    const replaced = line.replace(/\w+$/, () => this.word());
    return this.#keep(text, lines.with(at, replaced).join('\n'));
  }

  /** Answers the question which of two versions should stay. */
  choose(theirs: string, mine: string): string {
    const versions = [theirs, mine, mergeFixedDataTexts(theirs, mine)];
    return this.#keep(`${theirs} ${mine}`, versions[this.#random(3)]!);
  }

  #keep(before: string, after: string): string {
    for (const word of wordsIn(before)) if (!wordsIn(after).includes(word)) this.typed.delete(word);
    return after;
  }
}

export const wordsIn = (text: string): string[] => text.match(/\bw\d+\b/g) ?? [];
