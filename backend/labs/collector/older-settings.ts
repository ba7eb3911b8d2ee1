/*
 * Adds the folders that were stored per doctor to the one collector setting of this computer. A
 * client reads them from a JSON file and any other computer from the doctor's database; both
 * readers return rows and an off switch, so the takeover treats them alike. `runRound` calls this
 * before it reads the configuration, so it runs again and again and relies on `moved` to skip
 * doctors already done.
 */
import { z } from 'zod';
import { isDay } from '#shared/dates.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, userDataFile } from '../../core/data/installation.ts';
import { readJson } from '../../core/files/files.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { readSetting } from '../../db/settings.ts';
import { type FolderRow, folderRow, getRegiboxConfig, setRegiboxConfig } from './settings.ts';

/**
 * Keeps a failure that returns with each round from filling the log. It lives in memory, so a
 * restart logs the failure once more.
 */
const logged = new Set<DoctorCode>();

/** Earlier versions kept the watched folders with each doctor. Takes them over, once per doctor. */
export function moveRegiboxSettingsToThisComputer(doctors: readonly DoctorCode[]): void {
  for (const doctor of doctors) {
    // Read anew for each doctor, because the write below replaces whole lists: values taken before
    // the loop would drop the rows of the doctor before.
    const { enabled, rows, excluded, moved } = getRegiboxConfig();
    if (moved.includes(doctor)) continue;
    try {
      const older = getIsClient() ? readClientFile(doctor) : readDatabase(doctor);
      // With nothing to take over, the doctor is not marked as moved, so settings that turn up
      // later are still found.
      if (!older.rows.length && !older.isOff) continue;
      setRegiboxConfig({
        // A practice that was collecting must not stop unnoticed.
        enabled: enabled || (!older.isOff && older.rows.some(({ active }) => active)),
        rows: [...rows, ...older.rows],
        excluded: older.isOff ? [...excluded, doctor] : excluded,
        moved: [...moved, doctor],
      });
      const off = older.isOff ? `; not collected (switch was off): ${doctor}` : '';
      console.log(
        `[regibox] old settings moved to this computer: doctors ${doctor}, ${older.rows.length} folders${off}`,
      );
    } catch (error) {
      if (!logged.has(doctor))
        console.error(`[regibox] old settings of doctor ${doctor} not moved yet`, error);
      logged.add(doctor);
    }
  }
}

function readDatabase(doctor: DoctorCode) {
  const db = databaseOf(doctor);
  const stored = db.all<OlderRow & { is_active: number | null }>`
    SELECT type, path, start_from, is_active FROM regibox ORDER BY id`;
  const switched = readSetting(db, 'isRegiboxEnabled')?.trim();
  // A missing or blank switch doesn't count as off. The first test is needed because `Number('')`
  // is 0 as well.
  return {
    rows: stored.flatMap((row) => rowOf(doctor, row, row.is_active === 1)),
    isOff: Boolean(switched) && Number(switched) === 0,
  };
}

const entry = z.union([
  z.string().transform((path) => ({ path })),
  z.object({ path: z.string(), start_from: z.string().nullish() }),
]);
const clientFile = z.object({ directories: z.record(z.string(), z.array(entry)).optional() }).optional();

function readClientFile(doctor: DoctorCode) {
  const file = clientFile.parse(readJson(userDataFile('doctors', doctor, 'regiboxClient.json')));
  // The keys of `directories` become the row types. The file has no switch per folder, so each row
  // counts as active.
  const rows = Object.entries(file?.directories ?? {}).flatMap(([type, entries]) =>
    entries.flatMap((each) => rowOf(doctor, { ...each, type }, true)),
  );
  return { rows, isOff: false };
}

interface OlderRow {
  type: string | null;
  path: string | null;
  start_from?: string | null;
}

/** The same table holds the folders of scanners, which are left out. */
function rowOf(doctor: DoctorCode, { type, path, start_from }: OlderRow, active: boolean): FolderRow | [] {
  // Cuts a time off the day: "2024-05-06 10:00" gives "2024-05-06". What is then no day becomes
  // null, which sets no start.
  const day = start_from?.slice(0, 10) ?? '';
  const row = { doctor, type: type ?? '', path: path ?? '', startFrom: isDay(day) ? day : null, active };
  return folderRow.safeParse(row).data ?? [];
}
