import { Observable } from './observable.ts';

/** In milliseconds. */
const SAVE_DELAY = 100;

/** JSON state in the window's session storage: it survives a reload and a lost server, and ends with the window. */
export class KeptObservable<State> extends Observable<State> {
  readonly #storageKey: string;
  #saving: ReturnType<typeof setTimeout> | undefined;

  constructor(storageKey: string, empty: State) {
    super({ ...empty, ...readKept<State>(storageKey) });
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
    keepInSession(this.#storageKey, this.state);
  }
}

export const readKept = <Value>(place: string | undefined): Value | null =>
  place ? JSON.parse(sessionStorage.getItem(place) ?? 'null') : null;

let isOver = false;
/** From now on, this page keeps nothing: the next one, which loads at once, is to find something else in its places. */
export function stopKeeping(): void {
  isOver = true;
}

/**
 * Null removes what is kept. The place of what belongs to an account holds the doctor's code: after a change of server,
 * it is found and put aside by that.
 */
export function keepInSession(place: string, value: unknown): void {
  if (isOver) return;
  try {
    if (value === null) sessionStorage.removeItem(place);
    else sessionStorage.setItem(place, JSON.stringify(value));
  } catch (error) {
    console.error('[storage] what was typed will not survive a reload:', error);
  }
}
