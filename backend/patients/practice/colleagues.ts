import { z } from 'zod';
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { isZeroMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { type Person, personOf, type SamePerson } from '#shared/patients/same-person.ts';
import { phoneKeysOf } from '#shared/phones.ts';
import { fold } from '#shared/text.ts';
import { writeActivityLog } from '../../core/calls/activity-log.ts';
import { doctorCode } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { databaseOf, getDatabase, heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { doctorDisplayName } from '../../db/doctor-name.ts';
import { enqueue } from '../../db/outbox.ts';
import {
  type CardEdit,
  type CardKey,
  cardColumns,
  cardEdit,
  cardOf,
  cardOfMatricule,
  isOlder,
  keysOf,
  type PatientCard,
  type PatientRow,
  readCard,
  writeCard,
} from '../cards/card.ts';
import { fieldsToTake } from '../cards/imports.ts';
import { judgeCards } from './same-person.ts';

/** A card that already holds a matricule, here or at a colleague's. */
export interface NumberHolder {
  doctorCode?: DoctorCode;
  doctorName?: string | null;
  patientId: number;
  name: string | null;
  maiden_name?: string | null;
  surname: string | null;
  /** The card was removed from view and can come back. */
  deleted?: true;
  /** It is the card of the person who was typed. */
  isSame?: true;
  /** A colleague's card may be his, or is: the user can say so. */
  mayBeSame?: true;
}

/** A card as it will be, and as it was. */
export interface CardChange {
  now: Person;
  formerly: Person;
}

/** The colleagues' live cards of a number that a person is said to have. */
export function holdersAtColleagues(
  colleagues: readonly DoctorData[],
  matricule: string,
  person: Person,
): NumberHolder[] {
  if (isZeroMatricule(matricule)) return [];
  return colleagues.flatMap((colleague) => {
    const card = liveCard(colleague, matricule);
    if (!card) return [];
    const verdict = judgeCards(colleague.db, person, personOf(card));
    return {
      ...holderAt(colleague, card),
      ...(verdict === 'same' && { isSame: true }),
      ...(verdict !== 'different' && { mayBeSame: true }),
    };
  });
}

/** The colleagues' live cards of a number: those that may be the changed card's person, and those of somebody else. */
export function findMatriculeHolders(
  colleagues: readonly DoctorData[],
  matricule: string,
  change: CardChange,
): { conflicts: NumberHolder[]; samePersonHolders: NumberHolder[] } {
  const found = { conflicts: [] as NumberHolder[], samePersonHolders: [] as NumberHolder[] };
  if (isZeroMatricule(matricule)) return found;
  for (const colleague of colleagues) {
    const card = liveCard(colleague, matricule);
    if (!card) continue;
    const isPossible = judge(colleague, card, change) !== 'different';
    found[isPossible ? 'samePersonHolders' : 'conflicts'].push(holderAt(colleague, card));
  }
  return found;
}

/** The colleagues who hold both numbers: there the change would give two cards one number. */
export function findPropagationBlockers(
  colleagues: readonly DoctorData[],
  newMatricule: string,
  change: CardChange,
): NumberHolder[] {
  const oldMatricule = normalizeMatricule(change.formerly.matricule);
  if (isZeroMatricule(oldMatricule)) return [];
  return colleagues.flatMap((colleague) => {
    const [holder, stale] = [liveCard(colleague, newMatricule), liveCard(colleague, oldMatricule)];
    return holder && stale && judge(colleague, stale, change) === 'same' ? holderAt(colleague, holder) : [];
  });
}

const judge = ({ db }: DoctorData, card: PatientRow, { now, formerly }: CardChange): SamePerson =>
  judgeCards(db, now, personOf(card), formerly);

/** What became of a card's change at the colleagues who know the person. */
export interface Propagation {
  propagated: DoctorCode[];
  failed: PropagationFailure[];
}

interface PropagationFailure {
  code: DoctorCode;
  doctorName: string | null;
  error: string;
  /** The colleague's card that was left as it is, because only somebody who knows the person can tell whose it is. */
  doubtful?: { patientId: number; name: string; edit?: CardEdit };
}

const nameText = z.string().nullish();
const propagatedChange = z.object({
  doctor: doctorCode,
  patientId: z.number(),
  /** The number under which the colleagues still have the person; null if it didn't change. */
  oldMatricule: z.string().nullable(),
  /** The person as the colleagues may still have him. */
  formerly: z.object({
    ...{ name: nameText, surname: nameText, maidenName: nameText, birthDate: nameText, uuid: nameText },
    matricule: z.union([z.string(), z.number()]).nullish(),
    noMatricule: z.boolean().nullish(),
  }),
  userId: z.number().nullable(),
  /** What the edit changed. Without it, the colleague's card only gets what it lacks. */
  edit: cardEdit.optional(),
});
type PropagatedChange = z.output<typeof propagatedChange>;

/**
 * Copies a changed card to the colleagues who know the person, once the caller's transaction has committed.
 * Returns a function that gives the outcome of the first attempt; what failed is retried by the outbox.
 */
export function propagateCardChange(here: DoctorData, change: PropagatedChange): () => Propagation {
  const attempts = heldColleagues(here.doctor).map((code) => ({
    code,
    attempt: enqueue(here, propagateCardTask, `card:${change.patientId}:${code}`, { ...change, to: code }),
  }));
  return () => ({
    propagated: attempts.flatMap(({ attempt }) => attempt.result?.propagated ?? []),
    failed: attempts.flatMap(
      ({ code, attempt: { result, error = '' } }) =>
        result?.failed ?? { code, doctorName: nameOf(code), error },
    ),
  });
}

function nameOf(code: DoctorCode): string | null {
  const db = getDatabase(code);
  return (db && doctorDisplayName(db)) ?? getDoctorName(code);
}

/** Gives one colleague's card the new number first, then the identity. */
export const propagateCardTask: OutboxTask<PropagatedChange & { to: DoctorCode }, Propagation> = {
  kind: 'patient-card',
  entry: propagatedChange.extend({ to: doctorCode }),
  run({ to, ...change }, { db, doctor }) {
    const outcome: Propagation = { propagated: [], failed: [] };
    const card = readCard(db, change.patientId);
    if (card && !isZeroMatricule(card.matricule) && heldColleagues(doctor).includes(to))
      carryTo({ doctor: to, db: databaseOf(to) }, card, change, outcome);
    return outcome;
  },
};

/** What one step did, for the activity logs of both doctors; null if there was nothing to do. */
type Done = Record<string, unknown> | null;

function carryTo(
  colleague: DoctorData,
  card: PatientRow,
  change: PropagatedChange,
  outcome: Propagation,
): void {
  const { doctor: code, db } = colleague;
  const newMatricule = String(card.matricule);
  const isRenumbered = change.oldMatricule !== newMatricule && !isZeroMatricule(change.oldMatricule);
  const oldMatricule = isRenumbered ? change.oldMatricule : null;
  const persons = { now: personOf(card), formerly: change.formerly };
  const steps: { action: string; about: object; run(): Done }[] = [
    {
      action: 'propagateMatricule',
      about: { oldMatricule, newMatricule },
      run: () => (oldMatricule ? renumber(colleague, card, oldMatricule, persons) : null),
    },
    {
      action: 'propagatePatientData',
      about: { matricule: newMatricule },
      run: () => takeIdentity(colleague, card, persons, change.edit),
    },
  ];
  for (const { action, about, run } of steps) {
    const log = (outcomeOf: string, details: object) => {
      const entry = { ...about, ...details };
      const [theirs, ours] = [
        { ...entry, byDoctorCode: change.doctor },
        { ...entry, toDoctorCode: code },
      ];
      void writeActivityLog(action + outcomeOf, code, change.userId, 'patients', theirs);
      if (outcomeOf === 'Skipped') return;
      void writeActivityLog(action + outcomeOf, change.doctor, change.userId, 'patients', ours);
    };
    try {
      const done = run();
      if (!done) continue;
      log('', done);
      if (!outcome.propagated.includes(code)) outcome.propagated.push(code);
      announce('patients', code);
    } catch (error) {
      const { message } = error as Error;
      if (!(error instanceof CardSkipped)) {
        log('Failed', { error: message });
        throw error;
      }
      // A retry wouldn't help: somebody has to decide whose card or number it is.
      log('Skipped', error.details);
      const doubtful = error.doubtful && { ...error.doubtful, edit: change.edit };
      outcome.failed.push({ code, doctorName: doctorDisplayName(db), error: message, doubtful });
      return;
    }
  }
}

class CardSkipped extends Error {
  readonly details: object;
  readonly doubtful: PropagationFailure['doubtful'];

  constructor(message: string, details: object, doubtful?: PropagationFailure['doubtful']) {
    super(message);
    this.details = details;
    this.doubtful = doubtful;
  }
}

/** Throws if only somebody who knows the person can tell. */
function isSameCard(colleague: DoctorData, card: PatientRow, change: CardChange): boolean {
  const verdict = judge(colleague, card, change);
  if (verdict !== 'ask') return verdict === 'same';
  const { id: patientId, name } = named(card);
  const details = { reason: 'doubtful', existingPatient: named(card) };
  throw new CardSkipped(`may be another person: ${name}`, details, { patientId, name });
}

/**
 * Gives the colleague's card of the old number the new one, with what the number says of the person. A valid number that
 * was only given up here stays at the colleagues.
 */
function renumber(colleague: DoctorData, card: PatientRow, oldMatricule: string, change: CardChange): Done {
  const { doctor, db } = colleague;
  return db.transaction(() => {
    const stale = cardOfMatricule(db, oldMatricule);
    if (!stale || (trustOfNumber(stale) === 2 && trustOfNumber(card) < 2)) return null;
    if (!isSameCard(colleague, stale, change)) return null;
    const holder = liveCard(colleague, card.matricule);
    if (holder) {
      const details = { existingPatient: named(holder), stalePatients: [named(stale)] };
      const message = `dossier already uses ${card.matricule}: ${named(holder).name}`;
      throw new CardSkipped(message, { reason: 'duplicate', ...details });
    }
    db.run`UPDATE patients SET matricule = ${card.matricule}, no_matricule = ${card.no_matricule},
      birth_date = COALESCE(${personOf(card).birthDate}, birth_date) WHERE id = ${stale.id}`;
    runHooks('patient-changed', db, { doctor, patientId: stale.id, formerly: stale });
    return { patients: [named(stale)] };
  });
}

/** Copies what an edit changed to the colleague's card, unless he has edited his since. */
function takeIdentity(colleague: DoctorData, card: PatientRow, change: CardChange, edit?: CardEdit): Done {
  const { doctor, db } = colleague;
  return db.transaction(() => {
    const target = liveCard(colleague, card.matricule);
    if (!target || isOlder(card.edited_at, target.edited_at)) return null;
    if (!isSameCard(colleague, target, change)) return null;
    const values = edit ? editedFields(target, card, edit) : fieldsToTake(target, cardOf(card), () => false);
    if (!Object.keys(values).length) return null;
    const { updated_at, edited_at } = card;
    writeCard(db, target.id, values, { also: { updated_at, edited_at } });
    runHooks('patient-changed', db, { doctor, patientId: target.id, formerly: edit && target });
    return { patient: named(target) };
  });
}

/** A field that was emptied here is cleared there only if it still says the same. */
function editedFields(target: PatientRow, card: PatientRow, edit: CardEdit): PatientCard {
  const [is, theirs] = [cardOf(card), cardOf(target)];
  const address = keysOf(['address']);
  const changed = Object.keys(edit) as CardKey[];
  const isFilled = (keys: readonly CardKey[]) => keys.some((key) => is[key]);
  const isUnchanged = (keys: readonly CardKey[]) => contentOf(keys, theirs) === contentOf(keys, edit);
  const taken = changed.filter((key) => {
    // A country alone is no address.
    if (address.includes(key)) return isFilled(['address', 'city', 'postalCode']) || isUnchanged(address);
    if (key === 'noMatricule') return true;
    return isFilled([key]) || (key !== 'birthDate' && isUnchanged([key]));
  });
  return Object.fromEntries(taken.map((key) => [key, is[key]]));
}

/** Two doctors write one telephone or address in two ways. */
function contentOf(keys: readonly CardKey[], card: CardEdit | PatientCard): string {
  const text = keys.map((key) => card[key] || '').join(' ');
  const isPhone = keys.some((key) => key === 'phone' || key === 'additionalPhone');
  return isPhone ? phoneKeysOf(text).join() : fold(text).replace(/[^\p{L}\d]/gu, '');
}

/** The cards that the colleagues on this computer have of the same person. */
export function colleaguesCardsOf(
  { db, doctor }: DoctorData,
  id: number,
): (DoctorData & { patientId: number })[] {
  const card = readCard(db, id);
  if (!card || isZeroMatricule(card.matricule)) return [];
  return otherDoctors(doctor).flatMap((colleague) => {
    const theirs = liveCard(colleague, card.matricule);
    const isSame = theirs && judgeCards(db, personOf(card), personOf(theirs)) === 'same';
    return isSame ? { ...colleague, patientId: theirs.id } : [];
  });
}

/** The colleague who holds the number, for an appointment whose patient is unknown here. */
export function findMatriculeOwnerInOtherDbs(doctor: DoctorCode, typed: string) {
  const matricule = normalizeMatricule(typed);
  for (const colleague of matricule ? otherDoctors(doctor) : []) {
    const card = liveCard(colleague, matricule);
    if (card) {
      const birthDate = shownIdentity(card).birth_date;
      return { ...holderAt(colleague, card), birthDate, matricule: String(card.matricule) };
    }
  }
  return null;
}

function liveCard({ db }: DoctorData, matricule: string | number): PatientRow | undefined {
  return db.get<PatientRow>`SELECT ${cardColumns} FROM patients WHERE matricule = ${matricule} AND deleted_at IS NULL`;
}

function holderAt({ doctor, db }: DoctorData, { id, name, maiden_name, surname }: PatientRow): NumberHolder {
  return { doctorCode: doctor, doctorName: doctorDisplayName(db), patientId: id, name, maiden_name, surname };
}

const named = (card: PatientRow) => ({ id: card.id, name: fullName(card) || `id ${card.id}` });
