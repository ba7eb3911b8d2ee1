import { Observable } from './observable.ts';

/** In milliseconds. */
const SAVE_DELAY = 100;

/** JSON state in the window's session storage: it survives a reload and a lost server, and ends with the window. */
export class KeptObservable<State> extends Observable<State> {
  readonly #storageKey: string;
  #saving: ReturnType<typeof setTimeout> | undefined;

  constructor(storageKey: string, empty: State) {
    super({ ...empty, ...JSON.parse(sessionStorage.getItem(storageKey) ?? '{}') });
    this.#storageKey = storageKey;
    addEventListener('pagehide', () => this.#save());
  }

  protected override update(changes: Partial<State>): void {
    // Changes are written together. Before the next frame, that would hold up the key that was just typed.
    this.#saving ??= setTimeout(() => this.#save(), SAVE_DELAY);
    super.update(changes);
  }

  #save(): void {
    if (this.#saving === undefined) return;
    clearTimeout(this.#saving);
    this.#saving = undefined;
    try {
      sessionStorage.setItem(this.#storageKey, JSON.stringify(this.state));
    } catch (error) {
      console.error('[storage] what was typed will not survive a reload:', error);
    }
  }
}
