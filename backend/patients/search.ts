import { shownIdentity } from '#shared/patients/card.ts';
import { compactMatricule } from '#shared/patients/matricule.ts';
import { foldName } from '#shared/patients/names.ts';
import { type Database, sql } from '../db/database.ts';
import { cardColumns, type PatientRow } from './card.ts';

/** Finds live cards by names in either order, by matricule or by phone number; those changed last come first. */
export function searchPatientCards(db: Database, text: string, limit = 25) {
  const query = text.trim();
  if (!query) return [];
  const found = matching(searchListOf(db), query, limit > 0 ? Math.min(limit, 100) : 25);
  const rows = db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(found)}`;
  const byId = new Map(rows.map((row) => [row.id, row]));
  return found.flatMap((id) => byId.get(id) ?? []).map(searchRow);
}

/** A card as pickers and lists show it. */
export function searchRow(card: PatientRow) {
  const { postal_code: postalCode, updated_at: updatedAt } = card;
  const fullName = [card.surname, card.maiden_name, card.name].filter(Boolean).join(' ');
  return {
    id: card.id,
    matricule: card.matricule,
    address: card.address,
    house_number: card.house_number,
    phone: card.phone,
    additional_phone: card.additional_phone,
    email: card.email,
    country: card.country,
    city: card.city,
    postalCode,
    insurance: card.insurance,
    additional_insurance: card.additional_insurance,
    ...shownIdentity(card),
    title: card.title,
    name: card.name,
    maiden_name: card.maiden_name,
    surname: card.surname,
    updatedAt,
    value: [fullName, `(${card.matricule})`, card.phone].filter(Boolean).join(' '),
    fullName,
  };
}

/** What a keystroke looks at, folded once and kept in the order of the answers. */
interface SearchedCard {
  id: number;
  updatedAt: string;
  /** "dupont jean", as other programs name a person. */
  fullName: string;
  /** "dupont weber jean", and the same person with the first name in front. */
  names: [string, string];
  matricule: string;
  phones: string;
}

/** The live cards of a surname and first name, without reading them all for each question. */
export function findPatientIdsByFullName(db: Database, fullName: string): number[] {
  const cards = searchListOf(db);
  let index = byFullName.get(cards);
  if (!index) {
    index = new Map();
    for (const { id, fullName: name } of cards) index.set(name, [...(index.get(name) ?? []), id]);
    byFullName.set(cards, index);
  }
  return index.get(foldName(fullName)) ?? [];
}
const byFullName = new WeakMap<readonly SearchedCard[], Map<string, number[]>>();

function matching(cards: readonly SearchedCard[], query: string, limit: number): number[] {
  const number = compactMatricule(query);
  const digits = query.replace(/\D/g, '');
  const isNumber = /^\d{3,}$/.test(number);
  const words = foldName(query).split(' ');
  const matches = isNumber
    ? (card: SearchedCard) => card.matricule.includes(number) || card.phones.includes(digits)
    : (card: SearchedCard) =>
        card.names.some((name) => holdsInOrder(name, words)) ||
        card.matricule.includes(query) ||
        (digits.length >= 3 && card.phones.includes(digits));

  const found: number[] = [];
  for (const card of cards) {
    if (found.length === limit) break;
    if (matches(card)) found.push(card.id);
  }
  const exact = number.length === 13 && cards.find(({ matricule }) => matricule === number)?.id;
  return exact ? [exact, ...found.filter((id) => id !== exact)].slice(0, limit) : found;
}

function holdsInOrder(text: string, words: readonly string[]): boolean {
  let from = 0;
  for (const word of words) {
    const at = text.indexOf(word, from);
    if (at < 0) return false;
    from = at + word.length;
  }
  return true;
}

interface SearchList {
  cards: SearchedCard[];
  /** Cards that this connection has written since. */
  changed: Set<number>;
  /** SQLite's count of what other connections have written. */
  version: number;
}
const lists = new WeakMap<Database, SearchList>();

function searchListOf(db: Database): readonly SearchedCard[] {
  const known = lists.get(db);
  const version = db.connection.pragma('data_version', { simple: true }) as number;
  if (known?.version !== version) {
    const changed = known?.changed ?? watchCards(db);
    changed.clear();
    const cards = inOrder(readCards(db));
    lists.set(db, { cards, changed, version });
    return cards;
  }
  const { changed } = known;
  if (changed.size) {
    const unchanged = known.cards.filter(({ id }) => !changed.has(id));
    known.cards = inOrder([...unchanged, ...readCards(db, sql`AND id IN ${sql.list([...changed])}`)]);
    changed.clear();
  }
  return known.cards;
}

/** Notes every card that this connection writes, whichever feature does it. */
function watchCards(db: Database): Set<number> {
  const changed = new Set<number>();
  db.connection.function('note_changed_patient', (id) => {
    changed.add(Number(id));
    return null;
  });
  db.script(`
    CREATE TEMP TRIGGER added_patient AFTER INSERT ON main.patients BEGIN SELECT note_changed_patient(NEW.id); END;
    CREATE TEMP TRIGGER changed_patient AFTER UPDATE ON main.patients BEGIN SELECT note_changed_patient(NEW.id); END;
    CREATE TEMP TRIGGER removed_patient AFTER DELETE ON main.patients BEGIN SELECT note_changed_patient(OLD.id); END;
  `);
  return changed;
}

function readCards(db: Database, which = sql.none): SearchedCard[] {
  type Row = [id: number, matricule: string, updatedAt: string, phones: string, names: string];
  // As one text, twenty thousand cards come out of the database in a fifth of the time.
  const cards = db.value<string>`SELECT json_group_array(json_array(id, CAST(matricule AS TEXT),
    ifnull(updated_at, ''), ifnull(phone_clean, ''), concat_ws('|', surname, ifnull(maiden_name, ''), name)))
    FROM patients WHERE deleted_at IS NULL ${which}`!;
  return (JSON.parse(cards) as Row[]).map(([id, matricule, updatedAt, phones, names]) => {
    const [surname, maiden, name] = foldName(names).split('|');
    return {
      id,
      updatedAt,
      fullName: `${surname} ${name}`,
      names: [`${surname} ${maiden} ${name}`, `${name} ${maiden} ${surname}`],
      matricule,
      phones,
    };
  });
}

function inOrder(cards: SearchedCard[]): SearchedCard[] {
  return cards.sort((a, b) =>
    a.updatedAt === b.updatedAt ? b.id - a.id : a.updatedAt < b.updatedAt ? 1 : -1,
  );
}
