import { birthDateOfCard } from '#shared/imports/values.ts';
import { foldName } from '#shared/patients/names.ts';
import { birthDateOf } from '#shared/patients/same-person.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { cardOfMatricule, findNearDuplicatePatients, type PatientCard } from '../../patients/patients.ts';
import { attachTo } from './plan-people.ts';
import {
  type Candidate,
  type Decision,
  readPersonPlans,
  readPlanRequest,
  type StoredPlan,
  skipped,
} from './plan-store.ts';

/**
 * Keeps what the user decided about a person: "new", "number:1985071412345" for a new patient with that number, "leave",
 * "patient:12", "card:77", or null to leave it open.
 */
export function answerPerson(db: Database, id: number, choice: string | null): void {
  const [plan] = readPersonPlans(db, sql`id = ${id}`, 1);
  if (!plan) refuse('not_found');
  db.transaction(() => {
    keep(db, plan, choice);
    const typed = choice && typedNumber(choice);
    if (!typed) return;
    // Everybody has one number in the whole practice, except where somebody else holds it.
    const atOthers = sql`reference = ${plan.person.reference} AND id <> ${id} AND kind = 'new'`;
    for (const other of readPersonPlans(db, atOthers, Number.MAX_SAFE_INTEGER))
      if (isNumberFree(db, other, typed)) keep(db, other, choice);
  });
}

/** The same for everybody about whom the question is still open. */
export function answerOpenQuestions(db: Database, choice: 'new' | 'leave'): void {
  db.transaction(() => {
    const open = readPersonPlans(db, sql`kind IS NULL`, Number.MAX_SAFE_INTEGER);
    for (const plan of open) keep(db, plan, choice);
  });
}

/**
 * Takes somebody, or everybody whom a search finds, or leaves them out. Of somebody with several cards in the export, all
 * go together. What was answered about him stays.
 */
export function choosePeople(
  db: Database,
  { id, q = '' }: { id?: number; q?: string },
  isTaken: boolean,
): void {
  const leadingCard = sql`coalesce(coalesce(answer, proposal) ->> 'reference', reference)`;
  const found = id === undefined ? foundBy(q) : sql`id = ${id}`;
  const theirs = sql`${leadingCard} IN (SELECT ${leadingCard} FROM plan_people WHERE ${found})`;
  db.run`UPDATE plan_people SET is_skipped = ${isTaken ? 0 : 1}, is_kept = 0,
    answer = iif(${isTaken} AND answer ->> 'kind' = 'leave', NULL, answer),
    choice = iif(${isTaken} AND answer ->> 'kind' = 'leave', NULL, choice)
    WHERE (kind IS 'leave') = ${isTaken} AND ${theirs}`;
}

/** Each word may stand in the name, the birth date or the number. */
export function foundBy(q: string): Sql {
  const words = foldName(q).split(' ').filter(Boolean);
  return sql.join([sql`1`, ...words.map((word) => sql`instr(folded, ${word})`)], ' AND ');
}

function keep(db: Database, plan: StoredPlan, choice: string | null): void {
  const decision = choice && decisionOf(db, plan, choice);
  db.run`UPDATE plan_people SET answer = ${decision && JSON.stringify(decision)}, choice = ${choice},
    is_skipped = 0, is_kept = 0 WHERE id = ${plan.id}`;
}

function decisionOf(db: Database, plan: StoredPlan, choice: string): Decision {
  const { doctor, person, asNew } = plan;
  const typed = typedNumber(choice);
  if (typed && !isNumberFree(db, plan, typed)) refuse('patient_number_taken');
  if (typed) return { kind: 'new', card: withNumber(plan, typed) };
  if (choice === 'new') {
    const known = numberTypedElsewhere(db, plan);
    return { kind: 'new', card: known && isNumberFree(db, plan, known) ? withNumber(plan, known) : asNew };
  }
  if (choice === 'leave') return skipped;
  for (const candidate of everybodyLike(plan)) {
    if ('reference' in candidate) {
      if (choice === `card:${candidate.reference}`) return { kind: 'join', reference: candidate.reference };
    } else if (choice === `patient:${candidate.patientId}` && !candidate.isRemoved) {
      const { cards } = readPlanRequest(db)!.request;
      return attachTo(databaseOf(doctor), candidate.patientId, person, cards);
    }
  }
  return refuse('invalid_input', { field: 'choice' });
}

/** The search for lookalikes takes a while, and most answers name a candidate. */
function* everybodyLike(plan: StoredPlan): Generator<Candidate> {
  yield* plan.candidates;
  yield* lookalikesOf(plan);
}

/** Patients here with his family name or birth date, for somebody whom nothing else connects with them. */
export function lookalikesOf({
  doctor,
  person: { card },
}: StoredPlan): { patientId: number; isRemoved: false }[] {
  if (!heldDoctors().includes(doctor)) return [];
  const sought = { surname: card.surname ?? '', name: card.name ?? '', birthDateIso: birthDateOf(card) };
  const { nearMisses } = findNearDuplicatePatients(databaseOf(doctor), sought);
  return nearMisses.map(({ row }) => ({ patientId: row.id, isRemoved: false }));
}

const typedNumber = (choice: string): string | undefined => /^number:(\d{13})$/.exec(choice)?.[1];

/** Of a question that is answered for the first time: what the user has typed for the same person at another doctor. */
const numberTypedElsewhere = (db: Database, { id, person, answer }: StoredPlan): string | undefined =>
  answer
    ? undefined
    : db.value<string>`SELECT answer -> 'card' ->> 'matricule' AS typed FROM plan_people
        WHERE reference = ${person.reference} AND id <> ${id} AND typed <> as_new ->> 'matricule'`;

function isNumberFree(db: Database, { id, doctor }: StoredPlan, matricule: string): boolean {
  if (heldDoctors().includes(doctor) && cardOfMatricule(databaseOf(doctor), matricule)) return false;
  return !db.value`SELECT 1 FROM plan_people WHERE id <> ${id} AND doctor = ${doctor}
    AND (as_new ->> 'matricule' = ${matricule} OR answer -> 'card' ->> 'matricule' = ${matricule})`;
}

const withNumber = ({ asNew, person }: StoredPlan, matricule: string): PatientCard => ({
  ...asNew,
  matricule,
  noMatricule: false,
  birthDate: birthDateOfCard(matricule, person.card.birthDate),
});
