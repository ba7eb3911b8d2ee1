import { z } from 'zod';
import { shownIdentity } from '#shared/patients/card.ts';
import { isZeroMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { areStrangers, isSamePerson, type PersonName } from '#shared/patients/names.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { writeActivityLog } from '../../core/activity-log.ts';
import type { DoctorData } from '../../core/database.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { announce } from '../../core/events.ts';
import { doctorCode } from '../../core/fields.ts';
import { runHooks } from '../../core/hooks.ts';
import { getDoctorName } from '../../core/installation.ts';
import type { OutboxTask } from '../../core/outbox-task.ts';
import { databaseOf, getDatabase, heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { doctorDisplayName } from '../../db/doctor-name.ts';
import { enqueue } from '../../db/outbox.ts';
import {
  cardColumns,
  cardOf,
  cardOfMatricule,
  isOlder,
  type PatientRow,
  readCard,
  writeCard,
} from '../cards/card.ts';

/** A card that already holds a matricule, here or at a colleague's. */
export interface NumberHolder {
  doctorCode?: DoctorCode;
  doctorName?: string | null;
  patientId: number;
  name: string | null;
  surname: string | null;
  /** The card was removed from view and can come back. */
  deleted?: true;
}

/** The colleagues' live cards of a number: those that name one of the persons, and those that name somebody else. */
export function findMatriculeHolders(
  colleagues: readonly DoctorData[],
  matricule: string,
  persons: readonly PersonName[] = [],
): { conflicts: NumberHolder[]; samePersonHolders: NumberHolder[] } {
  const found = { conflicts: [] as NumberHolder[], samePersonHolders: [] as NumberHolder[] };
  if (isZeroMatricule(matricule)) return found;
  for (const colleague of colleagues) {
    const card = liveCard(colleague, matricule);
    if (!card) continue;
    const isSame = persons.some((person) => isSamePerson(person, personOf(card)));
    found[isSame ? 'samePersonHolders' : 'conflicts'].push(holderAt(colleague, card));
  }
  return found;
}

/** The colleagues who hold both numbers: there the change would give two cards one number. */
export function findPropagationBlockers(
  colleagues: readonly DoctorData[],
  oldMatricule: string,
  newMatricule: string,
  persons: readonly PersonName[],
): NumberHolder[] {
  if (isZeroMatricule(oldMatricule)) return [];
  return colleagues.flatMap((colleague) => {
    const [holder, stale] = [liveCard(colleague, newMatricule), liveCard(colleague, oldMatricule)];
    return holder && stale && isSharedCard(stale, persons) ? holderAt(colleague, holder) : [];
  });
}

/** What became of a card's change at the colleagues who know the person. */
export interface Propagation {
  propagated: DoctorCode[];
  failed: { code: DoctorCode; doctorName: string | null; error: string }[];
}

const nameText = z.string().nullish();
const cardChange = z.object({
  doctor: doctorCode,
  patientId: z.number(),
  /** The number under which the colleagues still have the person; null if it didn't change. */
  oldMatricule: z.string().nullable(),
  /** The names under which they may still have him. */
  formerly: z.object({ name: nameText, surname: nameText, maidenName: nameText }),
  userId: z.number().nullable(),
});
type CardChange = z.output<typeof cardChange>;

/**
 * Copies a changed card to the colleagues who know the person, once the caller's transaction has committed.
 * Returns a function that gives the outcome of the first attempt; what failed is retried by the outbox.
 */
export function propagateCardChange(here: DoctorData, change: CardChange): () => Propagation {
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
export const propagateCardTask: OutboxTask<CardChange & { to: DoctorCode }, Propagation> = {
  kind: 'patient-card',
  entry: cardChange.extend({ to: doctorCode }),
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

function carryTo(colleague: DoctorData, card: PatientRow, change: CardChange, outcome: Propagation): void {
  const { doctor: code, db } = colleague;
  const newMatricule = String(card.matricule);
  const isRenumbered = change.oldMatricule !== newMatricule && !isZeroMatricule(change.oldMatricule);
  const oldMatricule = isRenumbered ? change.oldMatricule : null;
  const persons = [change.formerly, personOf(card)];
  const steps: { action: string; about: object; run(): Done }[] = [
    {
      action: 'propagateMatricule',
      about: { oldMatricule, newMatricule },
      run: () => (oldMatricule ? renumber(colleague, card, oldMatricule, persons) : null),
    },
    {
      action: 'propagatePatientData',
      about: { matricule: newMatricule },
      run: () => takeIdentity(colleague, card, persons),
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
      if (!(error instanceof NumberTaken)) {
        log('Failed', { error: message });
        throw error;
      }
      // A retry wouldn't help: somebody has to decide whose number it is.
      log('Skipped', error.details);
      outcome.failed.push({ code, doctorName: doctorDisplayName(db), error: message });
      return;
    }
  }
}

class NumberTaken extends Error {
  readonly details: object;

  constructor(matricule: string | number, holder: PatientRow, stale: PatientRow) {
    super(`dossier already uses ${matricule}: ${named(holder).name}`);
    this.details = { reason: 'duplicate', existingPatient: named(holder), stalePatients: [named(stale)] };
  }
}

/** Gives the colleague's card of the old number the new one, with what the number says of the person. */
function renumber(
  colleague: DoctorData,
  card: PatientRow,
  oldMatricule: string,
  persons: readonly PersonName[],
): Done {
  const { doctor, db } = colleague;
  return db.transaction(() => {
    const stale = cardOfMatricule(db, oldMatricule);
    if (!stale || !isSharedCard(stale, persons)) return null;
    const holder = liveCard(colleague, card.matricule);
    if (holder) throw new NumberTaken(card.matricule, holder, stale);
    db.run`UPDATE patients SET matricule = ${card.matricule}, no_matricule = ${card.no_matricule},
      birth_date = COALESCE(${card.birth_date}, birth_date) WHERE id = ${stale.id}`;
    runHooks('patient-changed', db, { doctor, patientId: stale.id });
    return { patients: [named(stale)] };
  });
}

/** Copies the identity to the colleague's card, unless he has changed his since. */
function takeIdentity(colleague: DoctorData, card: PatientRow, persons: readonly PersonName[]): Done {
  const { doctor, db } = colleague;
  return db.transaction(() => {
    const target = liveCard(colleague, card.matricule);
    if (!target || !isSharedCard(target, persons) || isOlder(card.updated_at, target.updated_at)) return null;
    writeCard(db, target.id, cardOf(card), { keep: ['birthDate'], also: { updated_at: card.updated_at } });
    runHooks('patient-changed', db, { doctor, patientId: target.id });
    return { patient: named(target) };
  });
}

/**
 * A national number is one person's everywhere, unless it was entered for a stranger. A number that a practice made up
 * may well be somebody else's at another doctor, so there the whole name has to fit.
 */
export function isSharedCard(card: PatientRow, persons: readonly PersonName[]): boolean {
  const isNational = shownIdentity(card).no_matricule === 0;
  const holder = personOf(card);
  return persons.some((person) =>
    isNational ? !areStrangers(person, holder) : isSamePerson(person, holder),
  );
}

/** The colleague who holds the number, for an appointment whose patient is unknown here. */
export function findMatriculeOwnerInOtherDbs(doctor: DoctorCode, typed: string) {
  const matricule = normalizeMatricule(typed);
  for (const colleague of matricule ? otherDoctors(doctor) : []) {
    const card = liveCard(colleague, matricule);
    if (card) {
      const birthDate = card.birth_date;
      return { ...holderAt(colleague, card), birthDate, matricule: String(card.matricule) };
    }
  }
  return null;
}

function liveCard({ db }: DoctorData, matricule: string | number): PatientRow | undefined {
  return db.get<PatientRow>`SELECT ${cardColumns} FROM patients WHERE matricule = ${matricule} AND deleted_at IS NULL`;
}

function holderAt({ doctor, db }: DoctorData, { id, name, surname }: PatientRow): NumberHolder {
  return { doctorCode: doctor, doctorName: doctorDisplayName(db), patientId: id, name, surname };
}

const named = ({ id, surname, name }: PatientRow) => ({
  id,
  name: [surname, name].filter(Boolean).join(' ') || `id ${id}`,
});
