import { existsSync, rmSync } from 'node:fs';
import { addMonths, localDay } from '#shared/dates.ts';
import { personOf } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { Database, sql } from '../../core/database.ts';
import type { Pieces } from '../../core/processes/work.ts';
import { Refusal } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { getDeletedPatient, judgeCards, readCard } from '../../patients/patients.ts';
import type { StagedExport } from '../staging/staging.ts';
import { answerPerson } from './answers.ts';
import { type Candidate, readPersonPlans, type StoredPlan } from './plan-store.ts';

/*
 * What somebody has decided about the people of an export stays for the next review, because each review replaces the
 * plan, and each restart removes the export. It is patients' data, so it lies beside the staging file, for a month.
 */

interface KeptAnswer {
  doctor: DoctorCode;
  reference: string;
  /** Another practice's export may have a stranger under the reference. */
  identity: string;
  /** As the screen writes it, but a patient stands by the uuid of his card. */
  choice: string | null;
  isLeftOut: 0 | 1;
  /** Who else he could have been, as JSON; kept for somebody who becomes a new patient. */
  candidates: string;
}

const answersFile = () => userDataFile('imports', 'answers.db');

function withAnswers<Result>(use: (answers: Database) => Result, isNew = false): Result {
  const answers = new Database(answersFile(), { create: true });
  try {
    answers.value`PRAGMA secure_delete = ON`;
    answers.run`CREATE TABLE IF NOT EXISTS answers (source TEXT, doctor TEXT, reference TEXT, identity TEXT, choice TEXT,
      is_left_out INTEGER, kept_on TEXT, candidates TEXT, PRIMARY KEY (source, doctor, reference, identity))`;
    return use(answers);
  } catch (error) {
    if (isNew || !answers.problem) throw error;
    console.error('[imports] the answers of earlier reviews can’t be read:', error);
  } finally {
    answers.close();
  }
  // A damaged file must not stop every import.
  removeAnswers();
  return withAnswers(use, true);
}

function removeAnswers(): void {
  for (const end of ['', '-journal']) rmSync(answersFile() + end, { force: true });
}

/** Keeps what was answered since the last call. */
export function keepAnswers({ db, source }: StagedExport): void {
  const changed = db.all<KeptAnswer>`
    SELECT doctor, reference, identity, choice, is_skipped AS isLeftOut, candidates
    FROM plan_people WHERE is_kept = 0`;
  if (!changed.length) return;
  const today = localDay();
  withAnswers((answers) =>
    answers.transaction(() => {
      for (const { doctor, reference, identity, isLeftOut, choice, candidates } of changed)
        if (choice === null && !isLeftOut)
          answers.run`DELETE FROM answers WHERE source = ${source.key} AND doctor = ${doctor}
            AND reference = ${reference} AND identity = ${identity}`;
        else
          answers.run`INSERT OR REPLACE INTO answers VALUES (${source.key}, ${doctor}, ${reference}, ${identity},
            ${choice && withUuid(doctor, choice)}, ${isLeftOut}, ${today},
            ${makesPatient(choice) && JSON.stringify(livingOf(doctor, JSON.parse(candidates)))})`;
    }),
  );
  db.run`UPDATE plan_people SET is_kept = 1 WHERE is_kept = 0`;
}

/** Gives a new review the answers of earlier ones. What no longer fits stays open. */
export async function* takeOverAnswers({ db, source }: StagedExport): Pieces {
  if (!existsSync(answersFile())) return;
  const kept = withAnswers(
    (answers) => answers.all<KeptAnswer>`
      SELECT doctor, reference, identity, choice, is_left_out AS isLeftOut, candidates
      FROM answers WHERE source = ${source.key}`,
  );
  const leftOut: number[] = [];
  const takenOver = new Set<number>();
  for (const { doctor, reference, identity, choice, isLeftOut, candidates } of kept) {
    yield;
    const [plan] = readPersonPlans(
      db,
      sql`reference = ${reference} AND doctor = ${doctor} AND identity = ${identity}`,
      1,
    );
    if (!plan) continue;
    if (isLeftOut) leftOut.push(plan.id);
    const now = choice && withId(doctor, choice);
    // By now his card is certain.
    if (!now || (plan.proposal?.kind === 'attach' && now !== 'leave')) continue;
    if (makesPatient(now) && mayBeHere(source.key, plan, JSON.parse(candidates))) continue;
    try {
      answerPerson(db, plan.id, now);
      takenOver.add(plan.id);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
    }
  }
  // At the end: an answer takes the person in at all doctors.
  db.run`UPDATE plan_people SET is_skipped = 1 WHERE id IN ${sql.list(leftOut)}`;
  for (const id of leftOut) takenOver.add(id);
  db.run`UPDATE plan_people SET is_kept = 1 WHERE is_kept = 0`;
  db.run`UPDATE plan_request SET taken_over = ${takenOver.size}`;
}

