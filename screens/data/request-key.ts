import { Refusal } from './bridge.ts';

/**
 * The idempotency key of something that is being created. All attempts send the same key until one has succeeded, so a
 * second click after a lost answer stores nothing twice.
 */
export class RequestKey {
  readonly #place: string | undefined;
  #key: string | null;
  #input = '';

  /** With a `place` in the session storage, the key survives a reload, as the typed text does. */
  constructor(place?: string) {
    this.#place = place;
    this.#key = place ? sessionStorage.getItem(place) : null;
  }

  /**
   * Creates something with the input. If an earlier attempt was stored with another one, `onStored` gets its answer,
   * and saves the difference as an edit. Without `onStored`, another input creates something else.
   */
  async create<Answer>(
    input: unknown,
    send: (key: string) => Promise<Answer>,
    onStored?: (answer: Answer) => Promise<unknown>,
  ): Promise<Answer> {
    const given = JSON.stringify(input) ?? '';
    if (!onStored && given !== this.#input) this.drop();
    this.#input = given;
    const key = this.#key ?? crypto.randomUUID();
    this.#set(key);
    const answer = await send(key).catch(async (error) => {
      const stored = storedAnswerOf<Answer>(error);
      if (!onStored || stored === undefined) throw error;
      await onStored(stored);
      return stored;
    });
    if (this.#key === key) this.drop();
    return answer;
  }

  /** The last attempt may have failed, but what is created next is something else. */
  drop(): void {
    if (this.#key) this.#set(null);
  }

  #set(key: string | null): void {
    this.#key = key;
    if (!this.#place) return;
    if (key) sessionStorage.setItem(this.#place, key);
    else sessionStorage.removeItem(this.#place);
  }
}

/** The answer of an earlier attempt, if the call was refused because that one was stored with another input. */
export const storedAnswerOf = <Answer>(error: unknown): Answer | undefined =>
  error instanceof Refusal && error.code === 'already_stored' ? (error.detail.answer as Answer) : undefined;
