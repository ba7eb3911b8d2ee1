/** A page can't follow a call through its promises. Only imports would need that, to wait for each other's writes. */
export class AsyncLocalStorage {
  getStore(): undefined {}

  run<Result>(_: unknown, work: () => Result): Result {
    return work();
  }
}
