import type { HealthNetFile } from '#shared/healthnet/records.ts';
import { settleSend } from '../../cns/cns.ts';
import { type Database, type DoctorData, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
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
    db.run`
      UPDATE cns_memos SET rejected_file_id = ${id}, file_id = NULL, updated_at = datetime('now')
      WHERE file_id = ${id}`;
    announce('healthnet', doctor);
    return requireFile(db, id);
  });
}

/** What the CNS told the user about an upload of which nobody knows whether it arrived. */
export async function settleFac(here: DoctorData, id: number, received: boolean): Promise<HealthNetFile> {
  if (requireFile(here.db, id).upload !== 'unknown') refuseHealthNet('locked');
  await settleSend(here, facUpload(here, id), received);
  return requireFile(here.db, id);
}
