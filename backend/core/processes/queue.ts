/** Runs tasks one at a time per key, in the order in which they were added. Different keys don't wait for each other. */
export class SerialQueue<Key = string> {
  readonly #tails = new Map<Key, Promise<unknown>>();

  /** Returns the task's own outcome. A failed task doesn't hold up the next. */
  run<Result>(key: Key, task: () => Result | Promise<Result>): Promise<Result> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(task);
    const release = () => this.#tails.get(key) === tail && this.#tails.delete(key);
    const tail: Promise<unknown> = result.then(release, release);
    this.#tails.set(key, tail);
    return result;
  }

  /** Resolves once the tasks added so far have ended. */
  async settled(): Promise<void> {
    await Promise.all(this.#tails.values());
  }
}
