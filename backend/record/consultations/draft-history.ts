import type { Database } from '../../core/database.ts';

const KEPT_VERSIONS = 50;
const KEPT_DRAFTS = 200;

/**
 * The latest versions of a draft. Windows type on versions that others have changed or saved meanwhile; with these steps,
 * a merge doesn't bring back what is gone. In memory only: after a restart, merges are a little less exact.
 */
class DraftHistory {
  /** `isRest`: what was left after a visit or prescription had taken its part. */
  #versions: { text: string; isRest?: boolean }[] = [{ text: '' }];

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

  /** The last version is what a visit or prescription has left. */
  noteRest(): void {
    this.#versions = this.#versions.with(-1, { ...this.#versions.at(-1)!, isRest: true });
  }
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
