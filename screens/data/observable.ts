import { useSyncExternalStore } from 'react';

/** State that lives outside React. It is replaced on every change, never mutated. */
export class Observable<State> {
  readonly #listeners = new Set<() => void>();
  #state: State;

  constructor(initial: State) {
    this.#state = initial;
  }

  get state(): State {
    return this.#state;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  protected update(changes: Partial<State>): void {
    this.#state = { ...this.#state, ...changes };
    for (const listener of this.#listeners) listener();
  }
}

/** Redraws the component only when the selected value changes. `select` must not build a new object. */
export function useSlice<State, Slice>(source: Observable<State>, select: (state: State) => Slice): Slice {
  return useSyncExternalStore(source.subscribe, () => select(source.state));
}
