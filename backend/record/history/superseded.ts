import { groupBy } from '#shared/group-by.ts';
import { isFinal, type LabContents, supersedes } from '#shared/labs/superseded.ts';
import { type Database, sql } from '../../core/database.ts';

interface Delivered extends LabContents {
  id: number;
  lab: string | null;
  reference: string;
  person: string | null;
  /** The day and time of its files. */
  createdAt: string;
  isNoted: 0 | 1;
}

/**
 * Finds the lab results that a complete one of the same request replaces. They are no longer listed, except those with
 * a note or a title that somebody gave them. Each laboratory numbers its own requests, so a reference alone doesn't name one.
 *
 * A correction may come with any status, also after the complete result, and an older version may come late. So a result
 * is replaced only by one that came after it and whose files aren't older.
 */
export function findSupersededResults(
  db: Database,
  fileIds: readonly number[],
): Map<number, 'hidden' | 'noted'> {
  // A later version may have come under the same names, into the rows of the earlier one. Imports title every result.
  const delivered = db.all<Delivered>`
    SELECT file.id, regibox_lab AS lab, regibox_reference AS reference, regibox_examination_status AS status,
      regibox_titles AS titles, regibox_person AS person, coalesce(created_at, '') AS createdAt,
      (SELECT regibox_analyses FROM files WHERE (id = file.id OR parent_id = file.id) AND type = 'xml') AS analyses,
      batch_id IS NULL AND trim(concat(title, description)) <> '' AS isNoted
    FROM files AS file JOIN (
      SELECT id, count(*) OVER (PARTITION BY regibox_lab, regibox_reference) AS deliveries FROM files
      WHERE id IN ${sql.list(fileIds)} AND regibox_reference <> '') AS request ON request.id = file.id
    WHERE deliveries > 1
    ORDER BY (SELECT max(coalesce(regibox_backup_id, id)) FROM files WHERE id = file.id OR parent_id = file.id) DESC`;
  const superseded = new Map<number, 'hidden' | 'noted'>();
  for (const results of groupBy(delivered, ({ lab, reference }) => JSON.stringify([lab, reference])).values())
    for (const [index, result] of results.entries())
      if (results.slice(0, index).some((later) => replaces(later, result)))
        superseded.set(result.id, result.isNoted ? 'noted' : 'hidden');
  return superseded;
}

const replaces = (later: Delivered, earlier: Delivered): boolean =>
  isFinal(later.status) &&
  later.createdAt >= earlier.createdAt &&
  !haveOtherNumbers(later, earlier) &&
  supersedes(later, earlier);

/** A mother's record may hold her newborn's results too. Without a number, a name may only be spelt in another way. */
const haveOtherNumbers = (one: Delivered, other: Delivered): boolean =>
  one.person !== other.person && [one, other].every(({ person }) => /^\d/.test(person ?? ''));
