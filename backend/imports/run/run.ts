import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { findFreeInvoiceIdRange, setNextInvoiceId } from '../../billing/billing.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { Database } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { requireAnswer } from '../../core/files/disk-answers.ts';
import { inPieces } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf, getDatabase } from '../../db/doctor-databases.ts';
import { heldUntil } from '../../db/hold-writes.ts';
import { createDoctorMeanwhile, getDoctorRow } from '../../doctors/doctors.ts';
import { hasDocuments, setFilesBaseFolder } from '../../files/files.ts';
import { passAllTextsOn } from '../../record/record.ts';
import { journalled, prepareJournal, removeTriggers } from '../journal/journal.ts';
import type { ImportPlan } from '../plan.ts';
import {
  addPerson,
  findPerson,
  findRun,
  openRun,
  type Run,
  type RunDetails,
  type RunNote,
  saveRun,
} from './books.ts';
import { InvoiceWriter } from './invoices.ts';
import { Lookups } from './lookups.ts';
import { type Job, writePerson } from './person.ts';
import { refuseBusyInvoices, replaceEverything } from './replace-everything.ts';

export interface RunTools {
  progress(part: number | null, step?: ImportStep): void;
  signal: AbortSignal;
  /** Whether the user may write fixed texts into a colleague's database, where a patient may have his. */
  mayWriteAt(colleague: DoctorCode): boolean;
}
export type ImportStep = 'copying' | 'emptying' | 'counting' | 'patients' | 'undoing';

/** Writes what the review has planned. Returns the run's id, by which it can be read, continued and undone. */
export const runImport = (plan: ImportPlan, tools: RunTools): Promise<string> =>
  continueImport(randomUUID(), plan, tools);

/** Goes on with a run that was cut off, by the same plan. Whoever was written whole stays as he is. */
export const continueImport = (id: string, plan: ImportPlan, tools: RunTools): Promise<string> =>
  alone(id, async () => {
    const known = runsOf(id).map(({ run }) => run);
    // Another window may have undone it, or begun to.
    if (known.some(({ state }) => state === 'undoing' || state === 'undone')) refuse('changed_meanwhile');
    if (known.some(({ details }) => details.plan && details.plan !== plan.id)) refuse('import_not_loaded');
    try {
      for (const { doctor, card, isArchived, documentsDisk } of plan.newDoctors) {
        // A run that was cut off has created him already.
        if (!heldDoctors().includes(doctor))
          await createDoctorMeanwhile(doctor, card, { archived: isArchived });
        const here = { doctor, db: databaseOf(doctor) };
        if (documentsDisk && !hasDocuments(here)) await setFilesBaseFolder(here, documentsDisk);
        await nextTurn();
      }
      if (plan.mode === 'replace' && !known.length) {
        // One doctor's open payment stops the run before anybody's database is emptied.
        for (const doctor of plan.doctors) await refuseBusyInvoices(databaseOf(doctor), tools.signal);
      }
      const runs: [DoctorCode, Run][] = [];
      for (const doctor of plan.doctors) runs.push([doctor, await beginRun(id, plan, doctor, tools)]);
      const total = runs.reduce((sum, [, { details }]) => sum + (details.people ?? 0), 0);
      let done = 0;
      for (const [doctor, run] of runs) {
        await inPieces(() => prepareJournal(databaseOf(doctor)));
        const job = startJob(plan, run, doctor, tools);
        const folders = [plan.staged.found.path, plan.choices(doctor).documentsFolder];
        for (const planned of plan.people(doctor)) {
          tools.signal.throwIfAborted();
          for (const folder of folders) if (folder) await requireAnswer(folder);
          await writePerson(job, planned);
          tools.progress(++done / total, 'patients');
        }
        if (plan.invoiceStartNumber) setInvoiceNumber(plan.invoiceStartNumber, run, doctor);
      }
      // Also at colleagues who only got fixed texts.
      for (const { db, run } of runsOf(id)) saveRun(db, { ...run, state: 'done' });
      return id;
    } finally {
      for (const doctor of plan.doctors) announceImport(doctor);
    }
  });

let running: string | null = null;

export const runningImport = (): string | null => running;

/**
 * One run or undo at a time for the whole computer: they may write into the same databases. The journal's triggers go with
 * its end.
 */
export async function alone<Result>(id: string, run: () => Promise<Result>): Promise<Result> {
  if (running) refuse('import_running');
  running = id;
  announce('imports', null);
  try {
    return await run();
  } finally {
    running = null;
    announce('imports', null);
    for (const doctor of heldDoctors()) {
      const db = getDatabase(doctor);
      if (db) removeTriggers(db);
    }
  }
}

