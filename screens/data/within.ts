/** Waits no longer than that for a promise. Returns undefined if it isn't settled by then. */
export const within = <Value>(milliseconds: number, promise: Promise<Value>): Promise<Value | undefined> =>
  Promise.race([promise, new Promise<undefined>((done) => setTimeout(done, milliseconds))]);
