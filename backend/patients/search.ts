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
  const { cards } = searchListOf(db);
  let index = byFullName.get(cards);
  if (!index) {
    index = new Map();
    for (const { id, fullName: name } of cards) index.set(name, [...(index.get(name) ?? []), id]);
    byFullName.set(cards, index);
  }
  return index.get(foldName(fullName)) ?? [];
}
const byFullName = new WeakMap<readonly SearchedCard[], Map<string, number[]>>();

function matching(list: SearchList, query: string, limit: number): number[] {
  const number = compactMatricule(query);
  const isNumber = /^\d{3,}$/.test(number);
  const digits = query.replace(/\D/g, '');
  const words = foldName(query).split(' ').filter(Boolean);
  const isFound = ({ names, matricule, phones }: SearchedCard): boolean => {
    if (isNumber) return matricule.includes(number) || phones.includes(number);
    if (words.length && names.some((name) => holdsInOrder(name, words))) return true;
    return digits !== '' && (matricule.includes(query) || (digits.length >= 3 && phones.includes(digits)));
  };
  const sure = isNumber
    ? number
    : digits
      ? ''
      : words.reduce((one, next) => (next.length > one.length ? next : one), '');

  const found: number[] = [];
  for (const card of sure ? cardsHolding(list, sure) : list.cards) {
    if (found.length === limit) break;
    if (isFound(card)) found.push(card.id);
  }
  const exact = number.length === 13 && list.cards.find(({ matricule }) => matricule === number)?.id;
  return exact ? [exact, ...found.filter((id) => id !== exact)].slice(0, limit) : found;
}

/** The cards in whose line a text stands. Looking through one long text is many times faster than card by card. */
function* cardsHolding({ cards, lines, starts }: SearchList, text: string): Generator<SearchedCard> {
  let index = 0;
  for (let at = lines.indexOf(text); at >= 0; at = lines.indexOf(text, starts[index])) {
    while (starts[index]! <= at) index++;
    yield cards[index - 1]!;
  }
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
  /** Everything that is searched, a line per card, and where each line starts; last the end of the text. */
  lines: string;
  starts: number[];
  /** Cards that this connection has written since. */
  changed: Set<number>;
  /** SQLite's count of what other connections have written. */
  version: number;
}
const lists = new WeakMap<Database, SearchList>();

function searchListOf(db: Database): SearchList {
  const known = lists.get(db);
  const version = db.connection.pragma('data_version', { simple: true }) as number;
  if (known?.version === version && !known.changed.size) return known;

  const changed = known?.changed ?? watchCards(db);
  const cards =
    known?.version === version
      ? [
          ...known.cards.filter(({ id }) => !changed.has(id)),
          ...readCards(db, sql`AND id IN ${sql.list([...changed])}`),
        ]
      : readCards(db);
  changed.clear();
  cards.sort(byLastChange);
  const lines = cards.map(({ names, matricule, phones }) => `${names[0]} ${matricule} ${phones}\n`);
  const starts = [0];
  for (const line of lines) starts.push(starts.at(-1)! + line.length);
  const list = { cards, lines: lines.join(''), starts, changed, version };
  lists.set(db, list);
  return list;
}

const byLastChange = (one: SearchedCard, other: SearchedCard): number =>
  one.updatedAt === other.updatedAt ? other.id - one.id : one.updatedAt < other.updatedAt ? 1 : -1;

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
