import { isObject, parseJson } from '#shared/json.ts';
import { afterCommit } from '../../core/data/after-commit.ts';
import { type Database, sql } from '../../core/database.ts';
import { draftHistory } from './draft-history.ts';
import { draftMarks, markOfText } from './draft-marks.ts';
import type { DraftKey } from './drafts.ts';

/* Drafts are shared: what one window saves as a visit, another one may still show, and save once more. */

/** Notes that a draft went into a visit or a prescription. */
export function noteFiled(
  db: Database,
  patientId: number,
  key: DraftKey,
  typeId: number,
  text: string,
): void {
  const marks = draftMarks(db, patientId, key, typeId);
  for (const line of linesOf(text)) marks.add(markOfText(line));
  afterCommit(() => draftHistory(db, patientId, key, typeId).noteRest());
}

/** Returns the lines, or items of a list, that went into a visit or prescription and have left the draft. */
export function filedLines(
  db: Database,
  patientId: number,
  key: DraftKey,
  typeId: number,
  text: string,
): string[] {
  const marks = draftMarks(db, patientId, key, typeId);
  const filed = linesOf(text).filter((line) => marks.has(markOfText(line)));
  if (!filed.length) return [];
  const stored = db.value<string | null>`SELECT text FROM auto_savings
    WHERE patient_id = ${patientId} AND ${sql.named(key)} = ${typeId}`;
  const present = linesOf(stored ?? '');
  return filed.filter((line) => !present.includes(line));
}

/** The lines of a text, the medicines or analyses of a list, or all measures together. */
function linesOf(text: string): string[] {
  const value = parseJson(text);
  if (Array.isArray(value)) return value.map((item) => JSON.stringify({ ...item, tmp: undefined }));
  return isObject(value) ? [text] : text.split('\n').filter(Boolean);
}
