import { z } from 'zod';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { openToRead } from '../../db/database-file.ts';
import { databaseOf, heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { readJsonSetting, writeSetting } from '../../db/settings.ts';
import { keepLaterTexts } from '../../record/record.ts';
import { keepLaterLinks } from './later-links.ts';
import { compareAgain, databaseToCompare, isComparedAgain, markAsCompared } from './stage.ts';

/** What became of the fixed texts and chronic lists that colleagues wrote after the backup. */
export const LATER_TEXTS = 'texts-since-backup';
const outcomeSchema = z.object({
  /** Whose texts were kept. */
  patients: z.array(z.string()),
  /** The replaced database or a colleague's can't be read, so that texts may be missing. */
  isIncomplete: z.boolean(),
});

type Outcome = z.infer<typeof outcomeSchema>;

export const readLaterTexts = (db: Database): Outcome | null =>
  outcomeSchema.safeParse(readJsonSetting(db, LATER_TEXTS)).data ?? null;

/** Runs at the start after a restore, before anybody works in the restored database. */
export async function compareReplacedDatabases(): Promise<void> {
  for (const doctor of heldDoctors()) {
    keepLinks(doctor);
    const file = databaseToCompare(doctor, 'texts');
    if (!file) continue;
    try {
      const here = { doctor, db: databaseOf(doctor) };
      const found = heldColleagues(doctor).length ? await compare(here, file) : null;
      // Whoever has closed the notice needn't read at each start that a colleague's database is still away.
      const shown = isComparedAgain(doctor) && readLaterTexts(here.db);
      const outcome = found && {
        patients: [...new Set([...(shown ? shown.patients : []), ...found.patients])],
        isIncomplete: found.isIncomplete && (shown === false || !!shown?.isIncomplete),
      };
      const isWorthTelling = outcome?.isIncomplete || outcome?.patients.length;
      writeSetting(here.db, doctor, LATER_TEXTS, isWorthTelling ? JSON.stringify(outcome) : null);
      // It may lie on a drive that is connected later.
      if (isAnyAway(doctor)) compareAgain(doctor);
      else markAsCompared(doctor, 'texts');
    } catch (error) {
      // The next start tries again.
      console.error(`[backup] the restored database of doctor ${doctor} can't be compared:`, error);
    }
  }
}

/** Only at the first start: later, the cards know better. */
function keepLinks(doctor: DoctorCode): void {
  const file = databaseToCompare(doctor, 'links');
  if (!file) return;
  let replaced: Database | undefined;
  try {
    replaced = openToRead(file);
    keepLaterLinks({ doctor, db: databaseOf(doctor) }, replaced);
  } catch (error) {
    console.error(`[backup] the replaced database of doctor ${doctor} tells no links:`, error);
  } finally {
    replaced?.close();
    markAsCompared(doctor, 'links');
  }
}

const isAnyAway = (doctor: DoctorCode): boolean =>
  otherDoctors(doctor).length < heldColleagues(doctor).length;

async function compare(here: DoctorData, file: string): Promise<Outcome> {
  let replaced: Database | undefined;
  try {
    const opened = openToRead(file);
    replaced = opened;
    const patients = await inPieces(() => keepLaterTexts(here, opened));
    return { patients, isIncomplete: isAnyAway(here.doctor) };
  } catch (error) {
    console.error(`[backup] the replaced database of doctor ${here.doctor} can't be read:`, error);
    return { patients: [], isIncomplete: true };
  } finally {
    replaced?.close();
  }
}
