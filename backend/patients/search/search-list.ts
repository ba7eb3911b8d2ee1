import { foldName } from '#shared/patients/names.ts';
import { type Database, sql } from '../../core/database.ts';
import { askWorker } from '../../core/processes/worker.ts';
import type { listTasks } from './lists.worker.ts';

/** The search index: one line per live card, most recently changed first. */
export interface FoldedCards {
  lines: string;
  ids: Uint32Array;
  /** Where each line begins, and at last where the text ends. */
  starts: Uint32Array;
}

/** A card that holds a searched text. */
export interface FoldedCard {
  id: number;
  surname: string;
  maidenName: string;
  name: string;
  matricule: string;
  /** The digits of each phone, with commas between. */
  phones: string;
}

export function foldCards(db: Database, which = sql.none): FoldedCards {
  // As one text, a hundred thousand cards come out of the database in a fifth of the time.
  const cards = JSON.parse(
    db.value<string>`SELECT json_group_array(json_array(id, concat_ws('|', surname, ifnull(maiden_name, ''), name,
      CAST(matricule AS TEXT), ifnull(phone_clean, ''))) ORDER BY updated_at DESC, id DESC)
      FROM patients WHERE deleted_at IS NULL ${which}`!,
  ) as [id: number, line: string][];
  const lines = cards.map(([, line]) => `${foldName(line)}\n`);
  const starts = new Uint32Array(lines.length + 1);
  for (const [index, line] of lines.entries()) starts[index + 1] = starts[index]! + line.length;
  return { lines: lines.join(''), ids: Uint32Array.from(cards, ([id]) => id), starts };
}

/**
 * Returns the accepted cards whose line contains all words of one of the sets, up to the limit from the recently
 * written cards and again from the others, most recently changed first.
 */
export function findFoldedCards(
  db: Database,
  sets: readonly (readonly string[])[],
  isMeant: (card: FoldedCard) => boolean,
  limit = Number.POSITIVE_INFINITY,
): number[] {
  const list = listOf(db) ?? install(db, startOf(db), foldCards(db));
  list.rewritten ??= foldCards(db, sql`AND id IN ${sql.list([...list.changed.keys()])}`);
  const idsIn = (cards: FoldedCards, isMeant: (card: FoldedCard) => boolean): number[] => {
    const found = new Set(sets.flatMap((words) => linesHolding(cards, words, isMeant, limit)));
    return Array.from(found, (line) => cards.ids[line]!);
  };
  return [
    ...idsIn(list.rewritten, isMeant),
    ...idsIn(list.all, (card) => !list.changed.has(card.id) && isMeant(card)),
  ];
}

/** Looking for one word through the whole text is many times faster than going from card to card. */
function linesHolding(
  { lines, ids, starts }: FoldedCards,
  words: readonly string[],
  isMeant: (card: FoldedCard) => boolean,
  limit: number,
): number[] {
  const [longest = '', ...others] = words.toSorted((one, next) => next.length - one.length);
  if (!longest) return [];
  const found: number[] = [];
  let line = 0;
  for (let at = lines.indexOf(longest); at >= 0; at = lines.indexOf(longest, starts[++line])) {
    while (starts[line + 1]! <= at) line++;
    const text = lines.slice(starts[line], starts[line + 1]! - 1);
    if (!others.every((word) => text.includes(word))) continue;
    const [surname = '', maidenName = '', name = '', matricule = '', phones = ''] = text.split('|');
    if (isMeant({ id: ids[line]!, surname, maidenName, name, matricule, phones })) found.push(line);
    if (found.length === limit) break;
  }
  return found;
}

interface SearchList {
  all: FoldedCards;
  /** The cards that this connection has written since, each with the number of the change. */
  changed: Map<number, number>;
  /** Those that are still live, as they are now; nothing after each change. */
  rewritten: FoldedCards | null;
  /** SQLite's count of what other connections have written. */
  version: number;
}
const lists = new WeakMap<Database, SearchList>();
const MANY_CHANGES = 1000;

/** Builds a doctor's search index in a worker. A search that doesn't wait for this builds it synchronously. */
export async function prepareSearch(db: Database): Promise<void> {
  const list = listOf(db);
  if (db.file === ':memory:' || (list && list.changed.size < MANY_CHANGES)) return;
  if (!preparing.has(db)) {
    const start = startOf(db);
    const folded = worker
      .foldCards(db.file)
      .then((all) => void install(db, start, all))
      .catch((error) => console.error('[patients] the search folds the cards itself:', error));
    preparing.set(
      db,
      folded.finally(() => preparing.delete(db)),
    );
  }
  if (!list) await preparing.get(db);
}
const preparing = new WeakMap<Database, Promise<void>>();
const worker = askWorker<typeof listTasks>('patients-lists');

const listOf = (db: Database): SearchList | undefined => {
  const list = lists.get(db);
  return list?.version === versionOf(db) ? list : undefined;
};

const versionOf = (db: Database) => db.value<number>`PRAGMA data_version`!;

/** The version from which a new index starts. Later changes are applied on top of it. */
const startOf = (db: Database) => ({ version: versionOf(db), change: watchCards(db).count });

function install(db: Database, start: ReturnType<typeof startOf>, all: FoldedCards): SearchList {
  const { changed } = watchCards(db);
  for (const [id, change] of changed) if (change <= start.change) changed.delete(id);
  const list = { all, changed, rewritten: null, version: start.version };
  lists.set(db, list);
  return list;
}

const watched = new WeakMap<Database, { changed: Map<number, number>; count: number }>();

/** Tracks every card that this connection writes, from whichever feature. */
function watchCards(db: Database) {
  const known = watched.get(db);
  if (known) return known;
  const watch = { changed: new Map<number, number>(), count: 0 };
  watched.set(db, watch);
  db.connection.function('note_changed_patient', (id) => {
    watch.changed.set(Number(id), ++watch.count);
    const list = lists.get(db);
    if (list) list.rewritten = null;
    return null;
  });
  db.script(`
    CREATE TEMP TRIGGER added_patient AFTER INSERT ON main.patients BEGIN SELECT note_changed_patient(NEW.id); END;
    CREATE TEMP TRIGGER changed_patient AFTER UPDATE ON main.patients BEGIN SELECT note_changed_patient(NEW.id); END;
    CREATE TEMP TRIGGER removed_patient AFTER DELETE ON main.patients BEGIN SELECT note_changed_patient(OLD.id); END;
  `);
  return watch;
}
