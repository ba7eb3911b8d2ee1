import { parseMoment } from '#shared/dates.ts';
import { type Columns, type Database, insert, listTableColumns } from '../core/database.ts';
import { openToRead } from './database-file.ts';
import { recordedStep } from './migrations.ts';
import { lastNumber, listCountingTables, NUMBERS_ELSEWHERE, raiseLastNumber } from './numbers.ts';
import { storeSetting } from './settings.ts';

/** Since when nobody knows what was written in this database's place: a moment, or "" if not even that is known. */
export const UNKNOWN_SINCE = 'data-unknown-since';

/**
 * Lets a copy go on where the replaced database was: no number is given again, and who signs in are today's people with
 * today's passwords and rights. Call it once the copy is migrated, before anybody works in it.
 */
export function takeOver(
  db: Database,
  replacedFile: string | null,
  lastKnown: readonly Sequence[] = [],
): void {
  const replaced = replacedFile === null ? null : readReplaced(db, replacedFile);
  db.transaction(() => {
    db.run`DELETE FROM settings WHERE key = ${UNKNOWN_SINCE}`;
    for (const { name, seq } of replaced?.sequences ?? lastKnown) raiseLastNumber(db, name, seq);
    if (!replaced) skipUnknownNumbers(db);
    raiseLastNumber(db, NUMBERS_ELSEWHERE, lastNumber(db, 'invoices'));
    if (!replaced) return;
    const columns = listTableColumns(db, 'users');
    db.run`DELETE FROM users`;
    for (const user of replaced.users)
      insert(
        db,
        'users',
        Object.fromEntries(Object.entries(user).filter(([column]) => columns.includes(column))),
      );
  });
}

export interface Sequence {
  name: string;
  seq: number;
}

/** Returns null for a database that is gone, damaged, or no later state of the copy. */
function readReplaced(copy: Database, file: string): { sequences: Sequence[]; users: Columns[] } | null {
  let replaced: Database | undefined;
  try {
    replaced = openToRead(file);
    const sequences = readSequences(replaced);
    const users = replaced.all<Columns>`SELECT * FROM users`;
    const installId = copy.value<string>`SELECT install_id FROM exchange_install`;
    const isKnown = replaced.value`SELECT 1 FROM (
      SELECT install_id FROM exchange_install UNION ALL SELECT install_id FROM exchange_former_installs)
      WHERE install_id = ${installId}`;
    // Where the copy has just run the steps of a newer version, these may have given numbers.
    const isSameVersion = recordedStep(replaced) === recordedStep(copy);
    // They count the series and fill the outbox from rows, of which the later state may have fewer.
    const tables = listCountingTables(copy).filter((table) => table !== 'outbox');
    const isLower = (table: string) => lastNumber(replaced!, table) < lastNumber(copy, table);
    if (!isKnown || (isSameVersion && tables.some(isLower))) return null;
    return { sequences, users };
  } catch (error) {
    console.warn(`[db] the replaced database can't be read: ${(error as Error).message}`);
    return null;
  } finally {
    replaced?.close();
  }
}

export const readSequences = (db: Database): Sequence[] =>
  db.all<Sequence>`SELECT name, seq FROM sqlite_sequence`;

/** More than a practice writes on a day. */
const INVOICES_A_DAY = 200;
const INVOICES_OF_UNKNOWN_DAYS = 10_000;
const printedIds = ['invoices', 'dent_estimations'];
/** The other numbers are printed nowhere, and may have larger gaps. */
const ROWS = 1_000_000;

/** Nobody knows which numbers were given since the copy was made, so it goes on well above them. */
function skipUnknownNumbers(db: Database): void {
  const since = markedAt(db);
  const days = since && Math.max(1, Math.ceil((Date.now() - parseMoment(since)!.getTime()) / 86_400_000));
  const invoices = days ? days * INVOICES_A_DAY : INVOICES_OF_UNKNOWN_DAYS;
  // One without rows so far has no sequence yet.
  const tables = listCountingTables(db);
  const thisYears = `invoices of ${new Date().getFullYear()}`;
  for (const name of new Set([...tables, ...readSequences(db).map((each) => each.name), thisYears]))
    raiseLastNumber(
      db,
      name,
      lastNumber(db, name) + (printedIds.includes(name) || !tables.includes(name) ? invoices : ROWS),
    );
  storeSetting(db, UNKNOWN_SINCE, since ?? '');
}

/** When the database was last known to be the practice's own, in UTC. */
export const markedAt = (db: Database): string | null =>
  db.value<string | null>`SELECT substr(mark, 1, 19) FROM exchange_install` ?? null;
