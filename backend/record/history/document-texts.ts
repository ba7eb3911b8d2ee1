import { parseJson } from '#shared/json.ts';
import { fold, searchWords } from '#shared/text.ts';
import { type Database, sql } from '../../core/database.ts';

/** Where the searched words occur in the extracted texts of a patient's documents: an excerpt by the document's id. */
export function findDocumentTexts(
  db: Database,
  patientIds: readonly number[],
  query: string,
): Record<number, string> {
  const words = searchWords(query);
  const found: Record<number, string> = {};
  const files = db.all<{ id: number; content: string }>`
    SELECT coalesce(parent_id, id) AS id, content FROM files INDEXED BY idx_files_patient_id
    WHERE patient_id IN ${sql.list(patientIds)} AND content <> ''`;
  for (const { id, content } of files) {
    // Older lab results hold their data here.
    if (content.startsWith('{') && parseJson(content)) continue;
    const excerpts = excerptsOf(content, words);
    if (excerpts.length) found[id] = [found[id] ?? [], excerpts].flat().join(' … ');
  }
  return found;
}

/** A page's text may have no lines, so it is read in pieces that end between two words. */
function excerptsOf(text: string, words: readonly string[]): string[] {
  const folded = fold(text);
  const present = words.filter((word) => folded.includes(word));
  if (!present.length) return [];
  const pieces = text.match(/\S[\s\S]{0,300}(?=\s|$)/g) ?? [];
  const chosen = present.flatMap((word) => pieces.find((piece) => fold(piece).includes(word)) ?? []);
  return [...new Set(chosen)];
}
