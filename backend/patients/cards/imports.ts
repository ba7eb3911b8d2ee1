import { parseMoment, utcMoment } from '#shared/dates.ts';
import { trustOfNumber } from '#shared/patients/card.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { judgeCards } from '../practice/same-person.ts';
import {
  type CardKey,
  cardOf,
  cardOfMatricule,
  isOlder,
  keysOf,
  type PatientCard,
  type PatientRow,
  readCard,
  writeCard,
} from './card.ts';

/* How imports write cards. They leave it to the import to announce the change once, at its end. */

/** Adds a person who has no card yet. Returns null if somebody has the number by now. */
export function insertImportedPatient(
  db: Database,
  card: PatientCard,
  { gecamedPhysicianId = null, batchId }: { gecamedPhysicianId?: string | null; batchId?: number } = {},
): number | null {
  if (cardOfMatricule(db, normalizeMatricule(card.matricule))) return null;
  const physician = gecamedPhysicianId?.trim() || null;
  return writeCard(db, null, withCapital(card), {
    also: { ...imported(), gecamed_physician_id: physician, batch_id: batchId },
  });
}

/** Writes the fields that a review has chosen over those of a stored card. */
export function changeImportedPatient({ db, doctor }: DoctorData, id: number, changes: PatientCard): void {
  const formerly = readCard(db, id);
  writeCard(db, id, withCapital(changes), { also: imported() });
  runHooks('patient-changed', db, { doctor, patientId: id, formerly });
}

/** Fills the empty fields of a card. Returns what the changed columns held before. */
export function fillMissingPatientFields(
  db: Database,
  id: number,
  incoming: PatientCard,
): Record<string, string | null> {
  return db.transaction(() => {
    const stored = readCard(db, id);
    const missing = stored ? diffMissingPatientFields(stored, incoming) : [];
    if (!stored || !missing.length) return {};
    writeCard(db, id, only(missing, withCapital(incoming)));
    const written = readCard(db, id)!;
    const changed = Object.entries(stored).filter(
      ([column, value]) => column !== 'updated_at' && value !== written[column as keyof PatientRow],
    );
    return Object.fromEntries(changed) as Record<string, string | null>;
  });
}

/** The fields that a stored card lacks and the incoming one has. An address counts as one thing. */
export function diffMissingPatientFields(stored: PatientRow, incoming: PatientCard): CardKey[] {
  const known = cardOf(stored);
  const groups = ['phone', 'additionalPhone', 'email', 'insurance', 'additionalInsurance'] as const;
  const fillable = keysOf(hasAddress(known) ? groups : [...groups, 'address']);
  return [...fillable, ...(['maidenName', 'title', 'birthDate', 'sex'] as const)].filter(
    (key) => isFilled(incoming[key]) && (!isFilled(known[key]) || key === 'country'),
  );
}

/** What list imports match their rows against. */
export function listActivePatientIdentities(db: Database) {
  return db.all<PatientRow & { matricule: string }>`
    SELECT id, name, maiden_name, surname, CAST(matricule AS TEXT) AS matricule, title, insurance, address,
      house_number, phone, additional_phone, email, country, city, postal_code, sex, no_matricule, birth_date
    FROM patients WHERE deleted_at IS NULL`;
}

/** A card as another doctor has it, with its version. */
export type SyncedCard = PatientCard & {
  updatedAt?: string | null;
  editedAt?: string | null;
  keepBirthDate?: boolean;
};

const isOf = (db: Database, stored: PatientRow, card: PatientCard): boolean =>
  judgeCards(db, personOf(stored), card) === 'same';

/**
 * Copies a card that another program sends under its number, unless the one here is newer. Returns null where the number
 * is, or may be, somebody else's here.
 */
function upsertPatientIfNewer(
  { db, doctor }: DoctorData,
  card: SyncedCard,
  { insertOnly = false } = {},
): number | null {
  const matricule = normalizeMatricule(card.matricule);
  if (!matricule) return null;
  const stored = cardOfMatricule(db, matricule);
  if (!stored)
    return writeCard(db, null, withCapital({ ...card, matricule }), { also: { edited_at: card.editedAt } });
  if (stored.deleted_at) return refuse('patient_removed', { patientId: stored.id });
  if (insertOnly || !isOf(db, stored, card)) return null;
  if (!isOlder(card.updatedAt, stored.updated_at)) {
    const { noMatricule } = card;
    const moment = parseMoment(card.updatedAt);
    // Both copies carry one version from now on.
    const also = { updated_at: moment && utcMoment(moment) };
    writeCard(db, stored.id, { ...fieldsToTake(stored, card), noMatricule }, { also });
    runHooks('patient-changed', db, { doctor, patientId: stored.id, formerly: stored });
  }
  return stored.id;
}

