/*
 * Turns typed text into patient cards. The text is normalised, the folded index yields candidate
 * ids, and those cards are then read from the database, ordered, cut to the limit and shaped for
 * display. The lookup by full name asks the same index but returns bare ids.
 */
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { compactMatricule } from '#shared/patients/matricule.ts';
import { foldName, searchedName } from '#shared/patients/names.ts';
import { type Database, sql } from '../../core/database.ts';
import { cardColumns, type PatientRow } from '../cards/card.ts';
import { type FoldedCard, findFoldedCards } from './search-list.ts';

/** Finds live cards by names in either order, by matricule or by phone number; those changed last come first. */
export function searchPatientCards(db: Database, text: string, limit = 25) {
  const query = searchedName(text);
  if (!query) return [];
  // A limit of 0 or below gives 25, and 500 gives 100.
  const most = limit > 0 ? Math.min(limit, 100) : 25;
  const number = compactMatricule(query);
  const exact = (card: PatientRow) => Number(number.length === 13 && String(card.matricule) === number);
  // The index applies the limit to each word set and each of its two parts, so more ids than
  // wanted can arrive and the final cut is needed. The sort is stable: behind an exact number, the
  // date order stays.
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(matching(db, query, most))}
    ORDER BY updated_at DESC, id DESC`
    .sort((one, other) => exact(other) - exact(one))
    .slice(0, most)
    .map(searchRow);
}

/** A card as pickers and lists show it. */
export function searchRow(card: PatientRow) {
  const { postal_code: postalCode, updated_at: updatedAt, edited_at: editedAt } = card;
  const nameInFull = fullName(card);
  return {
    id: card.id,
    uuid: card.uuid,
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
    editedAt,
    value: [nameInFull, `(${card.matricule})`, card.phone].filter(Boolean).join(' '),
    fullName: nameInFull,
  };
}

/** The live cards of a surname and first name, without reading them all for each question. */
export function findPatientIdsByFullName(db: Database, fullName: string): number[] {
  const wanted = foldName(fullName);
  // The words only narrow the lines; the comparison then wants surname before first name and
  // ignores the maiden name.
  return findFoldedCards(db, [wanted.split(' ')], ({ surname, name }) => `${surname} ${name}` === wanted);
}

function matching(db: Database, query: string, limit: number): number[] {
  const number = compactMatricule(query);
  if (/^\d{3,}$/.test(number)) {
    // The comma stops a match from running across two numbers: a matricule ending in 12 and a
    // phone beginning with 62 don't answer to 1262.
    const isMeant = ({ matricule, phones }: FoldedCard) => `${matricule},${phones}`.includes(number);
    return findFoldedCards(db, [[number]], isMeant, limit);
  }

  const words = foldName(query).split(' ').filter(Boolean);
  if (!words.length) return [];
  // A word with letters is no telephone number, whatever digits it has.
  const digits = query.replace(/\S*\p{L}\S*/gu, '').replace(/\D/g, '');
  // The digits form a second word set, so "jean 621 123" also finds a phone holding 621123 under
  // another name.
  const isPhone = digits.length >= 3;
  return findFoldedCards(
    db,
    isPhone ? [words, [digits]] : [words],
    ({ surname, maidenName, name, matricule, phones }) =>
      holdsInOrder(`${surname} ${maidenName} ${name}`, words) ||
      holdsInOrder(`${name} ${maidenName} ${surname}`, words) ||
      matricule.includes(query) ||
      (isPhone && phones.includes(digits)),
    limit,
  );
}

/**
 * Each word is sought behind the end of the one before: in "muller  jean", "muller" ends at 6 and
 * "jean" is found at 8, while "jean muller" fails in this order.
 */
function holdsInOrder(text: string, words: readonly string[]): boolean {
  let from = 0;
  for (const word of words) {
    const at = text.indexOf(word, from);
    if (at < 0) return false;
    from = at + word.length;
  }
  return true;
}
