import { canonicalJson } from '#shared/json.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { sha256Hex } from '../core/sha256.ts';

interface CreatingRequest {
  /** The idempotency key, the same for every attempt. Without one, every call writes. */
  key: string | undefined;
  /** The operation's route. One key may serve several operations. */
  operation: string;
  input: object;
}

/**
 * Writes once per key, and gives every repetition the first answer. The key is stored in the same transaction, so it
 * exists exactly when the written rows do.
 */
export function createOnce<Answer>(
  db: Database,
  { key, operation, input }: CreatingRequest,
  write: () => Answer,
): Answer {
  return db.transaction(() => {
    if (!key) return write();
    const digest = sha256Hex(canonicalJson(input));
    const stored = db.get<{ digest: string; answer: string | null }>`
      SELECT input_digest AS digest, answer FROM created_once
      WHERE request_key = ${key} AND operation = ${operation}`;
    if (stored) {
      const answer = stored.answer === null ? undefined : JSON.parse(stored.answer);
      return stored.digest === digest ? answer : refuse('already_stored', { answer });
    }
    const answer = write();
    db.run`DELETE FROM created_once WHERE created_at < datetime('now', '-56 days')`;
    db.run`
      INSERT INTO created_once (request_key, operation, input_digest, answer)
      VALUES (${key}, ${operation}, ${digest}, ${JSON.stringify(answer)})`;
    return answer;
  });
}

/** The key of a call that another call makes: the same again when that one is repeated. */
export const keyOfNestedCall = (key: string, operation: string, doctor: string, input: object): string =>
  sha256Hex(canonicalJson([key, operation, doctor, input]));
