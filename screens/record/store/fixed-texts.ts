import type { FixedDataConflict, FixedDataSaveItem } from '#shared/records/fixed-data.ts';
import { mergeFixedDataTexts } from '#shared/records/text-conflict.ts';
import { Observable } from '../../data/observable.ts';
import { Drafts, type Texts, typeIdsOf } from './drafts.ts';
import { createQueue, type Queue } from './queue.ts';

export interface FixedField {
  text: string;
  /** The stored text that `text` was written over. The back end refuses a save once that has changed. */
  base: string;
  status: 'idle' | 'saving' | 'saved' | 'error';
  error?: unknown;
  /** A draft that was never saved, left by a window that closed or was reloaded mid-sentence. */
  recovered?: string;
}

export interface Conflict {
  typeId: number;
  theirs: string;
  mine: string;
  changedHere: boolean;
  changedAt: string | null;
}

export interface FixedTextServices {
  queue: Queue;
  /** Keeps what isn't stored yet over a reload; see `Drafts`. */
  place?: string;
  writeDraft(typeId: number, text: string, base: string): Promise<unknown>;
  save(items: FixedDataSaveItem[]): Promise<{ conflicts: FixedDataConflict[] }>;
  /** Asks the user, and returns the text to keep for each conflict. */
  resolve(conflicts: Conflict[]): Promise<Texts>;
  isRetryable(error: unknown): boolean;
}

export const emptyField: FixedField = { text: '', base: '', status: 'idle' };
const SAVED_MARK_DURATION = 2_500;

/**
 * The fixed data of one patient. A field is saved when it is left. While it is typed in, only a draft is stored: every
 * save would add a version to its history.
 */
export class FixedTexts extends Observable<Readonly<Record<number, FixedField>>> {
  readonly drafts: Drafts;
  readonly #services: FixedTextServices;
  /** Saves wait for each other, dialog included, so that the page never conflicts with itself. */
  readonly #saves = createQueue();
  #isLoaded = false;

  constructor(services: FixedTextServices) {
    super({});
    this.#services = services;
    const wanted = () => {
      const drafts = typeIdsOf(this.state).map((typeId) => {
        const { text, base, recovered = '' } = this.field(typeId);
        return [typeId, text === base ? recovered : text];
      });
      return Object.fromEntries(drafts);
    };
    // The merged draft is only for a window that crashed: half a sentence of somebody else's must not be saved here.
    const write = async (typeId: number, text: string, base: string) => {
      await services.writeDraft(typeId, text, base || this.field(typeId).base);
    };
    this.drafts = new Drafts({ ...services, write, wanted });
    for (const [typeId, recovered] of Object.entries(this.drafts.kept))
      this.#change(Number(typeId), { recovered });
  }

  field(typeId: number): FixedField {
    return this.state[typeId] ?? emptyField;
  }

  get unsavedTypeIds(): number[] {
    return typeIdsOf(this.state).filter((typeId) => this.field(typeId).text !== this.field(typeId).base);
  }

