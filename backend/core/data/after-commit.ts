type Callbacks = Map<unknown, () => void>;

/** The callbacks of each open transaction, outermost first. Transactions are synchronous, so one stack serves all. */
const pending: Callbacks[] = [];

/**
 * Runs the callback when the current transaction has committed, or at once if none is open. A rollback drops it. Of
 * several with the same key, one runs.
 */
export function afterCommit(callback: () => void, key: unknown = callback): void {
  const innermost = pending.at(-1);
  if (innermost) innermost.set(key, callback);
  else callback();
}

/** Wraps a transaction. The callbacks of a savepoint pass to the transaction around it. */
export function withAfterCommit<Result>(isSavepoint: boolean, transaction: () => Result): Result {
  const callbacks: Callbacks = new Map();
  let result: Result;
  pending.push(callbacks);
  try {
    result = transaction();
  } finally {
    pending.pop();
  }
  for (const [key, callback] of callbacks) {
    if (isSavepoint) afterCommit(callback, key);
    else runLogged(callback);
  }
  return result;
}

/** The write is committed: a failing callback must not make the caller believe otherwise. */
function runLogged(callback: () => void): void {
  try {
    callback();
  } catch (error) {
    console.error('[db] a step after a commit failed:', error);
  }
}