const makesPatient = (choice: string | null): boolean => /^(new$|number:)/.test(choice ?? '');

/** Whoever was new must not get a second card: he may have got one since, or one may have turned out to be his. */
function mayBeHere(source: string, plan: StoredPlan, earlier: readonly string[]): boolean {
  if (plan.proposal && plan.proposal.kind !== 'new') return true;
  const { doctor } = plan;
  const isKnown = (candidate: Candidate) =>
    livingOf(doctor, [candidate]).every((living) => earlier.includes(living)) ||
    ('patientId' in candidate && cameAs(source, doctor, candidate.patientId, earlier));
  return !plan.candidates.every(isKnown) || hasCome(source, plan);
}

/** Another card of the export, with which somebody has compared him, is a patient here by now. */
const cameAs = (source: string, doctor: DoctorCode, id: number, earlier: readonly string[]): boolean =>
  databaseOf(doctor).all<{
    person: string;
  }>`SELECT person FROM import_identities WHERE source = ${source} AND patient_id = ${id}`.some(
    ({ person }) => earlier.includes(`card:${person}`),
  );

/** As in an answer that is kept. */
const livingOf = (doctor: DoctorCode, candidates: readonly Candidate[]): string[] =>
  candidates.flatMap((candidate) => {
    if ('reference' in candidate) return `card:${candidate.reference}`;
    return candidate.isRemoved ? [] : withUuid(doctor, `patient:${candidate.patientId}`);
  });

/** An import has made a patient of him since. */
function hasCome(source: string, { doctor, person }: StoredPlan): boolean {
  if (!heldDoctors().includes(doctor)) return false;
  const db = databaseOf(doctor);
  const ids = db.all<{ id: number }>`SELECT patient_id AS id FROM import_identities
    WHERE source = ${source} AND person = ${person.reference}`;
  return ids.some(({ id }) => {
    const card = readCard(db, id);
    return card && judgeCards(db, personOf(card), person.card) !== 'different';
  });
}

/** After an import, whoever was left out comes again: who tries ten patients first wants all the others next. */
export function forgetLeftOut(source: string, doctors: readonly DoctorCode[]): void {
  if (!existsSync(answersFile())) return;
  withAnswers((answers) => {
    const ofRun = sql`source = ${source} AND doctor IN ${sql.list(doctors)}`;
    answers.run`DELETE FROM answers WHERE (choice IS NULL OR choice = 'leave') AND ${ofRun}`;
    answers.run`UPDATE answers SET is_left_out = 0 WHERE ${ofRun}`;
  });
}

/** An import that is undone within a month can be repeated without answering again. */
export function forgetOldAnswers(): void {
  if (!existsSync(answersFile())) return;
  const isEmpty = withAnswers((answers) => {
    answers.run`DELETE FROM answers WHERE kept_on < ${addMonths(localDay(), -1)}`;
    return !answers.value`SELECT 1 FROM answers`;
  });
  if (isEmpty) removeAnswers();
}

const withUuid = (doctor: DoctorCode, choice: string): string =>
  choice.replace(
    /^patient:(\d+)$/,
    (_, id) => `patient:${readCard(databaseOf(doctor), Number(id))?.uuid ?? ''}`,
  );

/** Null if his card is gone. One that was merged has left its record to another. */
function withId(doctor: DoctorCode, choice: string): string | null {
  const uuid = /^patient:(.*)$/.exec(choice)?.[1];
  if (uuid === undefined) return choice;
  if (!heldDoctors().includes(doctor)) return null;
  const db = databaseOf(doctor);
  const removed = db.value<number>`SELECT id FROM deleted_patients WHERE uuid = unhex(${uuid})`;
  const id =
    db.value<number>`SELECT id FROM patients WHERE uuid = unhex(${uuid})` ??
    (removed && getDeletedPatient(db, removed)?.survivorId);
  return id ? `patient:${id}` : null;
}
