import type { ListCandidate, ListPerson, ListRow, ListRules } from '#shared/imports/lists/person.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import type { Person } from '#shared/patients/same-person.ts';
import { CardIndex } from '../review/card-index.ts';
import { listChanges } from './changes.ts';
import { joinPersons } from './join-persons.ts';
import { type ListCards, shownCard } from './list-cards.ts';

/** Says for each person of a list whose card he has, and what the import would change there. */
export function reviewList(cards: ListCards, persons: readonly ListPerson[], rules: ListRules): ListRow[] {
  const rows: ListRow[] = [];
  const byCard = new Map<number, ListRow>();
  const newcomers = new CardIndex<Person & { row: ListRow }>();
  for (const [index, person] of persons.entries()) {
    const found = findCard(cards, person);
    if (found !== null && typeof found === 'object') {
      rows.push({ index, person, ...found });
      continue;
    }
    const [twin] = newcomers.matchesOf(asCard(person)).filter(({ verdict }) => verdict === 'same');
    const known = found === null ? twin?.card.row : byCard.get(found);
    // The list names him twice.
    if (known) {
      known.person = joinPersons([known.person, person]);
      continue;
    }
    const row: ListRow = { index, person, status: 'unmatched' };
    rows.push(row);
    if (found === null) newcomers.add({ ...asCard(person), row });
    else byCard.set(found, row);
  }
  for (const [id, row] of byCard) {
    const card = cards.byId.get(id)!;
    const changes = listChanges(card, row.person, rules);
    Object.assign(row, {
      status: changes.length ? 'update' : 'unchanged',
      patient: shownCard(card),
      changes,
    });
  }
  return rows;
}

/** The id of his card, null for somebody without one, or the question who he is. */
function findCard({ index, byId }: ListCards, person: ListPerson): number | null | Question {
  const card = asCard(person);
  const matches = index.matchesOf(card);
  const certain = matches.filter(({ verdict }) => verdict === 'same').map((match) => match.card);
  const living = certain.filter(({ isRemoved }) => !isRemoved);
  if (living.length === 1) return living[0]!.id;
  if (certain.length && !living.length) return { status: 'removed' };
  // Whoever holds his number is asked about, also under another name: the number may be mistyped here or there.
  const holders = person.matricule ? index.holdersOf(person.matricule) : [];
  const possible = new Map(
    [...matches.map((match) => match.card), ...holders].map((each) => [each.id, each]),
  );
  const candidates = [...possible.values()].flatMap((each): ListCandidate[] => {
    const row = byId.get(each.id);
    if (!row || each.isRemoved) return [];
    const matchedBy = isSamePerson(each, card)
      ? 'name'
      : holders.includes(each)
        ? 'matricule'
        : 'similarName';
    return [{ ...shownCard(row), matchedBy }];
  });
  return candidates.length ? { status: 'conflict', candidates } : null;
}

type Question = { status: 'removed' } | { status: 'conflict'; candidates: readonly ListCandidate[] };

const asCard = ({ matricule, name, surname, maidenName, birthDate }: ListPerson): Person => ({
  matricule,
  noMatricule: !matricule,
  name,
  surname,
  maidenName,
  birthDate,
});
