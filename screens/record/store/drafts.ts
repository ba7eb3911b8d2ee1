import { mergeDraft } from '#shared/records/merge-draft.ts';
import { Observable } from '../../data/observable.ts';
import type { Queue } from './queue.ts';

/** Texts by type id. A missing text is an empty one. */
export type Texts = Readonly<Record<number, string>>;

/** Typing is stored after this delay at the latest, however long it goes on. */
const WRITE_DELAY = 400;
const RETRY_DELAY = 3_000;

interface Source {
  queue: Queue;
  /** The texts that should be stored as drafts right now. */
  wanted(): Texts;
  /** Resolves to the stored draft if somebody else's typing was merged into it. `base` is what the text was typed on. */
  write(typeId: number, text: string, base: string): Promise<unknown>;
  /** Puts a merged draft into its field. */
  take?(typeId: number, text: string): void;
  isRetryable(error: unknown): boolean;
}

/** Keeps the stored drafts of some fields equal to what is typed in them. */
export class Drafts extends Observable<{ stored: Texts; error: unknown }> {
  readonly #source: Source;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(source: Source) {
    super({ stored: {}, error: null });
    this.#source = source;
  }

  /** Notes what the database holds, after a read or a reset. */
  setStored(stored: Texts): void {
    this.update({ stored });
  }

  schedule(delay = WRITE_DELAY): void {
    this.#timer ??= setTimeout(() => this.flushQuietly(), delay);
  }

  /** Writes the drafts that differ. A failure shows in the state. */
  flushQuietly(): void {
    this.flush().catch(() => {});
  }

  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#source.queue(() => this.writeNow());
  }

  /** For a caller that is already running in the queue. */
  async writeNow(): Promise<void> {
    const { wanted, write, take, isRetryable } = this.#source;
    try {
      for (const typeId of typeIdsOf(wanted(), this.state.stored)) {
        const text = wanted()[typeId] ?? '';
        const base = this.state.stored[typeId] ?? '';
        if (text === base) continue;
        const answer = await write(typeId, text, base);
        const merged = typeof answer === 'string' ? answer : text;
        this.setStored({ ...this.state.stored, [typeId]: merged });
        // More may have been typed while the request ran.
        if (merged !== text) take?.(typeId, mergeDraft(text, merged, wanted()[typeId] ?? ''));
      }
      if (this.state.error) this.update({ error: null });
    } catch (error) {
      this.update({ error });
      if (isRetryable(error)) this.schedule(RETRY_DELAY);
      throw error;
    }
  }
}

export const typeIdsOf = (...maps: object[]): number[] => [...new Set(maps.flatMap(Object.keys))].map(Number);
