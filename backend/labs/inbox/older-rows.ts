import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { resolveStoredFile } from '../../files/files.ts';
import { storedLabReport } from '../reports.ts';
import { type InboxRow, inboxColumns, metadataOf } from './delivery.ts';

/**
 * Rows from earlier versions lack their digest, laboratory, person and analyses. Fills them in from the stored bytes for
 * the rows that a delivery could match, so that its transaction reads no file.
 */
export async function completeOlderRows(
  data: DoctorData,
  names: string[],
  reference: string | null,
): Promise<void> {
  const { db, doctor } = data;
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
  await completeFromXml(data, named);
  if (reference) await completeRequest(data, reference);
}

const completeRequest = (data: DoctorData, reference: string): Promise<void> =>
  completeFromXml(
    data,
    data.db.all<InboxRow>`SELECT ${inboxColumns} FROM files
      WHERE source = 'regibox' AND regibox_reference = ${reference}`,
  );

async function completeFromXml({ db, doctor }: DoctorData, rows: readonly InboxRow[]): Promise<void> {
  for (const row of rows) {
    const isComplete = row.type !== 'xml' || (row.lab && row.person && row.analyses);
    const report = !isComplete && (await storedLabReport(doctor, row));
    if (!report) continue;
    const { lab, person, analyses } = metadataOf(report);
    db.run`UPDATE files
      SET regibox_lab = coalesce(regibox_lab, ${lab}), regibox_person = coalesce(regibox_person, ${person})
      WHERE id IN (${row.id}, ${row.parentId})`;
    db.run`UPDATE files SET regibox_analyses = ${analyses} WHERE uuid = ${row.uuid} AND regibox_analyses IS NULL`;
  }
}

/** For results that lay side by side before their analyses were compared. A step of the schema asks for it. */
export const completeOlderRequest: OutboxTask<{ reference: string }> = {
  kind: 'lab-request',
  entry: z.object({ reference: z.string() }),
  run: ({ reference }, data) => completeRequest(data, reference),
};
