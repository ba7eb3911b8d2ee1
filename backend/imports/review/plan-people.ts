import { fullName } from '#shared/documents/people.ts';
import { isPlaceholder, normalizeMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { birthDateOf, compareCards, type Person, personOf } from '#shared/patients/same-person.ts';
import { practiceOf } from '../../core/data/demo-practice.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { type Database, sql } from '../../core/database.ts';
import type { Pieces } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { cardOfMatricule, type PatientCard, readCard } from '../../patients/patients.ts';
import { writtenCard } from '../card-news.ts';
import { seenCard } from '../plan.ts';
import { digestOf } from '../run/known-records.ts';
import type { SourcePerson } from '../source.ts';
import type { StagedExport } from '../staging/staging.ts';
import { cardChanges, trustOfCard } from './card-changes.ts';
import { CardIndex, eachPatient, type Match } from './card-index.ts';
import { NumberPool } from './numbers.ts';
import { type Candidate, type Decision, type PersonPlan, storePersonPlans } from './plan-store.ts';
import type { ImportRequest } from './request.ts';
import { indexStoredCards, type StoredCard } from './stored-cards.ts';
import { surveyedPeople } from './survey.ts';

interface ExportedCard extends PatientCard {
  reference: string;
  /** The patient here who gets his records. */
  patientId?: number | undefined;
}

/** Decides who of the export becomes whom at each doctor, as far as the cards tell it. Whatever they don't is asked. */
export async function* planPeople(staged: StagedExport, request: ImportRequest): Pieces {
  const { db, source } = staged;
  const numbers = new Numbers();
  const here = heldDoctors();
  const targets = request.doctors.map(({ doctor }) => doctor);
  for (const doctor of new Set([...targets.filter((each) => here.includes(each)), ...practiceOf(here)]))
    numbers.stored.set(
      doctor,
      yield* indexStoredCards(
        databaseOf(doctor),
        numbers.pool,
        request.mode === 'add' || !targets.includes(doctor),
      ),
    );

  const owners = yield* findNumberOwners(db, targets.length);
  // Nobody else gets the number, also at a doctor who is planned earlier.
  for (const { reference, card } of owners.values()) numbers.numberOf(reference, card);

  for (const [index, doctor] of targets.entries()) {
    yield { part: index / targets.length, step: 'people' };
    const people: Ranked[] = [];
    for (const person of surveyedPeople(db, index)) {
      people.push({ person, trust: ownerOfNumber(person, owners) ? 0 : trustOfCard(person.card) });
      yield;
    }
    const places: Places = {
      db: here.includes(doctor) ? databaseOf(doctor) : null,
      source: source.key,
      isEmptied: request.mode === 'replace',
      exported: new CardIndex(),
      stored: numbers.stored.get(doctor) ?? new CardIndex(),
      numbers,
      owners,
      policy: request.cards,
    };
    let planned: PersonPlan[] = [];
    for (const [position, { person }] of people.sort(byWorth).entries()) {
      planned.push(planOf(person, places));
      if (planned.length === PIECE) {
        storePersonPlans(db, doctor, planned);
        planned = [];
      }
      yield { part: (index + position / people.length) / targets.length };
    }
    storePersonPlans(db, doctor, planned);
  }
}

/** Each transaction can wait for the disk. */
const PIECE = 30;

interface Ranked {
  person: SourcePerson;
  trust: number;
}

/** Of two cards of one person, the living one with the better number and the newer records leads. */
const byWorth = ({ person: one, trust }: Ranked, { person: other, trust: trustOfOther }: Ranked): number =>
  Number(one.isDeleted) - Number(other.isDeleted) ||
  trustOfOther - trust ||
  (other.lastRecordAt ?? '').localeCompare(one.lastRecordAt ?? '') ||
  one.reference.localeCompare(other.reference);

interface Places {
  /** Null for a doctor who is only created by the import. */
  db: Database | null;
  source: string;
  /** "Replace everything" removes the deleted patients for good. */
  isEmptied: boolean;
  policy: ImportRequest['cards'];
  /** Who of the export has a place at this doctor already. */
  exported: CardIndex<ExportedCard>;
  stored: CardIndex<StoredCard>;
  numbers: Numbers;
  owners: NumberOwners;
}

/** By the number. */
type NumberOwners = ReadonlyMap<string, SourcePerson>;

/**
 * Finds whose a number is under which people of several first names stand without a birth date: a child often stands
 * under his mother's. She may have the number's birth date; else hers is the older card.
 */
function* findNumberOwners(db: Database, doctors: number): Generator<undefined, NumberOwners> {
  const oldest = new Map<string, { person: SourcePerson; doctor: number }>();
  const shared = new Set<string>();
  for (let doctor = 0; doctor < doctors; doctor++)
    for (const person of surveyedPeople(db, doctor)) {
      yield;
      if (!trustOfCard(person.card)) continue;
      const number = normalizeMatricule(person.card.matricule);
      const known = oldest.get(number);
      const isBorn = Boolean(person.card.birthDate);
      const isKnownBorn = Boolean(known?.person.card.birthDate);
      if (known && !(isBorn && isKnownBorn) && compareCards(person.card, known.person.card) !== 'same')
        shared.add(number);
      // The people of one doctor come in the order of the export. Between two doctors, the program's own ids tell.
      const isOlder = known?.doctor !== doctor && Number(person.reference) <= Number(known?.person.reference);
      if (!known || (isBorn === isKnownBorn ? isOlder : isBorn)) oldest.set(number, { person, doctor });
    }
  return new Map([...shared].map((number) => [number, oldest.get(number)!.person]));
}

/** The other person whose number stands on his card. */
function ownerOfNumber({ card }: SourcePerson, owners: NumberOwners): SourcePerson | undefined {
  const owner = card.birthDate ? undefined : owners.get(normalizeMatricule(card.matricule));
  return owner && compareCards(card, owner.card) !== 'same' ? owner : undefined;
}

function planOf(listed: SourcePerson, places: Places): PersonPlan {
  const { exported, stored, numbers } = places;
  const { card, reference, guessed = [] } = listed;
  const owner = ownerOfNumber(listed, places.owners);
  // A patient who is here already doesn't get her number either.
  const person = owner ? { ...listed, guessed: [...guessed, 'matricule' as const] } : listed;
  const twins = exported.matchesOf(card);
  const locals = matchesHere(card, owner, stored).sort(
    (one, other) => Number(one.card.isRemoved) - Number(other.card.isRemoved),
  );
  const ofOwner = owner && exported.matchesOf(owner.card).find(({ verdict }) => verdict === 'same');
  if (ofOwner && !twins.some(({ card }) => card === ofOwner.card)) twins.push({ ...ofOwner, verdict: 'ask' });
  const isListed = (patientId: number | undefined) => locals.some((local) => local.card.id === patientId);
  const known = importedAs(places, person);
  const candidates: Candidate[] = [
    ...(known && !isListed(known.id) ? [{ patientId: known.id, isRemoved: known.isRemoved }] : []),
    ...eachPatient(locals.map(({ card }) => card)).map(({ id, isRemoved }) => ({ patientId: id, isRemoved })),
    ...twins.flatMap((twin) => (isListed(twin.card.patientId) ? [] : [{ reference: twin.card.reference }])),
  ];
  const matricule = numbers.numberOf(reference, card);
  const isHeld = [...stored.holdersOf(matricule), ...exported.holdersOf(matricule)].length > 0;
  const separate = isHeld ? numbers.separateNumberOf(reference, card) : matricule;
  const isMadeUp = separate !== normalizeMatricule(card.matricule);
  const asNew = {
    ...card,
    matricule: separate,
    // Without a birth date of his own, he must not get that of the number's owner.
    ...(isMadeUp && { noMatricule: true, birthDate: card.birthDate ?? null }),
  };

  const proposal = propose();
  const patientId = proposal?.kind === 'attach' ? proposal.patientId : undefined;
  if (proposal?.kind !== 'join')
    exported.add({ ...asNew, birthDate: birthDateOf(card), reference, patientId });
  const isRenumbered = proposal?.kind === 'new' && isMadeUp && !isPlaceholder(card.matricule);
  return { person, asNew, proposal, candidates, isRenumbered };

  function propose(): Decision | null {
    const [twin, local] = [twins[0], locals[0]];
    // Of two cards of one patient, the better one has led since the first import.
    const leading = known?.isCertain && twins.find((each) => each.card.patientId === known.id);
    if (leading) return { kind: 'join', reference: leading.card.reference };
    if (known && !known.isRemoved) return known.isCertain ? giveTo(known) : null;
    if (twin?.verdict === 'same') return { kind: 'join', reference: twin.card.reference };
    // Somebody may have removed his card and written a new one.
    if (known && (local?.verdict !== 'same' || local.card.isRemoved)) return giveTo(known);
    if (local?.verdict !== 'same') return twin || local ? null : { kind: 'new', card: asNew };
    return giveTo(local.card);
  }

  function giveTo({ id, isRemoved }: Pick<StoredCard, 'id' | 'isRemoved'>): Decision {
    if (isRemoved) return { kind: 'leave', because: 'removed' };
    return attachTo(places.db!, id, person, places.policy);
  }
}

/** Whoever is here and may be this person, also where it takes somebody to ask whom the cards alone would keep apart. */
function matchesHere(
  card: PatientCard,
  owner: SourcePerson | undefined,
  stored: CardIndex<StoredCard>,
): Match<StoredCard>[] {
  const matches = stored.matchesOf(card);
  if (matches.some(({ verdict }) => verdict === 'same')) return matches;
  const others = owner
    ? // A child under his mother's number may be here under his own.
      stored.matchesOf({ ...card, matricule: '' }).map((match) => match.card)
    : // "Jos" may be "Joseph" here. A newborn has another birth date than the number's owner.
      stored
        .holdersOf(card.matricule)
        .filter((holder) => card.birthDate === birthDateOf(holder) && trustOfCard(card) === 2);
  const known = new Set(matches.map((match) => match.card));
  return [
    ...matches,
    ...others.flatMap((other) => (known.has(other) ? [] : { card: other, verdict: 'ask' as const })),
  ];
}

interface KnownPatient extends Pick<StoredCard, 'id' | 'isRemoved'> {
  isCertain: boolean;
}

/**
 * The patient whom this person has become in an earlier import, also if his card was corrected here since, or merged with
 * another one. Nobody is asked about the same card again. One that both programs have changed is only recognised by name.
 */
function importedAs(
  { db, source, isEmptied }: Places,
  { reference, card }: SourcePerson,
): KnownPatient | undefined {
  if (!db) return undefined;
  // Earlier versions gave each card the birth date of its number.
  const digests = [card, { ...card, birthDate: birthDateOf({ ...card, birthDate: null }) }].map(digestOf);
  const patients = db.all<{ id: number; isSameCard: 0 | 1; isHere: 0 | 1 }>`
    SELECT patient_id AS id, digest IN ${sql.list(digests)} AS isSameCard, patient_id IN (SELECT id FROM patients) AS isHere
    FROM import_identities AS identity WHERE source = ${source} AND person = ${reference}
      AND (isSameCard OR EXISTS (SELECT 1 FROM import_people AS person WHERE person.patient_id = identity.patient_id
        AND reference = ${reference} AND name = ${fullName(card)}))
    ORDER BY isHere DESC, isSameCard DESC, id`;
  for (const { id, isSameCard, isHere } of patients) {
    const stored = isHere ? readCard(db, id) : null;
    if (!stored) {
      if (isSameCard && !isEmptied) return { id, isRemoved: true, isCertain: true };
      continue;
    }
    const now = personOf(stored);
    const verdict = compareCards(card, now);
    const born = birthDateOf(card);
    const isAlike =
      verdict !== 'different' || isSamePerson(card, now) || (born !== null && born === birthDateOf(now));
    return { id, isRemoved: false, isCertain: verdict === 'same' || (!!isSameCard && isAlike) };
  }
  return undefined;
}

/** Gives the person's records to a patient who is here already. */
export function attachTo(
  db: Database,
  patientId: number,
  person: SourcePerson,
  policy: ImportRequest['cards'],
): Decision {
  const stored = readCard(db, patientId) ?? refuse('not_found');
  const card = writtenCard(person);
  const holder = cardOfMatricule(db, normalizeMatricule(card.matricule));
  const changes = cardChanges(stored, card, { policy, isNumberFree: !holder });
  return { kind: 'attach', patientId, seen: seenCard(stored), changes };
}

/** Gives everybody one number for all doctors of the practice. */
class Numbers {
  readonly pool = new NumberPool();
  readonly stored = new Map<DoctorCode, CardIndex<StoredCard>>();
  readonly #given = new Map<string, string>();
  readonly #separate = new Map<string, string>();
  readonly #exported = new CardIndex<ExportedCard>();

  numberOf(reference: string, card: PatientCard): string {
    const known = this.#given.get(reference);
    if (known) return known;
    const own = normalizeMatricule(card.matricule);
    const indexes: CardIndex<Person>[] = [...this.stored.values(), this.#exported];
    const isStrangers = () =>
      indexes.some((index) =>
        index.holdersOf(own).some((holder) => compareCards(card, holder) === 'different'),
      );
    const given =
      trustOfCard(card) && !isStrangers()
        ? own
        : (indexes
            .flatMap((index) => index.matchesOf(card))
            .find(({ verdict, card: other }) => verdict === 'same' && other.noMatricule)?.card.matricule ??
          this.pool.make(card.birthDate ?? null));
    const matricule = normalizeMatricule(given);
    this.pool.take(matricule);
    this.#given.set(reference, matricule);
    const birthDate = birthDateOf(card);
    this.#exported.add({ ...card, birthDate, matricule, noMatricule: matricule !== own, reference });
    return matricule;
  }

  /** For somebody who becomes a patient of his own although his number is held by one who may be him. */
  separateNumberOf(reference: string, card: PatientCard): string {
    const known = this.#separate.get(reference) ?? this.pool.make(card.birthDate ?? null);
    this.#separate.set(reference, known);
    return known;
  }
}
