/*
 * Reads the top-level files of the given cards in one query, then asks findSupersededResults about
 * those with a laboratory reference and turns its map into two flags on each file.
 */
import type { PatientFile } from '#shared/records/aggregate.ts';
import { type Database, sql } from '../../core/database.ts';
import { findSupersededResults } from './superseded.ts';

/** The originals that the CNS sent back are reached through their documents, not listed. */
const CNS_ORIGINALS = 'cns-original';

/** Lists the files of a patient's history, newest first, without their extracted text. */
export const listHistoryFiles = (db: Database, patientIds: readonly number[]): PatientFile[] => {
  // A file may have several children. The subquery picks the highest child id, so the join never
  // doubles a row.
  const files = db.all<PatientFile>`SELECT file.id, file.patient_id, file.name, file.type, file.source, file.title, file.description,
      file.content_type, file.created_at, file.uploaded_at, file.backend_file_id, file.regibox_reference,
      file.regibox_examination_status, file.regibox_titles, file.regibox_has_lab_data,
      child.id AS child_file_id, child.name AS child_file_name, child.type AS child_file_type
    FROM files AS file INDEXED BY idx_files_patient_id
    LEFT JOIN files AS child ON child.id = (SELECT max(id) FROM files WHERE parent_id = file.id)
    WHERE file.patient_id IN ${sql.list(patientIds)} AND file.parent_id IS NULL
      AND file.source IS NOT ${CNS_ORIGINALS}
    ORDER BY file.id DESC`;
  const superseded = findSupersededResults(
    db,
    files.flatMap(({ id, regibox_reference }) => (regibox_reference ? id : [])),
  );
  // A result marked "noted" gets is_replaced but not is_superseded, and one marked "hidden" gets
  // both. A file that isn't in the map gets false twice.
  return files.map((file) => ({
    ...file,
    is_replaced: superseded.has(file.id),
    is_superseded: superseded.get(file.id) === 'hidden',
  }));
};
