import { localDay, startOfDay } from '#shared/dates.ts';
import { billingPeriod, facRefusal, readyMemos } from '#shared/healthnet/billing-month.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { type Columns, type Database, type DoctorData, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { healthNetConfig } from '../config.ts';
import { refusalText, refuseHealthNet } from '../healthnet-operation.ts';
import { buildFacFile } from '../messages/fac.ts';
import { queryCnsFiles } from '../records/files.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { queryCnsOrdonnances } from '../records/ordonnances.ts';
import { loadPatientsById, providerCode } from '../records/people.ts';
import { billerCodeOf } from './connection.ts';
import { indexFac } from './file-memos.ts';

/** Puts all memos that are ready into the month's billing file, which leaves with the next exchange. */
export function queueFacOfMonth({ db, doctor }: DoctorData): { fileId: number } {
  const [today, config] = [localDay(), healthNetConfig()];
  return db.transaction(() => {
    if (facRefusal(queryCnsFiles(db, sql`file.kind = 'FAC'`), today, config)) refuseHealthNet('facLimit');
    const period = billingPeriod(today, config);
    const memos = memosToSend(db, today);
    if (!memos.length) refuseHealthNet('facEmpty');
    const { id: fileId } = db.run`
      INSERT INTO cns_files (kind, direction, name, period, state) VALUES ('FAC', 'up', '', ${period}, 'queued')`;
    writeFac(db, fileId, memos, nextSequence(db, period));
    db.run`
      UPDATE cns_memos SET file_id = ${fileId}, rejected_file_id = NULL, updated_at = datetime('now')
      WHERE id IN ${sql.list(memos.map(({ id }) => id))}`;
    announce('healthnet', doctor);
    return { fileId };
  });
}

/** The memos for the CNS that no billing file carries and nothing blocks. */
function memosToSend(db: Database, today: string): HealthNetMemo[] {
  const waiting = queryCnsMemos(
    db,
    sql`mode = 'TP' AND file_id IS NULL AND rebilled = 0 AND classed = 0 AND billed_patient = 0`,
  );
  const courses = queryCnsOrdonnances(
    db,
    sql`course.patient_id IN ${sql.list(waiting.map(({ patientId }) => patientId))}`,
  );
  return readyMemos(waiting, () => undefined, courses, today, healthNetConfig()).reverse();
}

/** The place after the last letter of the period, rejected files included. */
function nextSequence(db: Database, period: string): number {
  const last = db.value<string | null>`
    SELECT max(reference) FROM cns_files WHERE kind = 'FAC' AND direction = 'up' AND period = ${period}`;
  return last ? placeOf(last) + 1 : 0;
}

const placeOf = (reference: string) => Math.max(0, reference.charCodeAt(reference.length - 1) - 65);

/** Builds the file from its memos as they stand today, and stores it. */
function writeFac(
  db: Database,
  fileId: number,
  memos: readonly HealthNetMemo[],
  sequence: number,
  columns: Columns = {},
): void {
  const sendDate = localDay();
  const patients = loadPatientsById(
    db,
    memos.map(({ patientId }) => patientId),
  );
  const newYear = startOfDay(`${sendDate.slice(0, 4)}-01-01`);
  const earlier = db.value<number>`
    SELECT count(*) FROM cns_files WHERE kind = 'FAC' AND id < ${fileId} AND created_at >= ${newYear}`!;
  const { name, reference, xml, totals } = buildFacFile(
    {
      period: db.value<string>`SELECT period FROM cns_files WHERE id = ${fileId}`!,
      sequence,
      billerCode: billerCodeOf(db),
      sendDate,
      sendNumber: earlier + 1,
      executantCode: providerCode(db),
      memos: memos.map((memo) => ({ memo, matricule: patients[memo.patientId]?.matricule ?? '' })),
    },
    healthNetConfig(),
  );
  update(db, 'cns_files', fileId, {
    name,
    reference,
    totals: JSON.stringify(totals),
    content: Buffer.from(xml),
    indexed_at: sql`datetime('now')`,
    updated_at: sql`datetime('now')`,
    ...columns,
  });
  indexFac(
    db,
    fileId,
    memos.map(({ number }) => number),
  );
}

/**
 * Builds a queued billing file anew just before it leaves, since its memos may have been edited or deleted. From then on
 * its name, reference and bytes never change. Returns false if it can't leave: none of the memos is left, or one has a
 * problem, which is stored.
 */
export function refreshFacBeforeSending({ db, doctor }: DoctorData, fileId: number): boolean {
  return db.transaction(() => {
    const memos = queryCnsMemos(db, sql`file_id = ${fileId}`).reverse();
    announce('healthnet', doctor);
    if (!memos.length) {
      db.run`DELETE FROM cns_file_memos WHERE file_id = ${fileId}`;
      db.run`DELETE FROM cns_files WHERE id = ${fileId}`;
      return false;
    }
    const reference = db.value<string>`SELECT reference FROM cns_files WHERE id = ${fileId}`!;
    try {
      const final = { final_at: sql`datetime('now')`, reject_reason: null };
      db.transaction(() => writeFac(db, fileId, memos, placeOf(reference), final));
      return true;
    } catch (error) {
      // The stored content may bill what was deleted since.
      const problem = error instanceof Refusal ? refusalText(error) : (error as Error).message;
      console.error('[healthnet] FAC not rebuilt for sending', fileId, problem);
      update(db, 'cns_files', fileId, { reject_reason: problem.slice(0, 300) });
      return false;
    }
  });
}