/**
 * What a stored card takes over from another one of the same person: the fields that it lacks, and the filled ones that
 * may be replaced. An address is taken whole, since half of each would be a third one.
 */
export function fieldsToTake(
  stored: PatientRow,
  { keepBirthDate, ...card }: SyncedCard,
  mayReplace: (key: CardKey) => boolean = () => true,
): PatientCard {
  const known = cardOf(stored);
  const address = keysOf(['address']);
  const replaced = (Object.keys(known) as CardKey[]).filter((key) => {
    if (address.includes(key)) return hasAddress(card) && mayReplace('address');
    // A national number tells the birth date.
    if (key === 'birthDate' && !card.noMatricule && !keepBirthDate) return false;
    return isFilled(card[key]) && mayReplace(key);
  });
  const taken = withCapital(only([...diffMissingPatientFields(stored, card), ...replaced], card));
  return Object.fromEntries(
    Object.entries(taken).filter(([key, value]) => (value ?? '') !== (known[key as CardKey] ?? '')),
  );
}

/**
 * Where two cards of one person meet, the stored one gets what it lacks. A filled field gives way to what somebody typed
 * later under a number that is at least as sure; a name only if somebody has said that the two are one person. With
 * `isChosen`, the user wants the other card.
 */
export function whatToTake(
  stored: PatientRow,
  card: SyncedCard & { isChosen?: boolean },
  isSaidSame = false,
): { isLater: boolean; taken: PatientCard } {
  const isLater =
    card.isChosen || (isOlder(stored.edited_at, card.editedAt) && trustOf(card) >= trustOfNumber(stored));
  const isName = (key: CardKey) => ['surname', 'maidenName', 'name'].includes(key);
  const mayReplace = (key: CardKey) => isLater && (card.isChosen || isSaidSame || !isName(key));
  return { isLater, taken: fieldsToTake(stored, card, mayReplace) };
}

export const trustOf = ({ matricule, noMatricule }: PatientCard) =>
  trustOfNumber({ matricule, no_matricule: noMatricule ? 1 : 0 });

/** Two cards of one person become one: the stored one takes what the other knows better. */
export function takeLaterFields({ db, doctor }: DoctorData, stored: PatientRow, other: PatientRow): void {
  const { matricule, edited_at: editedAt } = other;
  const card = { ...cardOf(other), matricule: String(matricule), editedAt };
  const { isLater, taken } = whatToTake(stored, card);
  if (!Object.keys(taken).length) return;
  writeCard(db, stored.id, taken, { also: isLater ? { edited_at: editedAt } : {} });
  runHooks('patient-changed', db, { doctor, patientId: stored.id, formerly: stored });
}

/** The same, announced. Returns the card as it then stands. */
export function syncPatientCard(
  here: DoctorData,
  card: SyncedCard,
  options: Parameters<typeof upsertPatientIfNewer>[2] = {},
): PatientRow | null {
  const { db, doctor } = here;
  const id = db.transaction(() => upsertPatientIfNewer(here, card, options));
  if (id === null) return null;
  announce('patients', doctor);
  return readCard(db, id) ?? null;
}

const imported = () => ({ imported_at: utcMoment() });

const hasAddress = ({ address, city, postalCode }: PatientCard): boolean =>
  [address, city, postalCode].some(isFilled);

const isFilled = (value: unknown): boolean => typeof value === 'string' && value.trim() !== '';

const only = (keys: readonly CardKey[], card: PatientCard): PatientCard =>
  Object.fromEntries(keys.map((key) => [key, card[key]]));

/** Other programs write "LUXEMBOURG" or "luxembourg". */
function withCapital(card: PatientCard): PatientCard {
  const country = card.country?.trim();
  return country ? { ...card, country: country[0]!.toUpperCase() + country.slice(1).toLowerCase() } : card;
}
