import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { WindowDoctor } from '../../data/operations.ts';
import { Composer } from '../../prescriptions/composer/store.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { RecordStore } from './record-store.ts';

/**
 * One window with a patient's record open, at the server or at a client workstation: the real stores, without the page
 * that shows them.
 */
export class RecordWindow {
  store: RecordStore;
  composer: Composer;
  isOpen = false;
  isReady = false;
  hasDialog = false;
  #isStale = false;
  #isReading = false;

  constructor(
    readonly name: string,
    readonly patientId: number,
  ) {
    this.store = new RecordStore(name, patientId);
    this.composer = new Composer(name, patientId);
  }

  open(): void {
    this.isOpen = true;
    void this.refresh();
  }

  /** Reads the record again after a change, as its page does: one request at a time, and again after an outage. */
  async refresh(): Promise<void> {
    this.#isStale = true;
    if (this.#isReading) return;
    this.#isReading = true;
    while (this.#isStale && this.isOpen) {
      this.#isStale = false;
      const { store, composer } = this;
      try {
        await Promise.all([store.load(), composer.load()]);
        if (store === this.store) this.isReady = this.isOpen;
      } catch {
        this.#isStale = true;
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
    }
    this.#isReading = false;
  }

  /** A dialog covers the record until it is closed. */
  async inDialog(task: () => Promise<unknown>): Promise<void> {
    this.hasDialog = true;
    await task();
    this.hasDialog = false;
  }

  /** Goes to another page, which asks about a visit that isn't saved. */
  async leave(isSaving: boolean): Promise<void> {
    const { store, composer } = this;
    if (!(await store.saveFixedDataOrAsk({ canStay: true }))) return;
    try {
      if (store.visit.isEdited) await (isSaving ? store.visit.save() : store.visit.drafts.flush());
    } catch {
      return;
    }
    this.isOpen = false;
    this.isReady = false;
    store.visit.release();
    composer.drafts.flushQuietly();
    await store.saveFixedDataOrAsk({ canStay: false });
  }

  /** Closes the window once all is stored, and opens another. */
  async reload(): Promise<void> {
    try {
      await this.store.flush();
      await this.composer.drafts.flush();
    } catch {
      return;
    }
    this.isReady = false;
    this.store = new RecordStore(this.name, this.patientId);
    this.composer = new Composer(this.name, this.patientId);
    this.open();
  }

  /** The save of a form that was opened with these values. */
  editor(name: 'update-consultation-data', loaded: object) {
    let save!: ReturnType<typeof useEdit<typeof name>>;
    const Form = () => {
      save = useEdit(name, { loaded, describe: () => ({ name: '' }) });
      return null;
    };
    renderToStaticMarkup(createElement(WindowDoctor, { value: this.name }, createElement(Form)));
    return save;
  }
}
