import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type ListPerson, type ListRules, sourceOfList, withDefaults } from '#shared/imports/lists/person.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { personOf } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { inPieces } from '../../core/processes/work.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { heldUntil } from '../../db/hold-writes.ts';
import {
  cardOfMatricule,
  changeImportedPatient,
  getDeletedPatient,
  insertImportedPatient,
  judgeCards,
  type PatientCard,
  type PatientRow,
  readCard,
  resolvePseudoMatricule,
} from '../../patients/patients.ts';
import { journalled, prepareJournal } from '../journal/journal.ts';
import { addPerson, openRun, type PersonDetails, type Run, saveRun } from '../run/books.ts';
import { digestOf, identify } from '../run/known-records.ts';
import { alone, type RunTools } from '../run/run.ts';
import { cardOfPerson, listChanges, realNumberOf } from './changes.ts';
import type { ListDecision } from './decide-list.ts';

export interface ListToWrite {
  /** Under which the run is listed. */
  kind: string;
  rules: ListRules;
  /** Of `decideList`. */
  parts: readonly string[];
  /** When the user saw the cards. */
  seenAt?: string | undefined;
  /** Nobody has asked for it: an undo switches it off. */
  isSync?: true;
}

export interface ListResult {
  /** The run, to be undone; null where nothing has changed. */
  id: string | null;
  created: number;
  updated: number;
  unchanged: number;
  skipped: number;
  /** Persons whose card somebody else with better reasons got. */
  unplaced: number;
  errors: { patientName: string; message: string }[];
  /** Who has another number here than in the list, because it is somebody else's or no real one. */
  changedMatricules: { patientName: string; from: string; to: string }[];
}

/**
 * Writes a reviewed list, each person in a transaction of his own. The changes are computed again from the stored card.
 * Such a run is whole at any moment: if it is cut off, the same list adds the rest.
 */
export async function writeList(
  doctor: DoctorCode,
  { kind, rules, parts, seenAt, isSync }: ListToWrite,
  { progress, signal }: Pick<RunTools, 'progress' | 'signal'>,
): Promise<ListResult> {
  const result: ListResult = {
    id: null,
    created: 0,
    updated: 0,
    unchanged: 0,
    skipped: 0,
    unplaced: 0,
    errors: [],
    changedMatricules: [],
  };
  // An hourly synchronisation mostly brings nothing new: no window has to read its patients again.
  if (!parts.length) return result;
  const key = randomUUID();
  return alone(key, async () => {
    let run: Run | undefined;
    const open = () => {
      const { db } = at(doctor);
      run = openRun(db, { key, source: sourceOfList(kind), mode: 'add' }, isSync ? { isSync } : {});
      saveRun(db, { ...run, state: 'done' });
      result.id = key;
      return run;
    };
    try {
      await heldUntil(doctor);
      await inPieces(() => prepareJournal(databaseOf(doctor)));
      for (const [index, part] of parts.entries()) {
        for (const decision of JSON.parse(part) as ListDecision[]) {
          signal.throwIfAborted();
          await heldUntil(doctor);
          writeDecision(at(doctor), decision, rules, {
            result,
            source: sourceOfList(kind),
            seenAt,
            run: () => run ?? open(),
          });
          await nextTurn();
        }
        progress((index + 1) / parts.length, 'patients');
      }
      return result;
    } finally {
      announce('patients', doctor);
    }
  });
}

const at = (doctor: DoctorCode): DoctorData => ({ doctor, db: databaseOf(doctor) });

interface Books {
  result: ListResult;
  source: string;
  seenAt: string | undefined;
  run(): Run;
}

function writeDecision(here: DoctorData, decision: ListDecision, rules: ListRules, books: Books): void {
  const { person, action } = decision;
  const { result } = books;
  try {
    if (action === 'skip') result.skipped++;
    else if (action === 'unplaced') result.unplaced++;
    else if (action === 'update')
      updateCard(here, readCard(here.db, decision.patientId) ?? refuse('not_found'), decision, rules, books);
    else createCard(here, decision, books);
  } catch (error) {
    if (!(error instanceof Refusal)) console.error('[imports] a person of a list was not imported:', error);
    const message = error instanceof Refusal ? error.code : (error as Error).message;
    result.errors.push({ patientName: nameOf(person), message });
  }
}

