import { canonicalJson } from '#shared/json.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { Database } from '../core/database.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';

interface CreatingRequest {
  /** The idempotency key, the same for every attempt. Without one, every call creates. */
  key: string | undefined;
  /** The operation's route. One key may serve several operations. */
  operation: string;
  input: object;
}

/**
 * Writes once per key, and gives every repetition the first answer. The key is stored in the same transaction, so it
 * exists exactly when the written rows do.
 */
export function createOnce<Answer>(db: Database, request: CreatingRequest, write: () => Answer): Answer {
  return db.transaction(() => {
    const stored = findAnswer<Answer>(db, request);
    if (stored) return stored.answer;
    const before = countChanges(db);
    const answer = write();
    // An answer such as "this number belongs to somebody" has created nothing, and may be another one next time.
    if (countChanges(db) > before) storeAnswer(db, request, answer);
    return answer;
  });
}

const attempts = new SerialQueue<string>();

/**
 * The same for what an outside service creates. Its answer can only be stored afterwards, so a repetition that arrives
 * while the service is still at work waits for it.
 */
export function createOutsideOnce<Answer>(
  db: Database,
  request: CreatingRequest,
  create: () => Answer | Promise<Answer>,
): Promise<Answer> {
  const attempt = async () => {
    const stored = findAnswer<Answer>(db, request);
    if (stored) return stored.answer;
    const answer = await create();
    storeAnswer(db, request, answer);
    return answer;
  };
  return request.key ? attempts.run(`${request.operation} ${request.key}`, attempt) : attempt();
}

/** The key of a call that another call makes: the same again when that one is repeated. */
export const keyOfNestedCall = (key: string, operation: string, doctor: string, input: object): string =>
  sha256Hex(canonicalJson([key, operation, doctor, input]));

const digestOf = ({ input }: CreatingRequest) => sha256Hex(canonicalJson(input));
const countChanges = (db: Database) => db.value<number>`SELECT total_changes()`!;

/** Refuses a key that was used with another input. */
function findAnswer<Answer>(db: Database, request: CreatingRequest): { answer: Answer } | undefined {
  const { key, operation } = request;
  if (!key) return undefined;
  const stored = db.get<{ digest: string; answer: string | null }>`
    SELECT input_digest AS digest, answer FROM created_once
    WHERE request_key = ${key} AND operation = ${operation}`;
  if (!stored) return undefined;
  const answer = stored.answer === null ? undefined : JSON.parse(stored.answer);
  return stored.digest === digestOf(request) ? { answer } : refuse('already_stored', { answer });
}

function storeAnswer(db: Database, request: CreatingRequest, answer: unknown): void {
  const { key, operation } = request;
  if (!key) return;
  db.run`DELETE FROM created_once WHERE created_at < datetime('now', '-56 days')`;
  db.run`
    INSERT OR REPLACE INTO created_once (request_key, operation, input_digest, answer)
    VALUES (${key}, ${operation}, ${digestOf(request)}, ${JSON.stringify(answer)})`;
}
