import { type Database, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { attachTo } from './plan-people.ts';
import { type Decision, readPersonPlans, readPlanRequest, type StoredPlan } from './plan-store.ts';

/** Keeps what the user decided about a person: "new", "leave", "patient:12", "card:77", or null to leave it open. */
export function answerPerson(db: Database, id: number, choice: string | null): void {
  const [plan] = readPersonPlans(db, sql`id = ${id}`, 1);
  if (!plan) refuse('not_found');
  keep(db, plan, choice);
}

/** The same for everybody about whom the question is still open. */
export function answerOpenQuestions(db: Database, choice: 'new' | 'leave'): void {
  db.transaction(() => {
    const open = readPersonPlans(db, sql`proposal IS NULL AND answer IS NULL`, Number.MAX_SAFE_INTEGER);
    for (const plan of open) keep(db, plan, choice);
  });
}

function keep(db: Database, plan: StoredPlan, choice: string | null): void {
  const decision = choice && decisionOf(db, plan, choice);
  db.run`UPDATE plan_people SET answer = ${decision && JSON.stringify(decision)} WHERE id = ${plan.id}`;
}

function decisionOf(
  db: Database,
  { doctor, person, asNew, candidates }: StoredPlan,
  choice: string,
): Decision {
  if (choice === 'new') return { kind: 'new', card: asNew };
  if (choice === 'leave') return { kind: 'leave', because: 'skipped' };
  for (const candidate of candidates) {
    if ('reference' in candidate) {
      if (choice === `card:${candidate.reference}`) return { kind: 'join', reference: candidate.reference };
    } else if (choice === `patient:${candidate.patientId}` && !candidate.isRemoved) {
      const { cards } = readPlanRequest(db)!.request;
      return attachTo(databaseOf(doctor), candidate.patientId, person.card, cards);
    }
  }
  return refuse('invalid_input', { field: 'choice' });
}
