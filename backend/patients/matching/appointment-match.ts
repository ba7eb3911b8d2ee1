import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { isCheckedRealMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import {
  foldName,
  hasFamilyName,
  isSamePerson,
  nameKeys,
  type PersonName,
  spellingsOf,
} from '#shared/patients/names.ts';
import { birthDateOf, type Person, personOf } from '#shared/patients/same-person.ts';
import { phoneKeysOf, splitPhoneDigits, stripLuxPhonePrefix } from '#shared/phones.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { cardColumns, cardOf, cardOfMatricule, type PatientRow, readCard } from '../cards/card.ts';
import { findPatientIdsByFullName } from '../search/search.ts';

/** A card that may be the patient of an appointment. */
function candidateOf(card: PatientRow) {
  const { address: street, ...known } = cardOf(card);
  const displayName = fullName(card);
  const { birth_date: birthDate, no_matricule: noMatricule, sex } = shownIdentity(card);
  return {
    ...known,
    id: card.id,
    matricule: String(card.matricule),
    street,
    displayName,
    value: `${displayName} (${card.matricule})`,
    birthDate,
    noMatricule: noMatricule === 1,
    sex: sex || null,
  };
}
export type PatientCandidate = ReturnType<typeof candidateOf>;

interface TempPatient extends PersonName {
  tempPatientId: number;
  phone?: string | null;
  matricule?: string | null;
}

/** Of those who only share a telephone, which may be that of a care home. */
const MOST_STRANGERS = 3;

/** For people of the agenda who may have a card: first that of their number, then namesakes with the same telephone. */
export function matchTempPatientsToPatients(
  db: Database,
  people: readonly TempPatient[],
  limit = 25,
): Map<number, PatientCandidate[]> {
  const known = people
    .map(({ phone, matricule, ...person }) => ({
      ...person,
      phone: stripLuxPhonePrefix(phone),
      matricule: normalizeMatricule(matricule),
    }))
    .filter(({ phone, matricule }) => phone || matricule);
  const phones = [...new Set(known.flatMap(({ phone }) => phone || []))];
  const written = phones.flatMap((phone) => [phone, `00${phone}`, `352${phone}`, `00352${phone}`]);
  const byPhone = phones.length
    ? liveCards(
        db,
        sql`EXISTS (SELECT 1 FROM json_each('["' || replace(phone_clean, ',', '","') || '"]')
        WHERE value IN ${sql.list(written)})`,
      )
    : [];
  const byMatricule = liveCards(
    db,
    sql`matricule IN ${sql.list(known.flatMap(({ matricule }) => matricule || []))}`,
  );

  return new Map(
    known.map(({ tempPatientId, phone, matricule, ...person }) => {
      const samePhone = byPhone.filter((card) => phone && phoneKeysOf(card.phone).includes(phone));
      const likely = [
        ...byMatricule.filter((card) => String(card.matricule) === matricule),
        ...samePhone.filter((card) => isNamesake(person, card)),
        ...samePhone.filter((card) => !isNamesake(person, card)).slice(0, MOST_STRANGERS),
      ];
      return [
        tempPatientId,
        [...new Map(likely.map((card) => [card.id, card])).values()].slice(0, limit).map(candidateOf),
      ];
    }),
  );
}

/** Of many a caller, only the family name is written down. */
function isNamesake(person: PersonName, card: PatientRow): boolean {
  const { surname, name } = person;
  return name?.trim() ? isSamePerson(person, personOf(card)) : hasFamilyName(personOf(card), surname ?? '');
}

const liveCards = (db: Database, condition: Sql): PatientRow[] =>
  db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE deleted_at IS NULL AND ${condition} ORDER BY id DESC`;

/**
 * The card of a national number, if the birth date, or else the full name, is the card's too: a child is often entered
 * under the number of his mother, or of his twin.
 */
export function findUniquePatientByMatricule(
  db: Database,
  matricule: string,
  { birthDate, fullName }: { birthDate?: string | null; fullName?: string | null },
): number | null {
  const digits = matricule.replace(/\D/g, '');
  const card = isCheckedRealMatricule(digits) ? cardOfMatricule(db, digits) : undefined;
  if (!card || card.deleted_at || card.no_matricule === 1) return null;
  const person = personOf(card);
  const agrees = birthDate
    ? birthDateOf(person) === birthDate && !namesAnother(fullName, person)
    : !fullName || nameKeys(person).includes(foldName(fullName));
  return agrees ? card.id : null;
}

/** None of the card's first names stands in the full name. */
function namesAnother(fullName: string | null | undefined, { name }: Person): boolean {
  const [words, firstNames] = [fullName, name].map((text) =>
    spellingsOf(text).flatMap((each) => each.split(' ')),
  ) as [string[], string[]];
  return words.length > 0 && firstNames.length > 0 && !firstNames.some((word) => words.includes(word));
}

interface NamedPatient {
  /** Surname, a blank and first name. */
  fullName: string;
  birthDate?: string | null;
  /** The person's account in the patient app. */
  backendPatientId?: number | null;
  /** The person has a national number that no card holds: a card with another one is somebody else's. */
  hasRealMatricule?: boolean;
}

/** The one card that a name, and a birth date where there is one, can mean. */
export function findPatientByName(
  db: Database,
  { fullName, birthDate, backendPatientId, hasRealMatricule }: NamedPatient,
): number | null {
  const ids = fullName.trim().includes(' ') ? findPatientIdsByFullName(db, fullName) : [];
  const fitting = ids.filter((id) => {
    const card = readCard(db, id)!;
    const born = birthDateOf(personOf(card));
    if (birthDate && born !== birthDate) return false;
    if (card.backend_patient_id && card.backend_patient_id !== backendPatientId) return false;
    return !(hasRealMatricule && card.no_matricule !== 1 && isCheckedRealMatricule(String(card.matricule)));
  });
  return fitting.length === 1 ? fitting[0]! : null;
}

/** At most a few cards that share the number, the phone, or names and birth date with a person. */
export function findPatientCandidatesByContacts(
  db: Database,
  person: Partial<Record<'matricule' | 'phone' | 'surname' | 'name' | 'birthDate', string | null>>,
  limit = 3,
) {
  const matricule = (person.matricule ?? '').replace(/\D/g, '');
  const [phone] = splitPhoneDigits(person.phone);
  const { surname, name, birthDate } = person;
  const named =
    surname?.trim() && name?.trim() && birthDate
      ? findPatientIdsByFullName(db, `${surname} ${name}`).filter((id) => {
          const card = readCard(db, id)!;
          return shownIdentity(card).birth_date === birthDate.trim();
        })
      : [];
  // Only a phone number takes a look at every card.
  const withPhone = phone ? sql`OR ',' || phone_clean || ',' LIKE ${`%,${phone},%`}` : sql``;
  return liveCards(db, sql`(matricule = ${matricule || null} OR id IN ${sql.list(named)} ${withPhone})`)
    .slice(0, limit)
    .map((card) => ({
      id: card.id,
      surname: card.surname,
      maidenName: card.maiden_name,
      name: card.name,
      // A generated number would be taken for the person's.
      matricule: card.no_matricule ? '' : String(card.matricule),
      phone: card.phone,
      birthDate: shownIdentity(card).birth_date,
    }));
}
