/*
 * Compares the persons of a list with the cards and makes the rows to be reviewed, without writing
 * anything. A first pass finds a card, nobody or an open question for each person, and joins
 * entries that turn out to be one person. The changes to a card are worked out in a second pass,
 * because a later entry may still add to the person of an earlier row.
 */
import type { ListCandidate, ListPerson, ListRow, ListRules } from '#shared/imports/lists/person.ts';
import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { birthDateOf, type Person } from '#shared/patients/same-person.ts';
import { phoneKeysOf } from '#shared/phones.ts';
import { CardIndex, eachPatient } from '../review/card-index.ts';
import { listChanges } from './changes.ts';
import { joinPersons } from './join-persons.ts';
import { type IndexedCard, type ListCards, shownCard } from './list-cards.ts';

interface Options {
  /** Also asks about patients who have the person's telephone. */
  asksByPhone?: boolean;
}

/** Says for each person of a list whose card he has, and what the import would change there. */
export function reviewList(
  cards: ListCards,
  persons: readonly ListPerson[],
  rules: ListRules,
  options: Options = {},
): ListRow[] {
  const rows: ListRow[] = [];
  const byCard = new Map<number, ListRow>();
  // Persons without a card, indexed so that a later entry for one of them finds the row he already
  // has.
  const newcomers = new CardIndex<Person & { row: ListRow }>();
  for (const [index, person] of persons.entries()) {
    const found = findCard(cards, person, options);
    // Null is an object to typeof, hence the first test. A question gets its own row at once and
    // takes no part in the joining.
    if (found !== null && typeof found === 'object') {
      rows.push({ index, person, ...found });
      continue;
    }
    // Two newcomers are joined on the verdict 'same' alone; a weaker likeness leaves two rows.
    const twin = newcomers.matchesOf(asCard(person)).find(({ verdict }) => verdict === 'same');
    const known = found === null ? twin?.card.row : byCard.get(found);
    // The list names him twice.
    if (known) {
      // The row keeps the index of the first entry, and only its person grows.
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
    const changes = listChanges(
      card,
      row.person,
      rules,
      (matricule) => !cards.index.holdersOf(matricule).length,
    );
    Object.assign(row, {
      status: changes.length ? 'update' : 'unchanged',
      patient: shownCard(card),
      changes,
    });
  }
  return rows;
}

type Question = { status: 'removed' } | { status: 'conflict'; candidates: readonly ListCandidate[] };

/** The id of his card, null for somebody without one, or the question who he is. */
function findCard(
  { index, byId, byPhone }: ListCards,
  person: ListPerson,
  { asksByPhone }: Options,
): number | null | Question {
  const card = asCard(person);
  // A list may name the patients by their numbers alone.
  const isNumber = !person.surname && !person.name && isCheckedRealMatricule(person.matricule);
  // The number decides by itself only with exactly one living holder. With none or several, the
  // search goes on below.
  const holders = isNumber ? livingOf(index.holdersOf(person.matricule)) : [];
  if (holders.length === 1) return holders[0]!.id;
  const matches = index.matchesOf(card);
  const certain = matches.filter(({ verdict }) => verdict === 'same').map((match) => match.card);
  // One living card among the certain ones settles it. If all of them are removed, the answer is
  // 'removed'; if several live, the user has to choose among them.
  const living = livingOf(certain);
  if (living.length === 1) return living[0]!.id;
  if (certain.length && !living.length) return { status: 'removed' };

  // The first reason for a card stays, so the order of the steps below is their rank: a card found
  // by name and by telephone is shown as 'name'.
  const possible = new Map<number, string>();
  const add = ({ id, isRemoved }: IndexedCard, matchedBy: string) => {
    if (!isRemoved && !possible.has(id)) possible.set(id, matchedBy);
  };
  for (const match of matches) add(match.card, isSamePerson(match.card, card) ? 'name' : 'similarName');
  // Also under another name: the number may be mistyped here or there.
  if (person.matricule) for (const holder of index.holdersOf(person.matricule)) add(holder, 'matricule');
  if (asksByPhone)
    // A family often has one telephone.
    for (const key of phoneKeysOf(...person.phones))
      for (const each of byPhone.get(key) ?? []) if (haveOneBirthDate(each, card)) add(each, 'phone');
  const candidates = [...possible].map(([id, matchedBy]) => ({ ...shownCard(byId.get(id)!), matchedBy }));
  // Removed cards never become candidates, so somebody who resembles only those counts as new.
  return candidates.length ? { status: 'conflict', candidates } : null;
}

const livingOf = (cards: readonly IndexedCard[]): IndexedCard[] =>
  eachPatient(cards.filter(({ isRemoved }) => !isRemoved));

/**
 * An unknown birth date on either side rules nobody out; only two known, different dates do.
 */
const haveOneBirthDate = (one: Person, other: Person): boolean => {
  const [born, otherBorn] = [birthDateOf(one), birthDateOf(other)];
  return !born || !otherBorn || born === otherBorn;
};

export const asCard = ({ matricule, name, surname, maidenName, birthDate }: ListPerson): Person => ({
  matricule,
  noMatricule: !matricule,
  name,
  surname,
  maidenName,
  birthDate,
});
