import { randomUUID } from 'node:crypto';
import { fullName } from '#shared/documents/people.ts';
import { foldName } from '#shared/patients/names.ts';
import { birthDateOf } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, insert, type Sql, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { PatientCard } from '../../patients/patients.ts';
import type { ImportPlan, NewDoctor, PlannedPerson } from '../plan.ts';
import { digestOf } from '../run/known-records.ts';
import type { SourcePerson } from '../source.ts';
import { stagedExport } from '../staging/staging.ts';
import { choicesOf, type ImportRequest } from './request.ts';
import type { Survey } from './survey.ts';

export type Decision = PlannedPerson['decision'];
export const skipped: Decision = { kind: 'leave', because: 'skipped' };

/** Somebody who is, or may be, the person: a patient here, or another card of the export. */
export type Candidate = { patientId: number; isRemoved: boolean } | { reference: string };

export interface PersonPlan {
  person: SourcePerson;
  /** His card if he becomes a new patient: with the number that he gets here. */
  asNew: PatientCard;
  /** Null where only somebody who knows the person can tell. */
  proposal: Decision | null;
  candidates: readonly Candidate[];
  /** His own number is somebody else's here. */
  isRenumbered: boolean;
}

/** The plan stands beside the export's tables, so that a run that was cut off goes on with the same decisions. */
export function startPlan(db: Database, request: ImportRequest, newDoctors: readonly NewDoctor[]): void {
  db.script(`DROP TABLE IF EXISTS plan_request; DROP TABLE IF EXISTS plan_people; DROP TABLE IF EXISTS plan_survey;
    CREATE TABLE plan_request (id TEXT, request TEXT, new_doctors TEXT, is_complete INTEGER DEFAULT 0,
      taken_over INTEGER DEFAULT 0);
    CREATE TABLE plan_people (id INTEGER PRIMARY KEY AUTOINCREMENT, doctor TEXT, reference TEXT, is_renumbered INTEGER,
      is_skipped INTEGER DEFAULT 0, identity TEXT, choice TEXT, is_kept INTEGER DEFAULT 1,
      kind TEXT AS (iif(is_skipped, 'leave', coalesce(answer, proposal) ->> 'kind')) STORED,
      changes TEXT AS (iif(is_skipped, NULL, coalesce(answer, proposal) ->> 'changes')) STORED,
      written_number TEXT AS (person ->> 'writtenNumber') STORED,
      name TEXT, folded TEXT, person TEXT, as_new TEXT, proposal TEXT, candidates TEXT, answer TEXT,
      UNIQUE (reference, doctor));
    CREATE INDEX plan_questions ON plan_people (doctor) WHERE proposal IS NULL;
    CREATE INDEX plan_unkept ON plan_people (id) WHERE is_kept = 0;
    CREATE TABLE plan_survey (survey TEXT)`);
  // A window may still show the people of the review before: no id means somebody else now.
  insert(db, 'sqlite_sequence', { name: 'plan_people', seq: Date.now() * 1000 });
  insert(db, 'plan_request', {
    id: randomUUID(),
    request: JSON.stringify(request),
    new_doctors: JSON.stringify(newDoctors),
  });
}

export function completePlan(db: Database, survey: Survey): void {
  db.run`INSERT INTO plan_survey VALUES (${JSON.stringify(survey)})`;
  db.run`UPDATE plan_request SET is_complete = 1`;
}

export const storePersonPlans = (db: Database, doctor: DoctorCode, plans: readonly PersonPlan[]): void =>
  db.transaction(() => {
    for (const plan of plans) storePersonPlan(db, doctor, plan);
  });

function storePersonPlan(db: Database, doctor: DoctorCode, plan: PersonPlan): void {
  const { person, asNew, proposal, candidates, isRenumbered } = plan;
  const name = fullName(person.card);
  insert(db, 'plan_people', {
    doctor,
    reference: person.reference,
    identity: identityOf(person.card),
    name,
    folded: foldName(`${name} ${birthDateOf(person.card) ?? ''} ${person.card.matricule ?? ''}`),
    person: JSON.stringify(person),
    as_new: JSON.stringify(asNew),
    proposal: proposal && JSON.stringify(proposal),
    candidates: JSON.stringify(candidates),
    is_renumbered: isRenumbered,
  });
}

