import { setImmediate as nextTurn } from 'node:timers/promises';
import { fullName } from '#shared/documents/people.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { personOf } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { Refusal } from '../../core/refusal.ts';
import { syncedLater } from '../../db/database-file.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { heldUntil } from '../../db/hold-writes.ts';
import {
  changeImportedPatient,
  fillMissingPatientFields,
  insertImportedPatient,
  judgeCards,
  listDeletedPatients,
  movePatientToDeleted,
  type PatientRow,
  readCard,
  restorePatientFromDeleted,
} from '../../patients/patients.ts';
import { writtenCard } from '../card-news.ts';
import { journalled } from '../journal/journal.ts';
import { takeBack } from '../journal/take-back.ts';
import { type ImportPlan, type PlannedPerson, seenCard } from '../plan.ts';
import type { SourcePerson } from '../source.ts';
import { addPerson, findPerson, type PersonDetails, type Run, savePerson } from './books.ts';
import { writeElsewhere } from './elsewhere.ts';
import type { InvoiceWriter } from './invoices.ts';
import { findIdentity, identify, KnownRecords } from './known-records.ts';
import type { Lookups } from './lookups.ts';
import { PersonRecords } from './person-records.ts';
import { reasonToStop } from './trouble.ts';

/** The part of a run that concerns one doctor. */
export interface Job {
  plan: ImportPlan;
  run: Run;
  doctor: DoctorCode;
  lookups: Lookups;
  invoices: InvoiceWriter | null;
  mayWriteAt(colleague: DoctorCode): boolean;
  signal: AbortSignal;
}

/** So many records are written before other calls get their turn. */
const PIECE = 150;
/** Preparing records doesn't hold up other calls for longer than this. */
const LONGEST_TURN_MS = 10;

/** Thrown inside the transaction, which then leaves nothing. */
class LeftBehind extends Error {}

/**
 * Writes a person with all his records, or nothing. Somebody with many records takes several transactions, of which the
 * earlier ones are taken back if a later one fails, or after a crash.
 */
export async function writePerson(job: Job, { person, decision }: PlannedPerson): Promise<void> {
  const { run, doctor, plan, signal } = job;
  const here = () => ({ doctor, db: databaseOf(doctor) });
  const earlier = findPerson(here().db, run, person.reference);
  if (earlier && earlier.outcome !== 'partial') return;
  if (earlier) await takePartBack(here(), earlier.id);
  try {
    await writeInPieces(job, person, decision);
  } catch (error) {
    const isLeft = error instanceof LeftBehind;
    const folders = isLeft ? [] : [plan.staged.found.path, plan.choices(doctor).documentsFolder];
    // While the application closes, anything may fail.
    const reason = signal.aborted ? new Refusal('cancelled') : await reasonToStop(error, folders);
    const part = findPerson(here().db, run, person.reference);
    // On a full disk even that may fail. Whoever continues the run begins with it.
    if (part) await takePartBack(here(), part.id).catch((failure) => reason ?? Promise.reject(failure));
    if (reason) throw reason;
    if (!isLeft) console.error(`[imports] a person of doctor ${doctor} was not imported:`, error);
    addPerson(here().db, run, {
      reference: person.reference,
      name: fullName(person.card),
      patientId: null,
      outcome: isLeft ? 'left' : 'failed',
      details: { ...noDetails(), because: error instanceof Refusal ? error.code : (error as Error).message },
    });
  }
}

const takePartBack = (here: DoctorData, personId: number): Promise<void> =>
  inPieces(() =>
    takeBack(here, personId, () => here.db.run`DELETE FROM import_people WHERE id = ${personId}`),
  );

const noDetails = (): PersonDetails => ({ counts: {}, known: 0, notes: [] });

