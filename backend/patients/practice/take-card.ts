import { trustOfNumber } from '#shared/patients/card.ts';
import { isZeroMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { hasFamilyName } from '#shared/patients/names.ts';
import {
  birthDateOf,
  compareCards,
  type Person,
  personOf,
  type SamePerson,
} from '#shared/patients/same-person.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import {
  cardColumns,
  cardOfMatricule,
  type PatientCard,
  type PatientRow,
  readCard,
  writeCard,
} from '../cards/card.ts';
import { type SyncedCard, trustOf, whatToTake } from '../cards/imports.ts';
import { resolvePseudoMatricule } from '../cards/pseudo-number.ts';
import { restoreRemovedCard } from '../cards/removed-card.ts';
import { findPatientsByBirthDate } from '../search/likely-cards.ts';
import { findPatientIdsByFullName } from '../search/search.ts';
import { answersAbout, judgeCards } from './same-person.ts';

/**
 * Brings a colleague's card here: into the person's own card where there is one, else as a new one. Refuses with the
 * card that may be the person's if only somebody who knows him can tell.
 */
export function takeCard(
  here: DoctorData,
  card: SyncedCard & Person & { isChosen?: boolean },
): { patientId: number; isNew: boolean } {
  const { db, doctor } = here;
  const taken = db.transaction(() => {
    const found = findKnownCard(db, card);
    if (found?.verdict === 'ask')
      return refuse('same_person_unknown', { doctorCode: doctor, patientId: found.card.id });
    const restored = found ? null : restoreRemovedCard(here, card);
    const known = restored ? { card: readCard(db, restored)! } : found;
    if (!known) {
      const also = { edited_at: card.editedAt };
      return {
        patientId: writeCard(db, null, { ...card, ...freeNumber(here, card) }, { also }),
        isNew: true,
      };
    }
    const { id } = known.card;
    const isSaidSame = answersAbout(db, known.card)[card.uuid ?? ''];
    const { isLater, taken } = whatToTake(known.card, card, isSaidSame);
    const also = isLater ? { edited_at: card.editedAt } : {};
    const values = { ...taken, ...betterNumber(db, known.card, card) };
    if (Object.keys(values).length) {
      writeCard(db, id, values, { also });
      runHooks('patient-changed', db, { doctor, patientId: id, formerly: known.card });
    }
    return { patientId: id, isNew: false };
  });
  announce('patients', doctor);
  return taken;
}

interface Judged {
  card: PatientRow;
  verdict: SamePerson;
}

/** The live card of the same person, else one that may be his. */
export function findKnownCard(db: Database, person: Person): Judged | undefined {
  const judge = (cards: readonly PatientRow[]): Judged[] =>
    cards
      .filter(({ deleted_at }) => !deleted_at)
      .map((card) => ({ card, verdict: judgeCards(db, personOf(card), person) }));
  const isSame = ({ verdict }: Judged) => verdict === 'same';
  const ofNumber = isZeroMatricule(person.matricule)
    ? undefined
    : cardOfMatricule(db, normalizeMatricule(person.matricule));
  const surest = judge([...cardsSaidToBe(db, person), ...(ofNumber ? [ofNumber] : [])]);
  const namesakes = judge(namesakesOf(db, person));
  const known = namesakes.find(isSame);
  const alike = namesakes.filter(({ card }) => compareCards(personOf(card), person) === 'same');
  return (
    surest.find(isSame) ??
    // Names and birth date don't tell two namesakes born on one day apart. A "no" to one of them isn't a "yes" to the
    // other.
    (known && alike.length > 1 ? { ...known, verdict: 'ask' } : known) ??
    [...surest, ...namesakes].find(({ verdict }) => verdict === 'ask')
  );
}

/** The cards of which somebody said that they are this person's. */
const cardsSaidToBe = (db: Database, person: Person): PatientRow[] =>
  Object.entries(answersAbout(db, person)).flatMap(([uuid, isSame]) =>
    isSame ? db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE uuid = unhex(${uuid})` : [],
  );

/** The cards of this family name and birth date; without a date, those of the same full name. */
function namesakesOf(db: Database, person: Person): PatientRow[] {
  const day = birthDateOf(person);
  const cards = day
    ? findPatientsByBirthDate(db, day)
    : findPatientIdsByFullName(db, `${person.surname} ${person.name}`).flatMap(
        (id) => readCard(db, id) ?? [],
      );
  return cards.filter((card) =>
    [person.surname, person.maidenName].some((name) => name?.trim() && hasFamilyName(personOf(card), name)),
  );
}

/** A national number is one person's; a generated one gives way when it is somebody else's here. */
function freeNumber(here: DoctorData, card: PatientCard): PatientCard {
  const matricule = normalizeMatricule(card.matricule);
  const holder = isZeroMatricule(matricule) ? undefined : cardOfMatricule(here.db, matricule);
  if (holder?.deleted_at) return refuse('patient_removed', { patientId: holder.id });
  if (matricule && !isZeroMatricule(matricule) && !holder) return { matricule };
  if (trustOf(card) && holder) return refuse('patient_number_taken');
  const person = { ...card, birthDate: birthDateOf(card) };
  return resolvePseudoMatricule(here, person) ?? refuse('birth_date_missing');
}

/** The national number that the colleague knows and this card lacks. */
function betterNumber(db: Database, stored: PatientRow, card: PatientCard): PatientCard {
  const { matricule, noMatricule } = card;
  const isBetter =
    trustOf(card) > trustOfNumber(stored) && !cardOfMatricule(db, normalizeMatricule(matricule));
  return isBetter ? { matricule, noMatricule } : {};
}
