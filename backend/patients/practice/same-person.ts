import { compareChangedCard, type Person, type SamePerson } from '#shared/patients/same-person.ts';
import type { Database } from '../../core/database.ts';

/**
 * Decides whether two cards are one person's: by what somebody answered about them, else by what they hold. `db` is
 * either doctor's. Pass the first card as it was before a change, if there was one.
 */
export function judgeCards(db: Database, one: Person, other: Person, formerly: Person = one): SamePerson {
  const [card, otherCard] = inOrder(one, other);
  const answer = db.value<number>`SELECT is_same FROM same_person_answers
    WHERE card_uuid = ${card} AND other_card_uuid = ${otherCard}`;
  if (answer !== undefined) return answer ? 'same' : 'different';
  return compareChangedCard(one, formerly, other);
}

/** Keeps an answer in one doctor's database. Both doctors need it, since either may ask. */
export function keepAnswer(db: Database, one: Person, other: Person, isSame: boolean): void {
  const [card, otherCard] = inOrder(one, other);
  if (!card || !otherCard || card === otherCard) return;
  db.run`INSERT OR REPLACE INTO same_person_answers (card_uuid, other_card_uuid, is_same)
    VALUES (${card}, ${otherCard}, ${isSame ? 1 : 0})`;
}

/** What somebody answered about a card, by the uuid of the other one. */
export function answersAbout(db: Database, { uuid }: Person): Record<string, boolean> {
  const answers = db.all<{ other: string; isSame: number }>`
    SELECT iif(card_uuid = ${uuid}, other_card_uuid, card_uuid) AS other, is_same AS isSame
    FROM same_person_answers WHERE ${uuid} IN (card_uuid, other_card_uuid)`;
  return Object.fromEntries(answers.map(({ other, isSame }) => [other, isSame === 1]));
}

/** The cards about which somebody answered, by their number. */
export function listAnsweredCards(
  db: Database,
): Map<number, { uuid: string; answers: Record<string, boolean> }> {
  const cards = db.all<{ id: number; uuid: string }>`SELECT id, lower(hex(uuid)) AS uuid FROM patients
    WHERE uuid IN (SELECT unhex(card_uuid) FROM same_person_answers
      UNION ALL SELECT unhex(other_card_uuid) FROM same_person_answers)`;
  return new Map(cards.map(({ id, uuid }) => [id, { uuid, answers: answersAbout(db, { uuid }) }]));
}

/** Two cards were merged: what was answered about the one that is gone counts for the other. */
export function passAnswersOn(databases: readonly Database[], gone: Person, survivor: Person): void {
  for (const db of databases)
    for (const [uuid, isSame] of Object.entries(answersAbout(db, gone)))
      keepAnswer(db, survivor, { uuid }, isSame);
}

const inOrder = (one: Person, other: Person): (string | null)[] =>
  [one.uuid ?? null, other.uuid ?? null].sort();
