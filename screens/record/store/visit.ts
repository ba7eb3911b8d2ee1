import { mergeDraft } from '#shared/records/merge-draft.ts';
import { Observable } from '../../data/observable.ts';
import { Drafts, type Texts, typeIdsOf } from './drafts.ts';
import type { Queue } from './queue.ts';

export interface VisitServices {
  queue: Queue;
  writeDraft(typeId: number, text: string, base: string): Promise<unknown>;
  /** Also deletes the drafts that the visit was written from, in the same transaction. */
  addConsultation(texts: Texts, drafts: Texts): Promise<unknown>;
  isRetryable(error: unknown): boolean;
}

export const hasText = (texts: Texts): boolean => Object.values(texts).some((text) => text.trim());

/** The consultation that is being written for one patient. */
export class Visit extends Observable<{ texts: Texts; isSaving: boolean }> {
  readonly drafts: Drafts;
  readonly #services: VisitServices;
  /** The fields that were typed in since the record was opened in this window. */
  readonly #typed = new Set<number>();
  #saving: Promise<boolean> | null = null;

  constructor(services: VisitServices) {
    super({ texts: {}, isSaving: false });
    this.#services = services;
    this.drafts = new Drafts({
      ...services,
      write: services.writeDraft,
      wanted: () => this.state.texts,
      take: (typeId, text) => this.update({ texts: { ...this.state.texts, [typeId]: text } }),
    });
  }

  /** False for drafts that were only read: they may be another workstation's unfinished sentences. */
  get isEdited(): boolean {
    return this.#typed.size > 0 && hasText(this.state.texts);
  }

  /**
   * Takes the drafts that were just read. All workstations share them: one may have written on, or saved them as a
   * visit. What is not stored yet stays.
   */
  receive(stored: Texts): void {
    const texts = { ...this.state.texts };
    for (const typeId of typeIdsOf(texts, stored)) {
      const [text = '', found = ''] = [texts[typeId], stored[typeId]];
      texts[typeId] = mergeDraft(this.drafts.state.stored[typeId] ?? '', found, text);
      if (texts[typeId] !== text && texts[typeId] === found) this.#typed.delete(typeId);
      if (texts[typeId] !== found) this.drafts.schedule();
    }
    this.drafts.setStored(stored);
    this.update({ texts });
  }

  /** The page was left. The drafts are stored, and any workstation may carry on with them. */
  release(): void {
    this.#typed.clear();
    this.drafts.flushQuietly();
  }

  setTexts(changes: Texts): void {
    for (const typeId of typeIdsOf(changes)) this.#typed.add(typeId);
    this.update({ texts: { ...this.state.texts, ...changes } });
    this.drafts.schedule();
  }

  /** Stores the texts as a new consultation and empties the fields. Returns false when there was no text. */
  save(): Promise<boolean> {
    this.update({ isSaving: true });
    this.#saving ??= this.#services
      .queue(() => this.#store())
      .finally(() => {
        this.#saving = null;
        this.update({ isSaving: false });
      });
    return this.#saving;
  }

  async #store(): Promise<boolean> {
    const saved = this.state.texts;
    if (hasText(saved)) {
      await this.#services.addConsultation(saved, this.drafts.state.stored);
      this.drafts.setStored({});
    }
    // What was typed while the request ran is not part of that consultation.
    const typedSince = Object.entries(this.state.texts).filter(([id, text]) => text !== saved[Number(id)]);
    this.#typed.clear();
    this.update({ texts: {} });
    this.setTexts(Object.fromEntries(typedSince));
    return hasText(saved);
  }
}
