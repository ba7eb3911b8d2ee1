import type { HealthNetFile, HealthNetMemo } from '#shared/healthnet/records.ts';
import { settleSend } from '../../cns/cns.ts';
import { type Database, type DoctorData, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { requireMemo } from '../memos/memos.ts';
import { queryCnsFiles } from '../records/files.ts';
import { facUpload } from './fac-upload.ts';

export const requireFile = (db: Database, id: number): HealthNetFile =>
  queryCnsFiles(db, sql`file.id = ${id}`)[0] ?? refuseHealthNet('notFound');

/** The CNS has rejected a billing file, or it can't leave: its memos can be sent in another one. */
export function rejectFac({ db, doctor }: DoctorData, id: number, reason: string): HealthNetFile {
  return db.transaction(() => {
    const { kind, state, upload, replyAt } = requireFile(db, id);
    const isStopped = state === 'queued' && upload === 'stopped';
    if (kind !== 'FAC' || replyAt || (state !== 'sent' && !isStopped)) refuseHealthNet('locked');
    update(db, 'cns_files', id, {
      state: 'rejected',
      reject_reason: reason,
      updated_at: sql`datetime('now')`,
    });
    releaseMemos(db, id);
    announce('healthnet', doctor);
    return requireFile(db, id);
  });
}

/** The memos of a file, or one of them, can be sent in another one. */
export function releaseMemos(db: Database, fileId: number, memoId?: number): void {
  db.run`
    UPDATE cns_memos SET rejected_file_id = ${fileId}, file_id = NULL, updated_at = datetime('now')
    WHERE file_id = ${fileId} AND ${memoId ? sql`id = ${memoId}` : sql`1`}`;
}

/** The CNS has answered a memo's billing file without a word about the memo, and says that it doesn't have it. */
export function releaseMemo({ db, doctor }: DoctorData, id: number): HealthNetMemo {
  return db.transaction(() => {
    const { fileId, patientId, now } = requireMemo(db, id);
    if (!now.isPassedOver || !fileId) return refuseHealthNet('locked');
    releaseMemos(db, fileId, id);
    announce('healthnet', doctor, { patientId });
    return requireMemo(db, id);
  });
}

/** What the CNS told the user about an upload of which nobody knows whether it arrived. */
export async function settleFac(here: DoctorData, id: number, received: boolean): Promise<HealthNetFile> {
  if (requireFile(here.db, id).upload !== 'unknown') refuseHealthNet('locked');
  await settleSend(here, facUpload(here, id), received);
  return requireFile(here.db, id);
}