async function writeInPieces(
  job: Job,
  person: SourcePerson,
  decision: PlannedPerson['decision'],
): Promise<void> {
  const { run, doctor } = job;
  const db = databaseOf(doctor);
  const here = { doctor, db };
  const details = noDetails();
  const target = findTarget(job, db, person, decision, details);
  const records = new PersonRecords(job, here, person, details);
  let patientId = target.patientId;
  if (patientId !== null) records.useKnown(findIdentity(db, run.source, person.reference, patientId));
  let personId: number | undefined;
  for (let isLast = false; !isLast; ) {
    try {
      isLast = await records.prepare(PIECE, LONGEST_TURN_MS);
      await heldUntil(doctor);
      const write = () =>
        journalled(
          db,
          () =>
            (personId ??= addPerson(db, run, {
              reference: person.reference,
              name: fullName(person.card),
              patientId,
              outcome: 'partial',
              details,
            })),
          () => {
            // Records need a card. Between two transactions, a deleted patient must not be among the living.
            const isBack = person.isDeleted && target.patientId !== null && bringBack(here, target.patientId);
            if (!records.hasBegun) {
              patientId = target.write();
              const { id, isNew } = identify(db, run.source, person.reference, patientId, person.card);
              records.begin(patientId, new KnownRecords(db, id), isNew && target.patientId !== null);
              if (target.patientId === null) noteCard(person, readCard(db, patientId)!, details);
            }
            records.write();
            if (isBack || (isLast && person.isDeleted && target.patientId === null))
              movePatientToDeleted(here, patientId!);
            const outcome = isLast && !records.elsewhere.length ? target.outcome : 'partial';
            savePerson(db, { id: personId!, patientId, outcome, details });
          },
        );
      // Whoever was here may lose replaced documents with the commit, so a power cut must not take that back.
      if (target.patientId === null) syncedLater(db, write);
      else write();
    } finally {
      await records.settle();
    }
    await nextTurn();
  }
  if (!records.elsewhere.length) return;
  writeElsewhere(job, person, records.elsewhere);
  savePerson(db, { id: personId!, patientId, outcome: target.outcome, details });
}

/** False for a living patient, whom a deleted card can join too. */
const bringBack = (here: DoctorData, patientId: number): boolean =>
  'success' in restorePatientFromDeleted(here, patientId);

function noteCard(person: SourcePerson, { matricule }: PatientRow, details: PersonDetails): void {
  details.counts.patients = 1;
  const from = normalizeMatricule(person.card.matricule);
  if (from && from !== String(matricule)) details.renumbered = { from, to: String(matricule) };
}

interface Target {
  /** Null for somebody who gets a new card. */
  patientId: number | null;
  outcome: 'new' | 'added';
  /** Writes the card, and returns its id. */
  write(): number;
}

/** Finds the patient to whom a person's records go. What has changed since the review is asked again: nothing is written. */
function findTarget(
  job: Job,
  db: Database,
  person: SourcePerson,
  decision: PlannedPerson['decision'],
  details: PersonDetails,
): Target {
  const { run } = job;
  switch (decision.kind) {
    case 'leave':
      throw new LeftBehind(decision.because);
    case 'join': {
      const { patientId, outcome } = findPerson(db, run, decision.reference) ?? {};
      if (!patientId || !(outcome === 'new' || outcome === 'added')) throw new LeftBehind('joined-left');
      return {
        patientId,
        outcome: 'added',
        write() {
          // The leading card may lack what this one has. Cards that were here before stay as the user wants them.
          if (outcome === 'new' || job.plan.completesCards)
            details.isCardChanged =
              Object.keys(fillMissingPatientFields(db, patientId, writtenCard(person))).length > 0;
          return patientId;
        },
      };
    }
    case 'attach': {
      const { patientId, seen, changes } = decision;
      const isUnchanged = () => {
        const card = readCard(db, patientId);
        // Another person of this run may have completed the card.
        return card && (seenCard(card) === seen || isOfRun(db, run, patientId));
      };
      if (!isUnchanged()) throw new LeftBehind('changed-since');
      return {
        patientId,
        outcome: 'added',
        write() {
          if (!isUnchanged()) throw new LeftBehind('changed-since');
          details.isCardChanged = Object.keys(changes).length > 0;
          if (details.isCardChanged) changeImportedPatient({ doctor: job.doctor, db }, patientId, changes);
          return patientId;
        },
      };
    }
    case 'new':
      if (wasRemovedHere(db, run, person)) throw new LeftBehind('removed-here');
      return {
        patientId: null,
        outcome: 'new',
        write: () =>
          insertImportedPatient(db, decision.card, {
            gecamedPhysicianId: run.source === 'gecamed' ? person.ownerId : null,
            batchId: run.id,
          }) ?? leaveBehind('number-taken'),
      };
  }
}

const leaveBehind = (because: string): never => {
  throw new LeftBehind(because);
};

const isOfRun = (db: Database, run: Run, patientId: number): boolean =>
  !!db.value`SELECT 1 FROM import_people WHERE run_id = ${run.id} AND patient_id = ${patientId} AND outcome <> 'partial'`;

/** An earlier import brought him, and somebody has removed him since. Another practice's export may use his id for a stranger. */
function wasRemovedHere(db: Database, { source }: Run, person: SourcePerson): boolean {
  const ids = db.all<{ id: number }>`SELECT patient_id AS id FROM import_identities
    WHERE source = ${source} AND person = ${person.reference} AND patient_id NOT IN (SELECT id FROM patients)`;
  if (!ids.length) return false;
  return listDeletedPatients(db).some(
    (card) => ids.some(({ id }) => id === card.id) && judgeCards(db, personOf(card), person.card) === 'same',
  );
}
