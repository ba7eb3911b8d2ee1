/*
 * Turns stored review plans into what a screen shows: counts per group, a searchable list, and the
 * cards that one person could match. A plan read from the database goes through `shownPerson`,
 * which flattens its card and decision, while `describe` looks each candidate up afresh and drops
 * one that isn't found. Counting and listing use the same SQL conditions, so a group means the
 * same in both.
 */
import { fullName } from '#shared/documents/people.ts';
import { birthDateOf } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { cardOf, type PatientCard, readCard } from '../../patients/patients.ts';
import { foundBy, lookalikesOf } from './answers.ts';
import { type Candidate, type Decision, readPersonPlans, type StoredPlan } from './plan-store.ts';

/**
 * Groups overlap, so their counts don't add up to `all`: a renumbered person of kind `join` counts
 * under `renumbered`, `join` and `all`. While `kind` is NULL, none of the comparisons with it
 * match, only `open` does.
 */
const groups = {
  questions: sql`proposal IS NULL`,
  open: sql`kind IS NULL`,
  renumbered: sql`is_renumbered = 1`,
  withoutNumber: sql`written_number <> '' AND kind IN ('new', 'leave')`,
  changed: sql`changes <> '{}'`,
  attach: sql`kind = 'attach'`,
  join: sql`kind = 'join'`,
  new: sql`kind = 'new'`,
  leave: sql`kind = 'leave'`,
  all: sql`1`,
};
export type PeopleGroup = keyof typeof groups;
export const peopleGroups = Object.keys(groups) as [PeopleGroup, ...PeopleGroup[]];

/** In one pass: each answer to a question asks for it again. */
export function countPeople(db: Database): Record<PeopleGroup, number> {
  const counts = peopleGroups.map(
    (group) => sql`count(*) FILTER (WHERE ${groups[group]}) AS ${sql.named(group)}`,
  );
  // An aggregate without GROUP BY returns one row even from an empty table, so the `!` holds and
  // the counts are then 0.
  return db.get<Record<PeopleGroup, number>>`SELECT ${sql.join(counts, ', ')} FROM plan_people`!;
}

/** The people of a group in the review, with whom each may be. */
export function listPeople(
  db: Database,
  { group, q, most }: { group: PeopleGroup; q: string; most: number },
) {
  return readPersonPlans(db, sql`${groups[group]} AND ${foundBy(q)}`, most).map((plan) =>
    shownPerson(db, plan),
  );
}

/** Whom somebody could be whom the review takes for a new patient. */
export function listLookalikes(db: Database, id: number) {
  const [plan] = readPersonPlans(db, sql`id = ${id}`, 1);
  if (!plan) refuse('not_found');
  // A candidate with a `reference` puts `false` into the set, which equals no patient's id. The
  // set keeps a patient who is already a candidate from appearing again among the lookalikes.
  const known = new Set(plan.candidates.map((candidate) => 'patientId' in candidate && candidate.patientId));
  const others = lookalikesOf(plan).filter(({ patientId }) => !known.has(patientId));
  return [...plan.candidates, ...others].flatMap((candidate) => describe(db, plan.doctor, candidate) ?? []);
}

function shownPerson(
  db: Database,
  { id, doctor, person, asNew, candidates, isRenumbered, ...plan }: StoredPlan,
) {
  // An answer outranks the proposal. With neither, `choice` is empty, `changes` is an empty list
  // and the new matricule comes from `asNew`.
  const decision = plan.answer ?? plan.proposal;
  return {
    id,
    doctor,
    ...shownCard(person.card),
    address: [person.card.address, person.card.city].filter(Boolean).join(', '),
    counts: person.counts,
    lastRecordAt: person.lastRecordAt,
    writtenNumber: person.writtenNumber ?? null,
    newMatricule: (decision?.kind === 'new' ? decision.card : asNew).matricule ?? '',
    isRenumbered,
    choice: decision && choiceOf(decision),
    /** False for somebody who is among the deleted patients here. */
    canCome: plan.proposal?.kind !== 'leave',
    changes: decision?.kind === 'attach' ? changesIn(decision) : [],
    candidates: candidates.flatMap((candidate) => describe(db, doctor, candidate) ?? []),
  };
}

/** As the screen writes a decision: "new", "leave", "patient:12", "card:77". */
export const choiceOf = (decision: Decision): string =>
  decision.kind === 'attach'
    ? `patient:${decision.patientId}`
    : decision.kind === 'join'
      ? `card:${decision.reference}`
      : decision.kind;

function changesIn({ seen, changes }: Extract<Decision, { kind: 'attach' }>) {
  const [matricule, , before] = JSON.parse(seen) as [string | number, unknown, PatientCard];
  // Only string values become rows. A `name` changed to "Anne" over a seen "Ana" gives from "Ana"
  // to "Anne"; a field that the seen card lacked starts from "". The old matricule is the first
  // item of `seen`, not read from the card.
  return Object.entries(changes).flatMap(([field, to]) =>
    typeof to === 'string'
      ? [
          {
            field,
            from: field === 'matricule' ? String(matricule) : String(before[field as 'name'] ?? ''),
            to,
          },
        ]
      : [],
  );
}

function describe(db: Database, doctor: DoctorCode, candidate: Candidate) {
  // Such a candidate is another person of the same doctor's plan, so `id` is that plan's id,
  // whereas below it is a patient's. The prefix in `choice` tells the two apart.
  if ('reference' in candidate) {
    const [twin] = readPersonPlans(db, sql`doctor = ${doctor} AND reference = ${candidate.reference}`, 1);
    return (
      twin && {
        choice: `card:${candidate.reference}`,
        id: twin.id,
        ...shownCard(twin.person.card),
        counts: twin.person.counts,
        isRemoved: false,
      }
    );
  }
  const { patientId, isRemoved } = candidate;
  const here = databaseOf(doctor);
  // Deleted patients lie in a table of their own, so `isRemoved` decides where the id is looked
  // up.
  const stored = isRemoved
    ? here.get<
        NonNullable<ReturnType<typeof readCard>>
      >`SELECT * FROM deleted_patients WHERE id = ${patientId}`
    : readCard(here, patientId);
  return (
    stored && {
      choice: `patient:${patientId}`,
      id: patientId,
      ...shownCard({
        ...cardOf(stored),
        matricule: String(stored.matricule),
      }),
      counts: null,
      isRemoved,
    }
  );
}

const shownCard = (card: PatientCard) => ({
  name: fullName(card),
  matricule: card.matricule ?? '',
  isGenerated: card.noMatricule === true,
  birthDate: birthDateOf(card),
});