function updateCard(
  here: DoctorData,
  card: PatientRow,
  { index, person }: ListDecision,
  rules: ListRules,
  { result, seenAt, run }: Books,
): void {
  const changes = listChanges(card, person, rules, (matricule) => !cardOfMatricule(here.db, matricule));
  if (!changes.length) return void result.unchanged++;
  const isReplacing = rules.known === 'replace' || rules.known === 'update';
  if (isReplacing && seenAt && card.edited_at && card.edited_at >= seenAt) refuse('changed_meanwhile');
  const details: PersonDetails = { counts: {}, known: 0, notes: [], isCardChanged: true };
  note(here, run(), { index, person, patientId: card.id, outcome: 'added', details }, () => {
    const values: PatientCard = Object.fromEntries(changes.map(({ field, to }) => [field, to]));
    changeImportedPatient(here, card.id, values.matricule ? { ...values, noMatricule: false } : values);
    return card.id;
  });
  result.updated++;
}

function createCard(here: DoctorData, decision: ListDecision, books: Books): void {
  const { index, person } = decision;
  const own = realNumberOf(person);
  const holder = own ? cardOfMatricule(here.db, own) : undefined;
  const card = { ...cardOfPerson(withDefaults(person)), matricule: own };
  const isHolder = holder && !holder.deleted_at && judgeCards(here.db, personOf(holder), card) === 'same';
  // Somebody has added him since the review, or a workstation has missed the answer and sends its list again.
  const known = isHolder ? holder : findCreatedCard(here.db, books.source, decision);
  if (known?.deleted_at) return void books.result.skipped++;
  if (known)
    return void updateCard(here, known, decision, { known: 'complete', groups: [], creates: true }, books);
  const number = own && !holder ? { matricule: own, noMatricule: false } : madeUpNumber(here, person);
  const from = normalizeMatricule(person.matricule);
  const renumbered = from && from !== number.matricule ? { from, to: number.matricule } : undefined;
  const details: PersonDetails = { counts: { patients: 1 }, known: 0, notes: [], renumbered };
  note(here, books.run(), { index, person, patientId: null, outcome: 'new', details }, () => {
    const id = insertImportedPatient(here.db, { ...card, ...number }) ?? refuse('changed_meanwhile');
    identify(here.db, books.source, String(index), id, person);
    return id;
  });
  books.result.created++;
  if (renumbered) books.result.changedMatricules.push({ patientName: nameOf(person), ...renumbered });
}

/** The card that the same entry of the same list has become before, also if somebody has deleted it since. */
function findCreatedCard(
  db: Database,
  source: string,
  { index, person }: ListDecision,
): PatientRow | undefined {
  const id = db.value<number>`SELECT patient_id FROM import_identities
    WHERE source = ${source} AND person = ${String(index)} AND digest = ${digestOf(person)} ORDER BY id DESC`;
  const card = id === undefined ? undefined : (readCard(db, id) ?? getDeletedPatient(db, id)?.card);
  // The id may be somebody else's by now.
  return card && judgeCards(db, personOf(card), cardOfPerson(person)) !== 'different' ? card : undefined;
}

function madeUpNumber(here: DoctorData, person: ListPerson): { matricule: string; noMatricule: boolean } {
  const known = resolvePseudoMatricule(here, person);
  if (known) return known;
  const last = here.db.value<number | null>`SELECT max(number) FROM (
    SELECT max(CAST(matricule AS INTEGER)) AS number FROM patients WHERE matricule BETWEEN ${UNBORN} AND ${UNBORN + 99_999}
    UNION ALL SELECT max(CAST(matricule AS INTEGER)) FROM deleted_patients
      WHERE CAST(matricule AS INTEGER) BETWEEN ${UNBORN} AND ${UNBORN + 99_999})`;
  return { matricule: String((last ?? UNBORN) + 1), noMatricule: true };
}
/** What the numbers of people without a known birth date begin with. */
const UNBORN = 9_999_999_900_000;

function note(
  { db }: DoctorData,
  run: Run,
  {
    index,
    person,
    ...entry
  }: Pick<ListDecision, 'index' | 'person'> & {
    patientId: number | null;
    outcome: 'new' | 'added';
    details: PersonDetails;
  },
  write: () => number,
): void {
  const add = () =>
    addPerson(db, run, { ...entry, reference: `${index} ${entry.patientId ?? ''}`, name: nameOf(person) });
  let personId = 0;
  journalled(
    db,
    () => (personId = add()),
    () => {
      const patientId = write();
      db.run`UPDATE import_people SET patient_id = ${patientId} WHERE id = ${personId}`;
    },
  );
}

const nameOf = ({ surname, name }: ListPerson): string => `${surname} ${name}`.trim();
