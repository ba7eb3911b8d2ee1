import { addMonths, localDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { isNamedAsNewborn } from '#shared/labs/person.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { areOfTwoPeople, birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareFirstNames, hasFamilyName, isSamePerson, type PersonName } from '#shared/patients/names.ts';
import { birthDateOf, personOf } from '#shared/patients/same-person.ts';
import { type Database, sql } from '../../core/database.ts';
import { cardColumns, cardOfMatricule, type PatientRow } from '../cards/card.ts';

/** A person known by name and birth date only: from an image, a folder of another program, a document. */
export interface Sought {
  surname: string;
  name: string;
  /** "YYYY-MM-DD" */
  birthDateIso: string | null;
}

/** The card of a number that was read from a paper, removed ones included. */
export function lookupPatientByMatricule(db: Database, written: string) {
  const number = normalizeMatricule(written);
  const card = number ? cardOfMatricule(db, number) : undefined;
  if (!card) return null;
  const { surname, maidenName, name } = personOf(card);
  const matricule = String(card.matricule);
  return { id: card.id, surname, maidenName, name, matricule, fullName: `${fullName(card)} (${matricule})` };
}

/** The live cards born on a day, or from it until another one, by their birth date or by what their number says. */
export function findPatientsByBirthDate(db: Database, day: string, until = day): PatientRow[] {
  const [first, last] = [day, until].map((each) => each.replaceAll('-', ''));
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients
    WHERE deleted_at IS NULL AND (substr(birth_date, 1, 10) BETWEEN ${day} AND ${until}
      OR (coalesce(birth_date, '') = '' AND substr(matricule, 1, 8) BETWEEN ${first} AND ${last}))`;
}

/**
 * The cards that a waiting result under this number may be for: one that was made after it came, one whose number is
 * mistyped or missing, and an infant's, since the number may be his mother's.
 */
export function findNamesakesOfResult(
  db: Database,
  { matricule, ...names }: PersonName & { matricule: string },
): number[] {
  const today = localDay();
  const number = normalizeMatricule(matricule);
  const born = birthDateFromMatricule(number);
  const mayBeMeant = (card: PatientRow): boolean => {
    const person = personOf(card);
    if (!isSamePerson(names, person)) return false;
    const theirs = String(card.matricule);
    if (theirs === number) return true;
    const isNumbered = shownIdentity(card).no_matricule === 0;
    if (birthDateOf(person) === born) return !isNumbered || !areOfTwoPeople(theirs, number);
    // Many newborns are called "Bébé", and only the number tells whose this one is.
    return !isNumbered && (!isNamedAsNewborn(names) || hasResultsUnder(db, card, number));
  };
  const found = [
    ...(born ? findPatientsByBirthDate(db, born) : []),
    ...findPatientsByBirthDate(db, addMonths(today, -12), today),
  ].filter(mayBeMeant);
  return [...new Set(found.map(({ id }) => id))];
}

/** Where several people share the number, the results of some have a first name behind it. */
const hasResultsUnder = (db: Database, { id }: PatientRow, number: string): boolean =>
  db.value`SELECT 1 FROM files WHERE patient_id = ${id}
    AND (regibox_person = ${number} OR regibox_person LIKE ${`${number} %`})` !== undefined;

/** The doctor's cards of exactly this person; more than one when nothing tells them apart. */
export function findPatientsByIdentity(db: Database, sought: Sought): PatientRow[] {
  const { birthDateIso, surname, name } = sought;
  if (!birthDateIso || !surname.trim() || !name.trim()) return [];
  return findNameBirthDateCandidates(findPatientsByBirthDate(db, birthDateIso), sought);
}

/** Among these cards those of the person: by all first names, else by some; with a real number before without. */
export function findNameBirthDateCandidates<Row extends PatientRow>(
  rows: readonly Row[],
  { surname, name, birthDateIso }: Sought,
): Row[] {
  const likely = rows.filter(
    (row) =>
      birthDateIso && birthDatesOf(row).includes(birthDateIso) && hasFamilyName(personOf(row), surname),
  );
  const exact = likely.filter((row) => compareFirstNames(row.name, name) === 'exact');
  const chosen = exact.length ? exact : likely.filter((row) => compareFirstNames(row.name, name));
  const numbered = chosen.filter((row) => row.no_matricule !== 1);
  return numbered.length ? numbered : chosen;
}

/** Why a person wasn't found: how many share the year of birth, and the cards that come closest. */
export function findNearDuplicatePatients(db: Database, sought: Sought) {
  const year = sought.birthDateIso?.slice(0, 4) ?? '';
  const live = sql`SELECT ${cardColumns} FROM patients WHERE deleted_at IS NULL`;
  const sameYear = year
    ? db.all<PatientRow>`${live} AND (substr(birth_date, 1, 4) = ${year}
        OR (coalesce(birth_date, '') = '' AND substr(matricule, 1, 4) = ${year}))`
    : [];
  const surname = sought.surname.trim();
  const namesakes = surname
    ? db.all<PatientRow>`${live} AND ${surname} COLLATE NOCASE IN (surname, maiden_name) LIMIT 50`
    : [];
  const merged = new Map([...sameYear, ...namesakes].map((row) => [row.id, row]));
  return { sameYear: sameYear.length, nearMisses: rankNearMissCandidates([...merged.values()], sought) };
}

export function rankNearMissCandidates(rows: readonly PatientRow[], sought: Sought, limit = 5) {
  return rows
    .map((row) => {
      const birthDates = birthDatesOf(row);
      const birth = sought.birthDateIso !== null && birthDates.includes(sought.birthDateIso);
      const surname = hasFamilyName(personOf(row), sought.surname);
      return { row, birthDates, birth, surname, name: compareFirstNames(row.name, sought.name) };
    })
    .filter(({ birth, surname }) => birth || surname)
    .sort((one, other) => scoreOf(other) - scoreOf(one))
    .slice(0, limit);
}

const scoreOf = ({ birth, surname, name }: { birth: boolean; surname: boolean; name: string | null }) =>
  Number(birth) + Number(surname) + Number(name !== null);

/** The stored birth date and the one in the number: an old card may have only one of them right. */
function birthDatesOf(card: PatientRow): string[] {
  const days = [personOf(card).birthDate?.slice(0, 10), birthDateFromMatricule(card.matricule)];
  return [...new Set(days.filter((day) => day != null && day !== ''))] as string[];
}
