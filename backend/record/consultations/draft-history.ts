import type { Database } from '../../core/database.ts';

const KEPT_VERSIONS = 50;
const KEPT_ATTEMPTS = 50;
const KEPT_LINES = 200;
const KEPT_DRAFTS = 200;

/**
 * What happened to a draft lately. Windows type on versions that others have changed or saved meanwhile; with these
 * steps, a merge doesn't bring back what is gone. In memory only: after a restart, merges are a little less exact.
 */
class DraftHistory {
  /** `isRest`: what was left after a visit or prescription had taken its part. */
  #versions: { text: string; isRest?: boolean }[] = [{ text: '' }];
  #attempts: string[] = [];
  #filed: string[] = [];

  add(text: string): void {
    if (text !== this.#versions.at(-1)?.text)
      this.#versions = [...this.#versions, { text }].slice(-KEPT_VERSIONS);
  }

  /**
   * The changes from a version to the present text: each visit or prescription that took its part, and the typing between
   * them. Merged at once, they would look like a new text, and bring back what was taken.
   */
  changesSince(base: string, now: string): { before: string; after: string }[] {
    const start = this.#versions.findLastIndex(({ text }) => text === base);
    const since = start < 0 ? [] : this.#versions.slice(start + 1);
    const taken = since.filter(({ isRest }, index) => isRest || since[index + 1]?.isRest);
    const texts = [base, ...taken.map(({ text }) => text), now];
    return texts.slice(1).map((after, index) => ({ before: texts[index]!, after }));
  }

  noteAttempt(attempt: string): void {
    this.#attempts = [...this.#attempts, attempt].slice(-KEPT_ATTEMPTS);
  }

  hasMerged = (attempt: string): boolean => this.#attempts.includes(attempt);

  /** Notes lines, or items of a list, that went into a visit or prescription. */
  noteFiled(lines: readonly string[]): void {
    this.#filed = [...this.#filed, ...lines].slice(-KEPT_LINES);
    this.#versions = this.#versions.with(-1, { ...this.#versions.at(-1)!, isRest: true });
  }

  wasFiled = (line: string): boolean => this.#filed.includes(line);
}

const ofDatabases = new WeakMap<Database, Map<string, DraftHistory>>();

export function draftHistory(db: Database, patientId: number, key: string, typeId: number): DraftHistory {
  const name = `${patientId} ${key} ${typeId}`;
  const all = ofDatabases.get(db) ?? new Map<string, DraftHistory>();
  ofDatabases.set(db, all);
  const history = all.get(name) ?? new DraftHistory();
  // The draft that was used last moves to the end.
  all.delete(name);
  all.set(name, history);
  const [oldest = ''] = all.keys();
  if (all.size > KEPT_DRAFTS) all.delete(oldest);
  return history;
}
