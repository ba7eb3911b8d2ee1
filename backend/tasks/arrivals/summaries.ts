import { setTimeout as pause } from 'node:timers/promises';
import { summarizeLabResult } from '#shared/labs/summary.ts';
import { type LabSummary, nobody } from '#shared/tasks/task.ts';
import { type Database, type DoctorData, type Sql, sql } from '../../core/database.ts';
import { version } from '../../core/processes/version.ts';
import { readSetting, storeSetting } from '../../db/settings.ts';
import { resolveStoredFile } from '../../files/files.ts';
import { offerValues, storedLabReport } from '../../labs/labs.ts';
import { changeTasks } from '../store/change-tasks.ts';
import { listShownDocuments } from '../store/documents.ts';
import type { TaskRow } from '../store/rows.ts';

const BATCH = 20;
const PAUSE_MS = 50;

type Unread = TaskRow & { isOpen: 0 | 1 };

/**
 * Reads the abnormal values of the lab results that have no summary yet: those of open tasks first. One whose bytes
 * can't be had now, because a disk is away or a restore is running, is left for the next time.
 */
export async function fillLabSummaries(data: DoctorData): Promise<void> {
  const { db } = data;
  let before: Sql = sql.none;
  let hasChanged = false;
  for (;;) {
    const tasks = db.all<Unread>`SELECT *, done_at IS NULL AS isOpen FROM tasks
      WHERE lab_summary IS NULL AND deleted_at IS NULL AND source = 'regibox' AND file_id IS NOT NULL ${before}
      ORDER BY done_at IS NULL DESC, id DESC LIMIT ${BATCH}`;
    const last = tasks.at(-1);
    if (!last) break;
    before = sql`AND (done_at IS NULL, id) < (${last.isOpen}, ${last.id})`;
    const read: { task: Unread; summary: LabSummary }[] = [];
    for (const task of tasks) {
      const summary = await summaryOf(data, task);
      if (summary) read.push({ task, summary });
    }
    if (!writeSummaries(data, read)) hasChanged = true;
    await pause(PAUSE_MS);
  }
  if (hasChanged) await fillLabSummaries(data);
}

const READ_BY = 'lab-summaries-read-by';

/**
 * This version may read what an earlier one couldn't. A result without an XML stays as it is. Only after an update:
 * reading thousands in vain slows everybody down.
 */
export function forgetUnreadable(db: Database): void {
  if (readSetting(db, READ_BY) === version) return;
  db.transaction(() => {
    const { changes } = db.run`UPDATE tasks SET lab_summary = NULL
      WHERE lab_summary LIKE '%"unreadable":true%' AND lab_summary NOT LIKE '%"xmlFileId":null%'`;
    if (changes) storeSetting(db, READ_BY, version);
  });
}

/** Counts the values of all results of the request, as far as no later one repeats them. */
async function summaryOf({ db, doctor }: DoctorData, task: Unread): Promise<LabSummary | null> {
  const current = listShownDocuments(db, task).flatMap(({ id, isSuperseded }) => (isSuperseded ? [] : id));
  const files = db.all<{ id: number; uuid: Buffer | null; type: 'xml' }>`
    SELECT max(id) AS id, uuid, 'xml' AS type FROM files
    WHERE coalesce(parent_id, id) IN ${sql.list(current)} AND lower(type) = 'xml'
    GROUP BY coalesce(parent_id, id) ORDER BY coalesce(parent_id, id) <> ${current[0]}, id`;
  const reports = [];
  for (const file of files) {
    if (!(await resolveStoredFile(doctor, file, { isThumbnail: true }))) return null;
    const report = await storedLabReport(doctor, file);
    if (report?.sections.length) offerValues(db, file.id);
    reports.push(report ?? []);
  }
  const readable = reports.flat();
  const { patient, matricules } = readable[0] ?? {};
  return {
    xmlFileId: files[0]?.id ?? null,
    ...summarizeLabResult({ sections: readable.flatMap(({ sections }) => sections) }),
    who:
      task.patient_id === null && (patient?.lastName || patient?.firstName)
        ? { surname: patient.lastName ?? '', name: patient.firstName ?? '', matricule: matricules?.[0] ?? '' }
        : null,
    ...(!readable.length && { unreadable: true }),
  };
}

/**
 * Returns false if a task has changed meanwhile, perhaps by another document: it is left for its next summary. Nobody
 * lists the done ones anew.
 */
function writeSummaries(data: DoctorData, read: readonly { task: Unread; summary: LabSummary }[]): boolean {
  const { db } = data;
  return changeTasks(data, nobody, (changes) => {
    let isWhole = true;
    for (const { task, summary } of read) {
      const { changes: written } = db.run`UPDATE tasks SET lab_summary = ${JSON.stringify(summary)}
        WHERE id = ${task.id} AND change_no = ${task.change_no}`;
      if (!written) isWhole = false;
      else if (task.isOpen) changes.touch(task);
    }
    return isWhole;
  });
}
