import { Drafts, type Texts, typeIdsOf } from './drafts.ts';
import { Observable } from './observable.ts';
import type { Queue } from './queue.ts';

export interface VisitServices {
  queue: Queue;
  writeDraft(typeId: number, text: string): Promise<unknown>;
  /** Also deletes the drafts, in the same transaction. */
  addConsultation(texts: Texts): Promise<unknown>;
  isRetryable(error: unknown): boolean;
}

export const hasText = (texts: Texts): boolean => Object.values(texts).some((text) => text.trim());

/** The consultation that is being written for one patient. */
export class Visit extends Observable<{ texts: Texts; isSaving: boolean }> {
  readonly drafts: Drafts;
  readonly #services: VisitServices;
  #saving: Promise<boolean> | null = null;

  constructor(services: VisitServices) {
    super({ texts: {}, isSaving: false });
    this.#services = services;
    this.drafts = new Drafts({ ...services, write: services.writeDraft, wanted: () => this.state.texts });
  }

  /** Takes the drafts that were just read. A field whose text isn't stored yet keeps it. */
  receive(stored: Texts): void {
    const texts = { ...this.state.texts };
    for (const typeId of typeIdsOf(texts, stored)) {
      const isStored = (texts[typeId] ?? '') === (this.drafts.state.stored[typeId] ?? '');
      if (isStored) texts[typeId] = stored[typeId] ?? '';
    }
    this.drafts.setStored(stored);
    this.update({ texts });
  }

  setTexts(changes: Texts): void {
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
      await this.#services.addConsultation(saved);
      this.drafts.setStored({});
    }
    // What was typed while the request ran is not part of that consultation.
    const typedSince = Object.entries(this.state.texts).filter(([id, text]) => text !== saved[Number(id)]);
    this.update({ texts: Object.fromEntries(typedSince) });
    this.drafts.schedule();
    return hasText(saved);
  }
}