  /** Takes the texts that were just read. An edited field keeps its text and its base. */
  receive(stored: Texts, drafts: Texts): void {
    const edited = this.unsavedTypeIds;
    for (const typeId of typeIdsOf(this.state, stored)) {
      const text = stored[typeId] ?? '';
      const isNews = !edited.includes(typeId) && text !== this.field(typeId).text;
      if (!isNews) continue;
      // A draft on offer that went with a save was being typed at another workstation.
      const isGone = this.#isLoaded && !drafts[typeId];
      const recovered = isGone ? undefined : this.field(typeId).recovered;
      this.#change(typeId, { text, base: text, recovered });
      if (isGone) this.drafts.setStored({ ...this.drafts.state.stored, [typeId]: '' });
    }
    // Drafts that appear later are being typed at another workstation.
    if (this.#isLoaded) return;
    this.#isLoaded = true;
    const { kept } = this.drafts;
    const found = typeIdsOf(drafts).filter(
      (typeId) => !(typeId in kept) && drafts[typeId]?.trim() !== this.field(typeId).text.trim(),
    );
    for (const typeId of found) this.#change(typeId, { recovered: drafts[typeId] });
    const offered = Object.fromEntries(found.map((typeId) => [typeId, drafts[typeId]!]));
    this.drafts.setStored({ ...this.drafts.state.stored, ...offered });
    if (typeIdsOf(kept).length) this.drafts.schedule();
  }

  setText(typeId: number, text: string): void {
    this.#change(typeId, { text, status: 'idle' });
    this.drafts.schedule();
  }

  /** Shows a text that is known to be stored, such as a restored version. */
  setStored(typeId: number, text: string): void {
    this.#change(typeId, { text, base: text, status: 'idle' });
    this.drafts.schedule();
  }

  /** The draft is merged, because the stored text may have changed since it was typed. */
  takeRecovered(typeId: number): void {
    const { text, recovered = '' } = this.field(typeId);
    const merged = recovered.startsWith(text.trimEnd()) ? recovered : mergeFixedDataTexts(text, recovered);
    this.setText(typeId, merged);
    this.dropRecovered(typeId);
  }

  dropRecovered(typeId: number): void {
    this.#change(typeId, { recovered: undefined });
    this.drafts.schedule();
  }

  discard(): void {
    for (const typeId of this.unsavedTypeIds) this.setStored(typeId, this.field(typeId).base);
  }

  /** Saves one edited field, or all of them. Conflicts are put to the user until none is left. */
  save(only?: number): Promise<void> {
    return this.#saves(async () => {
      const typeIds = this.unsavedTypeIds.filter((typeId) => only === undefined || typeId === only);
      if (typeIds.length === 0) return;
      for (const typeId of typeIds) this.#change(typeId, { status: 'saving' });
      try {
        for (let open = typeIds; open.length > 0; ) {
          const sent = open;
          const conflicts = await this.#services.queue(() => this.#send(sent));
          await this.#resolve(conflicts);
          open = conflicts.map((conflict) => conflict.fixed_data_type_id);
        }
      } catch (error) {
        console.error('Error saving fixed data:', error);
        for (const typeId of typeIds) {
          if (this.field(typeId).status !== 'saved') this.#change(typeId, { status: 'error', error });
        }
        throw error;
      }
    });
  }

  async #send(typeIds: number[]): Promise<FixedDataConflict[]> {
    // A save moves a draft that differs from its text into the history, so a half-typed one is replaced first.
    await this.drafts.writeNow().catch((error) => {
      if (this.#services.isRetryable(error)) throw error;
    });
    const items = typeIds.map((typeId) => {
      const { text, base } = this.field(typeId);
      return { fixed_data_type_id: typeId, text, base_text: base };
    });
    const { conflicts } = await this.#services.save(items);
    for (const { fixed_data_type_id: typeId, text } of items) {
      if (conflicts.some((conflict) => conflict.fixed_data_type_id === typeId)) continue;
      this.#change(typeId, { base: text, status: 'saved' });
      setTimeout(() => {
        if (this.field(typeId).status === 'saved') this.#change(typeId, { status: 'idle' });
      }, SAVED_MARK_DURATION);
    }
    this.drafts.schedule();
    return conflicts;
  }

  async #resolve(refused: FixedDataConflict[]): Promise<void> {
    const conflicts = refused.map(({ fixed_data_type_id: typeId, text, changed_at }): Conflict => {
      const { text: mine, base } = this.field(typeId);
      return {
        typeId,
        theirs: text ?? '',
        mine,
        changedHere: mine.trim() !== base.trim(),
        changedAt: changed_at,
      };
    });
    const toAsk = conflicts.filter(({ mine, theirs }) => mine.trim() !== theirs.trim());
    const chosen = toAsk.length > 0 ? await this.#services.resolve(toAsk) : {};
    for (const { typeId, theirs } of conflicts)
      this.#change(typeId, { text: chosen[typeId] ?? theirs, base: theirs });
  }

  #change(typeId: number, changes: Partial<FixedField>): void {
    const field = { ...this.field(typeId), ...changes };
    // Whoever was typing it has saved it.
    const isSaved = field.recovered && field.base.includes(field.recovered.trim());
    this.update({ [typeId]: isSaved ? { ...field, recovered: undefined } : field });
  }
}
