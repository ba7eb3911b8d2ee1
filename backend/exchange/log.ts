/*
 * Keeps the record of exports and imports in exchange_log and answers questions from it. Both
 * directions share the table, so the queries filter by direction. The ids of past exports matter
 * later: when a package comes in, hasForgottenPackage compares what its sender received from here
 * with the exports logged here, and a gap means that this database is behind. The owner's code and
 * name are read from the doctors table.
 */
import { utcMoment } from '#shared/dates.ts';
import type { ExchangePeriod } from '#shared/exchange.ts';
import { type Database, insert, listTableColumns } from '../core/database.ts';
import { version } from '../core/processes/version.ts';

interface LogEntry {
  direction: 'export' | 'import';
  packageId: string;
  exportedAt: string;
  period: ExchangePeriod;
  categories: readonly string[];
  /**
   * Stored as JSON. listEarlierImports looks in it for the key copy, the id of the copy made
   * before an import; without it, that import isn't offered for going back.
   */
  counts: object;
  fileName: string;
  sourceDoctorCode: string | null;
  sourceMachineHash: string | null;
  /** The practice user of the call. */
  userId: number | null;
}

/** A failure doesn't undo what is done. Returns the entry's id. */
export function writeExchangeLog(db: Database, entry: LogEntry): number | null {
  try {
    return insert(db, 'exchange_log', {
      direction: entry.direction,
      package_id: entry.packageId,
      created_at: utcMoment(),
      exported_at: entry.exportedAt,
      period_mode: entry.period.mode,
      period_from: entry.period.fromUtc,
      period_to: entry.period.toUtc,
      categories: JSON.stringify(entry.categories),
      counts: JSON.stringify(entry.counts),
      file_name: entry.fileName,
      source_doctor_code: entry.sourceDoctorCode,
      source_machine_hash: entry.sourceMachineHash,
      user_id: entry.userId,
      app_version: version,
    });
  } catch (error) {
    console.error('exchange_log write failed:', error);
    return null;
  }
}

/** When this database's records were last exported, in UTC. */
export const lastExportTime = (db: Database): string | null =>
  db.value<string | null>`SELECT max(exported_at) FROM exchange_log WHERE direction = 'export'` ?? null;

export interface ExchangeDoctor {
  id: number;
  code: string | null;
  name: string | null;
}

/** Whose database it is. */
export function readExchangeDoctor(db: Database): ExchangeDoctor | null {
  // Without a doctors table the query below would throw, so no columns means no doctor.
  if (!listTableColumns(db, 'doctors').length) return null;
  // Empty parts become null, which concat_ws leaves out: "Dr", "" and "B" give "Dr B" with one
  // space. If all are empty, the name is null. Of several doctors, the highest id counts.
  return (
    db.get<ExchangeDoctor>`
      SELECT id, code_prestataire AS code,
        nullif(trim(concat_ws(' ', nullif(title, ''), nullif(name, ''), nullif(surname, ''))), '') AS name
      FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1` ?? null
  );
}

interface ReceivedPackage {
  packageId: string;
  doctorCode: string | null;
  machineHash: string | null;
  exportedAt: string;
}

/**
 * A package taken in twice has two log entries, but appears once if these four values agree. A
 * missing time becomes '', which sorts before any timestamp when times are compared as text.
 */
export const listReceivedPackages = (db: Database): ReceivedPackage[] =>
  db.all`SELECT DISTINCT package_id AS packageId, source_doctor_code AS doctorCode, source_machine_hash AS machineHash,
      coalesce(exported_at, '') AS exportedAt
    FROM exchange_log WHERE direction = 'import' AND package_id IS NOT NULL`;

/** Whether others received a package from here that this database, restored since, knows nothing of. */
export const hasForgottenPackage = (
  db: Database,
  received: readonly ReceivedPackage[],
  own: Pick<ReceivedPackage, 'doctorCode' | 'machineHash'>,
): boolean =>
  received.some(
    ({ packageId, doctorCode, machineHash }) =>
      doctorCode === own.doctorCode &&
      machineHash === own.machineHash &&
      !db.value`SELECT 1 FROM exchange_log WHERE direction = 'export' AND package_id = ${packageId}`,
  );
