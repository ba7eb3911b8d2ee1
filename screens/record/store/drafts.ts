import { mergeDraft } from '#shared/records/merge-draft.ts';
import { isUnanswered } from '../../data/bridge.ts';
import { keepInSession, readKept } from '../../data/kept-observable.ts';
import { Observable } from '../../data/observable.ts';
import type { Queue } from './queue.ts';

/** Texts by type id. A missing text is an empty one. */
export type Texts = Readonly<Record<number, string>>;

/** Typing is stored after this delay at the latest, however long it goes on. */
const WRITE_DELAY = 400;
const RETRY_DELAY = 3_000;

interface Source {
  queue: Queue;
  /** Where the session storage keeps what isn't stored yet, so that it survives a reload during an outage. */
  place?: string;
  /** The texts that should be stored as drafts right now. */
  wanted(): Texts;
  /**
   * Resolves to the stored draft if somebody else's typing was merged into it. `base` is what the text was typed on. The
   * same `attempt` is stored once.
   */
  write(typeId: number, text: string, base: string, attempt: string): Promise<unknown>;
  /** Puts a merged draft into its field. `merge` does the same with another version of the text. */
  take?(typeId: number, text: string, merge: (text: string) => string): void;
  isRetryable(error: unknown): boolean;
}

interface Sent {
  text: string;
  base: string;
  attempt: string;
}

/** What is typed in one field and not stored yet. */
interface Kept {
  text: string;
  stored: string;
  unanswered?: Sent;
}

/** Keeps the stored drafts of some fields equal to what is typed in them. */
export class Drafts extends Observable<{ stored: Texts; error: unknown }> {
  readonly #source: Source;
  /** Sent without an answer yet. It is sent again as it was: once stored, it may have gone into a visit. */
  readonly #unanswered = new Map<number, Sent>();
  /** What this window held before a reload and hadn't stored. The owner puts it back into its fields. */
  readonly kept: Texts;
  /** Whether the stored drafts were read since the window was opened. */
  isRead = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(source: Source) {
    const kept = Object.entries(readKept<Record<number, Kept>>(source.place) ?? {});
    super({ stored: Object.fromEntries(kept.map(([typeId, { stored }]) => [typeId, stored])), error: null });
    this.#source = source;
    this.kept = Object.fromEntries(kept.map(([typeId, { text }]) => [typeId, text]));
    for (const [typeId, { unanswered }] of kept)
      if (unanswered) this.#unanswered.set(Number(typeId), unanswered);
  }

  /** Notes what the database holds, after a read or a reset. */
  setStored(stored: Texts): void {
    this.update({ stored });
  }

  /**
   * Takes the drafts that were just read, and returns the texts that are news for their fields. Where something typed
   * isn't stored yet, the next write brings the merged text.
   */
  receive(found: Texts): Texts {
    const wanted = this.#source.wanted();
    const news: Record<number, string> = {};
    const stored = typeIdsOf(wanted, found, this.state.stored).map((typeId) => {
      const [mine = '', before = '', now = ''] = [wanted[typeId], this.state.stored[typeId], found[typeId]];
      if (mine !== before || this.#unanswered.has(typeId)) {
        this.schedule();
        return [typeId, before];
      }
      if (now !== mine) news[typeId] = now;
      return [typeId, now];
    });
    this.isRead = true;
    this.setStored(Object.fromEntries(stored));
    return news;
  }

  /**
   * Whether the drafts are gone because the patient's card is, as after a restore. Then what was typed stays, and is stored
   * again, so that it can still be copied.
   */
  async isWithoutCard(found: Texts, readCard: () => Promise<unknown>): Promise<boolean> {
    const hasAny = (texts: Texts) => Object.values(texts).some((text) => text.trim());
    if (!hasAny(this.#source.wanted()) || hasAny(found) || (await readCard())) return false;
    this.setStored({});
    this.schedule();
    return true;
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
    this.#keep();
    return this.#source.queue(() => this.writeNow());
  }

  /** For a caller that is already running in the queue. It may want less to be stored than is typed by now. */
  async writeNow(wanted = this.#source.wanted): Promise<void> {
    try {
      for (const typeId of typeIdsOf(wanted(), this.state.stored, Object.fromEntries(this.#unanswered))) {
        if (this.#unanswered.has(typeId)) await this.#send(typeId, wanted);
        if ((wanted()[typeId] ?? '') !== (this.state.stored[typeId] ?? '')) await this.#send(typeId, wanted);
      }
      if (this.state.error) this.update({ error: null });
    } catch (error) {
      this.update({ error });
      if (this.#source.isRetryable(error)) this.schedule(RETRY_DELAY);
      throw error;
    }
  }

  async #send(typeId: number, wanted: () => Texts): Promise<void> {
    const { write, take } = this.#source;
    const sent = this.#unanswered.get(typeId) ?? {
      text: wanted()[typeId] ?? '',
      base: this.state.stored[typeId] ?? '',
      attempt: crypto.randomUUID(),
    };
    this.#unanswered.set(typeId, sent);
    this.#keep();
    const answer = await write(typeId, sent.text, sent.base, sent.attempt).catch((error) => {
      if (!isUnanswered(error)) this.#unanswered.delete(typeId);
      throw error;
    });
    this.#unanswered.delete(typeId);
    const merged = typeof answer === 'string' ? answer : sent.text;
    this.setStored({ ...this.state.stored, [typeId]: merged });
    // More may have been typed while the request ran.
    const merge = (text: string) => mergeDraft(sent.text, merged, text);
    if (merged !== sent.text) take?.(typeId, merge(this.#source.wanted()[typeId] ?? ''), merge);
    this.#keep();
  }

  #keep(): void {
    const { place, wanted } = this.#source;
    if (!place) return;
    const texts = wanted();
    const open = typeIdsOf(texts, this.state.stored).flatMap((typeId): [number, Kept][] => {
      const [text = '', stored = ''] = [texts[typeId], this.state.stored[typeId]];
      const unanswered = this.#unanswered.get(typeId);
      return text !== stored || unanswered ? [[typeId, { text, stored, unanswered }]] : [];
    });
    keepInSession(place, open.length ? Object.fromEntries(open) : null);
  }
}

export const typeIdsOf = (...maps: object[]): number[] => [...new Set(maps.flatMap(Object.keys))].map(Number);
