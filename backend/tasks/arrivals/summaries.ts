import { setTimeout as pause } from 'node:timers/promises';
import { summarizeLabResult } from '#shared/labs/summary.ts';
import { type LabSummary, nobody } from '#shared/tasks/task.ts';
import { type DoctorData, type Sql, sql } from '../../core/database.ts';
import { resolveStoredFile } from '../../files/files.ts';
import { storedLabReport } from '../../labs/labs.ts';
import { changeTasks } from '../store/change-tasks.ts';

const BATCH = 20;
const PAUSE_MS = 50;

interface Unread {
  id: number;
  uuid: string;
  patientId: number | null;
  isOpen: 0 | 1;
  xmlId: number | null;
  xml: Buffer | null;
}

/**
 * Reads the abnormal values of the lab results that have no summary yet: those of open tasks first. One whose bytes
 * can't be had now, because a disk is away or a restore is running, is left for the next time.
 */
export async function fillLabSummaries(data: DoctorData): Promise<void> {
  const { db, doctor } = data;
  let before: Sql = sql.none;
  for (;;) {
    const tasks = db.all<Unread>`
      SELECT tasks.id, tasks.uuid, tasks.patient_id AS patientId, tasks.done_at IS NULL AS isOpen,
        xml.id AS xmlId, xml.uuid AS xml
      FROM tasks JOIN files AS file ON file.id = tasks.file_id
        LEFT JOIN files AS xml ON xml.id = (SELECT max(id) FROM files
          WHERE (id = file.id OR parent_id = file.id) AND lower(type) = 'xml')
      WHERE tasks.lab_summary IS NULL AND tasks.deleted_at IS NULL AND tasks.source = 'regibox' ${before}
      ORDER BY tasks.done_at IS NULL DESC, tasks.id DESC LIMIT ${BATCH}`;
    const last = tasks.at(-1);
    if (!last) return;
    before = sql`AND (tasks.done_at IS NULL, tasks.id) < (${last.isOpen}, ${last.id})`;
    const read: { task: Unread; summary: LabSummary }[] = [];
    for (const task of tasks) {
      const summary = await summaryOf(doctor, task);
      if (summary) read.push({ task, summary });
    }
    writeSummaries(data, read);
    await pause(PAUSE_MS);
  }
}

const unreadable: LabSummary = { xmlFileId: null, count: 0, first: [], who: null, unreadable: true };

async function summaryOf(
  doctor: DoctorData['doctor'],
  { xmlId, xml, patientId }: Unread,
): Promise<LabSummary | null> {
  if (xmlId === null) return unreadable;
  const file = { id: xmlId, uuid: xml, type: 'xml' };
  if (!(await resolveStoredFile(doctor, file, { isThumbnail: true }))) return null;
  const report = await storedLabReport(doctor, file);
  if (!report) return { ...unreadable, xmlFileId: xmlId };
  const { patient, matricules } = report;
  return {
    xmlFileId: xmlId,
    ...summarizeLabResult(report),
    who:
      patientId === null && (patient.lastName || patient.firstName)
        ? { surname: patient.lastName ?? '', name: patient.firstName ?? '', matricule: matricules[0] ?? '' }
        : null,
  };
}

/** A task that got another document meanwhile is left for its next summary. Nobody lists the done ones anew. */
function writeSummaries(data: DoctorData, read: readonly { task: Unread; summary: LabSummary }[]): void {
  const { db } = data;
  changeTasks(data, nobody, (changes) => {
    for (const { task, summary } of read) {
      const { changes: written } = db.run`UPDATE tasks SET lab_summary = ${JSON.stringify(summary)}
        WHERE id = ${task.id} AND lab_summary IS NULL`;
      if (written && task.isOpen) changes.touch(task);
    }
  });
}