/** Before the first patient of a doctor: counts, and for "replace everything" the copy and the emptying. */
async function beginRun(key: string, plan: ImportPlan, doctor: DoctorCode, tools: RunTools): Promise<Run> {
  const known = findRun(databaseOf(doctor), key);
  if (known) return known;
  tools.progress(null, 'counting');
  await heldUntil(doctor);
  const { people, invoices, patientIds } = await countPlan(plan, doctor, tools);
  const db = databaseOf(doctor);
  const first = plan.choices(doctor).withInvoices ? findFreeInvoiceIdRange(db, invoices) : null;
  const details: RunDetails = {
    plan: plan.id,
    people,
    isNewDoctor: isNew(plan, doctor),
    invoiceIds: first === null ? undefined : [first, first + invoices - 1],
  };
  const run = { key, source: plan.source.key, mode: plan.mode };
  if (plan.mode === 'add' || details.isNewDoctor) return openRun(db, run, details);
  // A colleague who isn't emptied too goes on reading the allergies that he and others wrote here.
  await inPieces(() => passAllTextsOn({ doctor, db }, plan.doctors));
  await replaceEverything(doctor, { run, details, keptPatients: patientIds }, tools);
  return findRun(databaseOf(doctor), key)!;
}

const isNew = ({ newDoctors }: ImportPlan, doctor: DoctorCode): boolean =>
  newDoctors.some((each) => each.doctor === doctor);

const countPlan = (plan: ImportPlan, doctor: DoctorCode, { signal }: RunTools) =>
  inPieces(
    function* () {
      const count = { people: 0, invoices: 0, patientIds: [] as number[] };
      for (const { person, decision } of plan.people(doctor)) {
        count.people++;
        if (decision.kind !== 'leave') count.invoices += person.counts.invoices;
        if (decision.kind === 'attach') count.patientIds.push(decision.patientId);
        yield;
      }
      return count;
    },
    { signal },
  );

function startJob(plan: ImportPlan, run: Run, doctor: DoctorCode, { mayWriteAt, signal }: RunTools): Job {
  const db = databaseOf(doctor);
  const choices = plan.choices(doctor);
  if (plan.source.ofDoctor && !findPerson(db, run, OF_DOCTOR)) {
    const nobody = { reference: OF_DOCTOR, name: '', patientId: null, outcome: 'added' } as const;
    const details = { counts: {}, known: 0, notes: [] };
    journalled(
      db,
      () => addPerson(db, run, { ...nobody, details }),
      () => plan.source.ofDoctor!(plan.staged, choices, { doctor, db }),
    );
  }
  const canBill = !choices.withInvoices || getDoctorRow(db);
  if (!canBill) addNote(db, run, { because: 'no-doctor' });
  const invoices = choices.withInvoices && canBill ? new InvoiceWriter(db, run.details.invoiceIds) : null;
  return {
    plan,
    run,
    doctor,
    invoices,
    lookups: new Lookups(db),
    signal,
    // Whoever may import for a doctor may write his patients' texts.
    mayWriteAt: (colleague) => plan.doctors.includes(colleague) || mayWriteAt(colleague),
  };
}

/** What belongs to the doctor himself, such as his templates, stands in the journal under nobody's reference. */
export const OF_DOCTOR = '';

function setInvoiceNumber(next: number, run: Run, doctor: DoctorCode): void {
  const db = databaseOf(doctor);
  if (!setNextInvoiceId(db, next))
    addNote(db, run, { because: 'invoice-number-refused', what: String(next) });
}

/** A run that is continued may say it again. */
function addNote(db: Database, run: Run, note: RunNote): void {
  const { notes = [] } = run.details;
  run.details.notes = [...notes.filter(({ because }) => because !== note.because), note];
  saveRun(db, run);
}

/** The run in each database into which it has written. */
export const runsOf = (id: string) =>
  heldDoctors().flatMap((doctor) => {
    const db = databaseOf(doctor);
    const run = findRun(db, id);
    return run ? [{ doctor, db, run }] : [];
  });

/** A run writes thousands of rows: whoever shows any of them reads again once. */
export function announceImport(doctor: DoctorCode): void {
  for (const kind of ['patients', 'record', 'files', 'invoices', 'fixedData', 'notices'] as const)
    announce(kind, doctor);
}
