import { localDay, localMoment } from '#shared/dates.ts';
import { isMeasuredAnew } from '#shared/records/measures.ts';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import { Observable } from '../../data/observable.ts';
import { Drafts, type Texts, typeIdsOf } from './drafts.ts';
import type { Queue } from './queue.ts';

export interface VisitServices {
  queue: Queue;
  /** Keeps what isn't stored yet over a reload; see `Drafts`. */
  place?: string;
  writeDraft(typeId: number, text: string, base: string, attempt: string): Promise<unknown>;
  /** Also deletes the drafts of these texts, in the same transaction. `createdAt` is local time; the default is now. */
  addConsultation(texts: Texts, createdAt?: string): Promise<unknown>;
  isRetryable(error: unknown): boolean;
}

/** When each draft was begun, in local time. Null if nobody knows it. */
export type BegunTimes = Readonly<Record<number, string | null>>;

export const hasText = (texts: Texts): boolean => Object.values(texts).some((text) => text.trim());

/** The consultation that is being written for one patient. */
export class Visit extends Observable<{ texts: Texts; isSaving: boolean }> {
  readonly drafts: Drafts;
  readonly #services: VisitServices;
  /** The fields that were typed in since the record was opened in this window. */
  readonly #typed = new Set<number>();
  /** When something was last typed, in local time. */
  #typedAt = '';
  #begun: BegunTimes = {};
  /** When the measures were last taken anew in this window, in local time. */
  #measured: BegunTimes = {};
  #saving: Promise<boolean> | null = null;
  /** The texts as they stood when the user asked to save them. What is typed from then on is another visit. */
  #asked: Texts = {};
  #key = {};

  constructor(services: VisitServices) {
    super({ texts: {}, isSaving: false });
    this.#services = services;
    this.drafts = new Drafts({
      ...services,
      write: services.writeDraft,
      wanted: () => this.state.texts,
      take: (typeId, text, merge) => {
        if (!text) this.#typed.delete(typeId);
        this.#mergeIntoAsked(typeId, merge);
        this.update({ texts: { ...this.state.texts, [typeId]: text } });
      },
    });
    if (typeIdsOf(this.drafts.kept).length) this.setTexts(this.drafts.kept);
  }

  /** False for drafts that were only read: they may be another workstation's unfinished sentences. */
  get isEdited(): boolean {
    return this.#typed.size > 0 && this.isWritten;
  }

  get isWritten(): boolean {
    return hasText(this.state.texts);
  }

  get isToBeFinished(): boolean {
    return this.isEdited || this.begunEarlier !== null;
  }

