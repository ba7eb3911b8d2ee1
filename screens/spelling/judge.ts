import { lookUpForms } from '#shared/spelling/words.ts';

/** Knows which words are misspelt, and asks the back end once about each new one. */
export class Judge {
  /** By the word as it was written: a noun in lower case may be wrong in German. */
  readonly #misspelt = new Map<string, boolean>();
  #own = new Set<string>();
  #hasFailed = false;

  constructor(
    readonly ask: (words: string[]) => Promise<readonly string[]>,
    readonly onFailure: (error: unknown) => void,
  ) {}

  /** Takes the doctor's own words in place of the former ones. */
  accept(words: readonly string[]): void {
    this.#own = new Set(words.flatMap(lookUpForms));
  }

  isMisspelt(word: string): boolean {
    return this.#misspelt.get(word) === true && !lookUpForms(word).some((form) => this.#own.has(form));
  }

  isKnown(word: string): boolean {
    return this.#misspelt.has(word);
  }

  /** If it fails, none of these words counts as misspelt until the field gets the focus again. */
  async judge(words: readonly string[]): Promise<void> {
    const asked = [...new Set(words)];
    if (!asked.length) return;
    let misspelt: readonly string[] = [];
    try {
      misspelt = await this.ask(asked);
      this.#hasFailed = false;
    } catch (error) {
      console.error('[spellcheck]', error);
      if (!this.#hasFailed) this.onFailure(error);
      this.#hasFailed = true;
    }
    const found = new Set(misspelt);
    for (const word of asked) this.#misspelt.set(word, found.has(word));
  }
}