/** The same for a card that has only moved or changed its telephone. */
const identityOf = (card: PatientCard): string =>
  digestOf(
    [card.surname, card.maidenName, card.name, birthDateOf(card), card.matricule].map(
      (value) => value || null,
    ),
  );

interface PlanRow {
  id: number;
  doctor: DoctorCode;
  reference: string;
  name: string;
  person: string;
  as_new: string;
  proposal: string | null;
  candidates: string;
  is_renumbered: 0 | 1;
  /** The user has left him out. Who he is stays known. */
  is_skipped: 0 | 1;
  answer: string | null;
}

export interface StoredPlan extends PersonPlan {
  id: number;
  doctor: DoctorCode;
  name: string;
  answer: Decision | null;
}

export function readPersonPlans(db: Database, where: Sql, most: number): StoredPlan[] {
  return db.all<PlanRow>`SELECT * FROM plan_people WHERE ${where} ORDER BY id LIMIT ${most}`.map((row) => ({
    id: row.id,
    doctor: row.doctor,
    name: row.name,
    person: JSON.parse(row.person),
    asNew: JSON.parse(row.as_new),
    proposal: row.proposal && JSON.parse(row.proposal),
    candidates: JSON.parse(row.candidates),
    isRenumbered: row.is_renumbered === 1,
    answer: row.is_skipped ? skipped : row.answer && JSON.parse(row.answer),
  }));
}

interface PlanRequest {
  /** Of the review. */
  id: string;
  request: ImportRequest;
  newDoctors: NewDoctor[];
  /** The people about whom an earlier review was answered. */
  takenOver: number;
}

export function readPlanRequest(db: Database): PlanRequest | null {
  if (!db.value`SELECT 1 FROM sqlite_master WHERE name = 'plan_request'`) return null;
  // A run that was cut off goes on after an update, with the columns of the earlier version.
  const row = db.get<{ id: string; request: string; new_doctors: string; taken_over?: number }>`
    SELECT * FROM plan_request WHERE is_complete = 1`;
  if (!row) return null;
  const [request, newDoctors] = [row.request, row.new_doctors].map((json) => JSON.parse(json));
  return { id: row.id, request, newDoctors, takenOver: row.taken_over ?? 0 };
}

/** What was chosen last, for the next review. */
export function readLastRequest(db: Database): ImportRequest | null {
  if (!db.value`SELECT 1 FROM sqlite_master WHERE name = 'plan_request'`) return null;
  const request = db.value<string>`SELECT request FROM plan_request`;
  return request ? JSON.parse(request) : null;
}

/** After its run, a plan no longer says what an import would do. */
export const expirePlan = (db: Database): void => void db.run`UPDATE plan_request SET is_complete = 0`;

export const readSurvey = (db: Database): Survey =>
  JSON.parse(db.value<string>`SELECT survey FROM plan_survey`!);

/** The plan of the last review, with the user's answers. A run that was cut off finds it again here. */
export function readImportPlan(): ImportPlan {
  const staged = stagedExport();
  const { id, request, newDoctors } = readPlanRequest(staged.db) ?? refuse('import_not_reviewed');
  const { mode, cards, doctors, invoiceStartNumber } = request;
  // A source works out once for each choices what they select.
  const choices = new Map(doctors.map(({ doctor }) => [doctor, choicesOf(request, doctor)]));
  return {
    id,
    source: staged.source,
    staged,
    mode,
    completesCards: cards !== 'keep',
    doctors: doctors.map(({ doctor }) => doctor),
    newDoctors,
    invoiceStartNumber,
    choices: (doctor) => choices.get(doctor)!,
    people: (doctor) => plannedPeople(staged.db, doctor),
  };
}

const PAGE = 200;

function* plannedPeople(db: Database, doctor: DoctorCode): Generator<PlannedPerson> {
  const left = new Map<string, Decision>();
  for (let last = 0; ; ) {
    const plans = readPersonPlans(db, sql`doctor = ${doctor} AND id > ${last}`, PAGE);
    if (!plans.length) return;
    last = plans.at(-1)!.id;
    for (const { person, proposal, answer } of plans) {
      let decision: Decision = answer ?? proposal ?? { kind: 'leave', because: 'undecided' };
      // Whose leading card stays behind stays behind with it.
      if (decision.kind === 'join') decision = left.get(decision.reference) ?? decision;
      if (decision.kind === 'leave') left.set(person.reference, decision);
      yield { person, decision };
    }
  }
}