  /** When the visit was begun, in local time, if that was before today. Then the user can save it under that day. */
  get begunEarlier(): string | null {
    const { texts } = this.state;
    const [first] = typeIdsOf(texts)
      .flatMap((typeId) => (texts[typeId]?.trim() && this.#begun[typeId]) || [])
      .sort();
    return first && first.slice(0, 10) < localDay() ? first : null;
  }

  /** When the measures were taken, in local time, whoever typed them. Null if nobody knows it. */
  measuredAt(typeId: number): string | null {
    return [this.#begun[typeId] ?? '', this.#measured[typeId] ?? ''].sort()[1] || null;
  }

  /** The moment that the visit gets if nobody chooses: its own, or that of the last typing on a later day. Today's is now. */
  get usualMoment(): string | undefined {
    const begun = this.begunEarlier ?? undefined;
    const typedOn = this.#typedAt.slice(0, 10);
    if (!begun || !this.isEdited || begun.startsWith(typedOn)) return begun;
    return typedOn === localDay() ? undefined : this.#typedAt;
  }

  /** Another object for each visit. While one is being saved, it takes nothing more. */
  get key(): object {
    return this.#saving && hasText(this.state.texts) ? this.#saving : this.#key;
  }

  /** The save that is running, unless more has been typed since. */
  get saving(): Promise<boolean> | null {
    const { texts } = this.state;
    const isTypedOn = typeIdsOf(texts).some((id) => (texts[id] ?? '') !== (this.#asked[id] ?? ''));
    return isTypedOn ? null : this.#saving;
  }

  /**
   * Takes the drafts that were just read. All workstations share them: one may have written on, or saved them as a
   * visit. What is not stored yet stays.
   */
  receive(stored: Texts, begun: BegunTimes = {}): void {
    this.#begun = { ...this.#begun, ...begun };
    const before = this.drafts.state.stored;
    const news = this.drafts.receive(stored);
    for (const typeId of typeIdsOf(news)) {
      this.#typed.delete(typeId);
      this.#mergeIntoAsked(typeId, (text) => mergeDraft(before[typeId] ?? '', news[typeId] ?? '', text));
    }
    const texts = { ...this.state.texts, ...news };
    // It was saved at another workstation.
    if (hasText(this.state.texts) && !hasText(texts)) this.#key = {};
    this.update({ texts });
  }

  /** The page was left. The drafts are stored, and any workstation may carry on with them. */
  release(): void {
    this.#typed.clear();
    this.drafts.flushQuietly();
  }

  setTexts(changes: Texts): void {
    this.#typedAt = localMoment();
    for (const typeId of typeIdsOf(changes)) {
      this.#typed.add(typeId);
      if (isMeasuredAnew(this.state.texts[typeId], changes[typeId]))
        this.#measured = { ...this.#measured, [typeId]: this.#typedAt };
      if (!this.state.texts[typeId]?.trim()) this.#begin(typeId);
    }
    this.update({ texts: { ...this.state.texts, ...changes } });
    this.drafts.schedule();
  }

  /** What others have typed, or saved, is news for the visit that is being saved too. */
  #mergeIntoAsked(typeId: number, merge: (text: string) => string): void {
    if (this.#saving) this.#asked = { ...this.#asked, [typeId]: merge(this.#asked[typeId] ?? '') };
  }

  #begin(typeId: number): void {
    this.#begun = { ...this.#begun, [typeId]: localMoment() };
  }

  /**
   * Stores the texts as a new consultation, as of now or of another moment, and empties the fields. Returns false when
   * there was no text. What was typed while another save is running is stored after it.
   */
  save(createdAt?: string): Promise<boolean> {
    if (this.#saving) return this.saving ?? this.#saving.then(() => this.save(createdAt));
    this.#asked = this.state.texts;
    this.update({ isSaving: true });
    this.#saving = this.#services
      .queue(() => this.#store(createdAt))
      .finally(() => {
        this.#saving = null;
        this.update({ isSaving: false });
        this.drafts.schedule();
      });
    return this.#saving;
  }

  async #store(createdAt: string | undefined): Promise<boolean> {
    const written = typeIdsOf(this.#asked).filter((typeId) => this.#asked[typeId]?.trim());
    // What is saved is what the drafts hold: another window may have saved some of it. And if the answer gets lost, the
    // drafts that are gone tell every window.
    if (written.length) await this.drafts.writeNow(() => this.#asked);
    const { stored } = this.drafts.state;
    const saved: Texts = Object.fromEntries(written.map((typeId) => [typeId, stored[typeId] ?? '']));
    const rest = (texts: Texts): Texts =>
      Object.fromEntries(
        typeIdsOf(texts)
          .map((typeId) => [typeId, restOf(texts[typeId] ?? '', saved[typeId] ?? '')])
          .filter(([, text]) => String(text).trim()),
      );
    if (hasText(saved)) {
      await this.#services.addConsultation(saved, createdAt);
      for (const typeId of written) this.#begin(typeId);
      this.drafts.setStored(rest(this.drafts.state.stored));
      this.#key = {};
    }
    // What was typed while the request ran, here or elsewhere, is not part of that consultation.
    this.update({ texts: rest(this.state.texts) });
    for (const typeId of this.#typed) if (!this.state.texts[typeId]) this.#typed.delete(typeId);
    return hasText(saved);
  }
}

/**
 * What was typed since a text was saved: the words that follow it, or else each line that has changed, such as by half a
 * word, or "TA" by " : 120/80".
 */
function restOf(text: string, saved: string): string {
  const end = saved.trimEnd();
  if (!end || !text.startsWith(end)) return mergeDraft(saved, text, '');
  const added = text.slice(end.length);
  // Nobody types a blank into the empty field that he expects after saving.
  const isNewSentence =
    (/[.!?]$/.test(end) && /^\p{L}/u.test(added)) || (/\p{Ll}$/u.test(end) && /^\p{Lu}\p{Ll}/u.test(added));
  if (isNewSentence) return added;
  const rest = /^[.,;]?(?:\s*$|\s*\n\s*|\s+(?=[\p{L}\p{N}]))(.*)$/su.exec(added);
  return rest ? rest[1]! : mergeDraft(saved, text, '');
}
