import { setTimeout as wait } from 'node:timers/promises';
import { extractLabSamples, type LabTrendSample, type LabTrendSource } from '#shared/charts/lab-samples.ts';
import { isDay } from '#shared/dates.ts';
import { personOfReport } from '#shared/labs/person.ts';
import type { LabReport } from '#shared/labs/report.ts';
import { type DoctorData, sql } from '../core/database.ts';
import { resolveStoredFile } from '../files/files.ts';
import { storedLabReport } from '../labs/labs.ts';

/** Only a file that a restore is still fetching takes this long to find. */
const RESTORE_PATIENCE_MS = 2000;

/** The reports are cached by uuid, so their samples live as long as they do. */
const samplesOfReport = new WeakMap<LabReport, LabTrendSample[]>();

export async function collectLabTrendSources({ db, doctor }: DoctorData, patientIds: readonly number[]) {
  const rows = db.all<{ id: number; uuid: Buffer | null; type: string; created_at: string | null }>`
    SELECT xml.id, xml.uuid, xml.type, xml.created_at FROM files AS root
    JOIN files AS xml ON xml.id = root.id OR xml.parent_id = root.id
    WHERE root.patient_id IN ${sql.list(patientIds)} AND root.parent_id IS NULL AND xml.type = 'xml'
      AND (root.content_type = 1 OR xml.regibox_has_lab_data = 1)
    ORDER BY xml.id`;
  const patience = wait(RESTORE_PATIENCE_MS, 'restoring' as const, { ref: false });

  const outcomes = await Promise.all(
    rows.map(async (row): Promise<LabTrendSource | 'restoring' | 'unreadable'> => {
      const path = await Promise.race([resolveStoredFile(doctor, row), patience]);
      if (path === 'restoring') return path;
      const report = path && (await storedLabReport(doctor, row).catch(() => null));
      // Several patients' results would put strangers' values on the chart.
      if (!report || !personOfReport(report)) return 'unreadable';
      if (!samplesOfReport.has(report)) samplesOfReport.set(report, extractLabSamples(report));
      const day = row.created_at?.slice(0, 10) ?? '';
      return {
        fileId: row.id,
        fallbackDate: isDay(day) ? day : null,
        receivedAt: row.created_at,
        samples: samplesOfReport.get(report)!,
      };
    }),
  );
  return {
    sources: outcomes.filter((outcome) => typeof outcome === 'object'),
    files: rows.length,
    unreadableFiles: outcomes.filter((outcome) => outcome === 'unreadable').length,
    restoringFiles: outcomes.filter((outcome) => outcome === 'restoring').length,
  };
}
