import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { type DoctorData, sql } from '../../core/database.ts';
import { resolveStoredFile } from '../../files/files.ts';
import { storedLabReport } from '../reports.ts';
import { type InboxRow, inboxColumns, metadataOf } from './delivery.ts';

/**
 * Rows from earlier versions lack their digest, laboratory and person. Fills them in from the stored bytes for the
 * rows that a delivery could match, so that its transaction reads no file.
 */
export async function completeOlderRows(
  { db, doctor }: DoctorData,
  names: string[],
  reference: string | null,
): Promise<void> {
  const rootIds = sql`(SELECT coalesce(parent_id, id) FROM files WHERE source = 'regibox' AND name IN ${sql.list(names)})`;
  const named = db.all<InboxRow>`SELECT ${inboxColumns} FROM files
    WHERE (id IN ${rootIds} OR parent_id IN ${rootIds}) AND source = 'regibox'`;
  for (const row of named.filter(({ sha256 }) => !sha256)) {
    const path = await resolveStoredFile(doctor, row);
    if (!path) continue;
    const hash = createHash('sha256');
    await pipeline(createReadStream(path), hash);
    db.run`UPDATE files SET regibox_sha256 = ${hash.digest('hex')} WHERE uuid = ${row.uuid}`;
  }

  const ofReference = reference
    ? db.all<InboxRow>`SELECT ${inboxColumns} FROM files
        WHERE source = 'regibox' AND regibox_reference = ${reference} AND regibox_lab IS NULL`
    : [];
  for (const row of [...named, ...ofReference]) {
    const report = row.type === 'xml' && !(row.lab && row.person) && (await storedLabReport(doctor, row));
    if (!report) continue;
    const { lab, person } = metadataOf(report);
    db.run`UPDATE files
      SET regibox_lab = coalesce(regibox_lab, ${lab}), regibox_person = coalesce(regibox_person, ${person})
      WHERE id IN (${row.id}, ${row.parentId})`;
  }
}
