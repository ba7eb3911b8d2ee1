/** Resolves after a time, or rejects when the signal fires. */
export function setTimeout<Value>(
  ms?: number,
  value?: Value,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Value | undefined> {
  return new Promise((resolve, reject) => {
    // Thrown in here, it rejects the promise, and no timer is started.
    signal?.throwIfAborted();
    const timer = globalThis.setTimeout(() => {
      // A signal may outlive many timers, and would otherwise collect their listeners.
      signal?.removeEventListener('abort', abort);
      resolve(value);
    }, ms);
    const abort = () => {
      clearTimeout(timer);
      reject(signal!.reason);
    };
    signal?.addEventListener('abort', abort, { once: true });
  });
}

/**
 * Uses the setTimeout above, not the browser's, so it gives a promise.
 */
export const setImmediate = () => setTimeout(0);
