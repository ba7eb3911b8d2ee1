import { hash } from 'node:crypto';
import type { Database } from '../../core/database.ts';

/** Of all drafts together: what was typed in the last hours. */
const KEPT_MARKS = 20_000;

/**
 * What was merged into a draft, or has left it for a visit or prescription. It is written in the same transaction: after
 * a crash, windows repeat what they had sent, and must not bring a line back.
 */
export interface DraftMarks {
  add(mark: string): void;
  has(mark: string): boolean;
}

/** A text is noted by its hash, so that no copy of it outlives the record. */
export const markOfText = (text: string): string => hash('sha256', text, 'base64');

export function draftMarks(db: Database, patientId: number, key: string, typeId: number): DraftMarks {
  const draft = `${patientId} ${key} ${typeId}`;
  return {
    add(mark) {
      const { id } = db.run`INSERT OR REPLACE INTO draft_marks (draft, mark) VALUES (${draft}, ${mark})`;
      db.run`DELETE FROM draft_marks WHERE id <= ${id - KEPT_MARKS}`;
    },
    has: (mark) => !!db.value`SELECT 1 FROM draft_marks WHERE draft = ${draft} AND mark = ${mark}`,
  };
}
