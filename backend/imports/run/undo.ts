import { isStandardType } from '#shared/records/fixed-data.ts';
import { listCheckedCopies, removeCheckedCopy, stageCheckedCopy } from '../../backup/backup.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { openToRead } from '../../db/database-file.ts';
import { databaseOf, heldColleagues, otherDoctors } from '../../db/doctor-databases.ts';
import { deleteDoctor } from '../../doctors/doctors.ts';
import { deleteStoredFiles, type StoredFileRef } from '../../files/files.ts';
import {
  addImportedText,
  fixedDataSeenBy,
  homeOfImportedText,
  requireColleagues,
} from '../../record/record.ts';
import { withdrawArrivals } from '../../tasks/tasks.ts';
import type { ImportCategory } from '../categories.ts';
import { changesOf } from '../journal/changes.ts';
import { journalled, prepareJournal } from '../journal/journal.ts';
import { isShared, type Period, takeBack } from '../journal/take-back.ts';
import { pauseSynchronisation } from '../sync/external-system.ts';
import { listPeople, type Run, type RunPerson, savePerson, saveRun } from './books.ts';
import { writtenRows } from './known-records.ts';
import { alone, announceImport, type RunTools, runsOf } from './run.ts';

/**
 * Takes a run back person by person, the last one first. What somebody has changed since or refers to stays, and stands in
 * the report. After "replace everything", the copy from before comes back with the next start of the application: then
 * `needsRestart` is true. With a period, only its records go, and the next import brings them again.
 */
export const undoImport = (
  id: string,
  { progress, signal }: Pick<RunTools, 'progress' | 'signal'>,
  period?: Period,
): Promise<{ needsRestart: boolean }> =>
  alone(id, async () => {
    const all = runsOf(id);
    if (!all.length) refuse('not_found');
    // One that was cut off goes on with the doctors who are left.
    const runs = all.filter(({ run }) => run.state !== 'undone');
    // The first answer got lost, or a colleague was faster.
    if (!runs.length) return { needsRestart: false };
    if (runs.some(({ run }) => !run.hasJournal)) refuse('import_final');
    let needsRestart = false;
    const people = runs.map(({ db, run }) => listPeople(db, run, 'DESC'));
    const total = people.reduce((sum, each) => sum + each.length, 0);
    let done = 0;
    for (const [index, { doctor, run }] of runs.entries()) {
      if (run.details.copy && !period) {
        const copies = await listCheckedCopies(doctor, 'import');
        const copy = copies.find((each) => each.id === run.details.copy);
        await stageCheckedCopy(copy ?? refuse('import_final'));
        saveRun(databaseOf(doctor), { ...run, state: 'undoing' });
        needsRestart = true;
        continue;
      }
      if (!period) saveRun(databaseOf(doctor), { ...run, state: 'undoing' });
      let isKept = false;
      // Several cards of the export may have become one patient.
      const cards = Map.groupBy(people[index]!, ({ patientId }) => patientId);
      for (const person of people[index]!) {
        signal.throwIfAborted();
        const here = { doctor, db: databaseOf(doctor) };
        if (person.outcome !== 'undone' && person.outcome !== 'kept') {
          // The board made a task of each document that came without a patient.
          if (person.patientId === null && !period) withdrawArrivals(here, documentsOf(here, person.id));
          if (!period) await keepTextsOfImporter(here, run, person);
          await inPieces(() =>
            takeBack(
              here,
              person.id,
              (staying) => {
                person.details.notes = staying.map(({ table, date, because }) => ({
                  because,
                  category: categoriesOfTables[table],
                  day: date?.slice(0, 10),
                }));
                isKept ||= staying.length > 0;
                if (!period) person.outcome = staying.length ? 'kept' : 'undone';
                savePerson(here.db, person);
                const ofPatient = cards.get(person.patientId)!;
                // Before the last one, the colleague still reads here.
                if (!period && ofPatient.at(-1) === person)
                  for (const card of ofPatient) giveKeptTexts(here, run, card);
              },
              period,
            ),
          );
        }
        progress(++done / total, 'undoing');
      }
      const here = { doctor, db: databaseOf(doctor) };
      announceImport(doctor);
      if (period) continue;
      saveRun(here.db, { ...run, state: 'undone', hasJournal: 0 });
      if (run.details.isSync) pauseSynchronisation(here);
      if (run.details.isNewDoctor && !isKept && !hasWorked(here)) deleteDoctor(here);
    }
    return { needsRestart };
  });

/**
 * A colleague who has imported the same person found his allergies here already, and reads them here. Notes what the undo
 * may take away from him, before it does: it takes several transactions for somebody with many records.
 */
async function keepTextsOfImporter(here: DoctorData, run: Run, person: RunPerson): Promise<void> {
  const { reference, patientId, details } = person;
  // An undo that was cut off has noted them.
  if (patientId === null || details.keptTexts) return;
  const texts = here.db.all<{ type: number; text: string }>`
    SELECT fixed_data_type_id AS type, text FROM fixed_data WHERE patient_id = ${patientId} AND text <> ''`
    // Of types that a doctor has added, each import writes its own.
    .filter(({ type }) => isStandardType(type));
  if (!texts.length) return;
  requireColleagues(here);
  const readers = fixedDataSeenBy(here, patientId);
  const importer = otherDoctors(here.doctor).find(
    (colleague) => readers.includes(colleague.doctor) && findImported(colleague, run, reference),
  );
  if (!importer) return;
  await inPieces(() => prepareJournal(importer.db));
  details.keptTexts = { reader: importer.doctor, texts };
  savePerson(here.db, person);
}

/** As whom a colleague has imported the same person, in a run of his own. */
const findImported = ({ db }: DoctorData, { key, source }: Run, reference: string) =>
  db.get<{ id: number; patientId: number; hasJournal: number }>`
    SELECT person.id, patient_id AS patientId, has_journal AS hasJournal
    FROM import_people AS person JOIN import_runs AS run ON run.id = run_id
    WHERE source = ${source} AND key <> ${key} AND reference = ${reference} AND outcome IN ('new', 'added')
      AND patient_id IN (SELECT id FROM patients) ORDER BY person.id`;

/**
 * Writes for the colleague what has been taken away; that goes with his own undo. Belongs into the transaction that takes it
 * away: his is committed first, so that a crash leaves the texts twice rather than nowhere.
 */
function giveKeptTexts(here: DoctorData, run: Run, person: RunPerson): void {
  const { keptTexts } = person.details;
  if (!keptTexts) return;
  delete person.details.keptTexts;
  savePerson(here.db, person);
  const { reader, texts } = keptTexts;
  // He may have been removed since the undo was cut off.
  if (!heldColleagues(here.doctor).includes(reader)) return;
  const colleague = { doctor: reader, db: databaseOf(reader) };
  const theirs = findImported(colleague, run, person.reference);
  if (!theirs) return;
  for (const { type, text } of texts) {
    const home = homeOfImportedText(colleague, theirs.patientId, type);
    const write = () => addImportedText(home, type, text);
    if (home.doctor === reader && theirs.hasJournal) journalled(colleague.db, theirs.id, write);
    else write();
  }
}

const documentsOf = ({ db }: DoctorData, personId: number): number[] =>
  db.all<{
    id: number;
  }>`SELECT row_key AS id FROM import_journal JOIN import_journal_tables AS tables ON tables.id = table_id
    WHERE person_id = ${personId} AND name = 'files' AND before IS NULL`.map(({ id }) => id);

/** What the report calls the rows that stay. */
const categoriesOfTables: Readonly<Record<string, ImportCategory>> = {
  patients: 'patients',
  consultation_data: 'consultations',
  texts: 'prescriptions',
  medications_list: 'medicationPrescriptions',
  files: 'scannedFiles',
  fixed_data: 'fixedData',
  patient_memos: 'memos',
  chronic_treatment_lists: 'chronicLists',
  invoices: 'invoices',
};

/** Whether a doctor whom an import has created has begun to work here. */
const hasWorked = ({ db }: DoctorData): boolean =>
  ['patients', 'deleted_patients', 'invoices', 'files', 'tasks', 'texts_templates'].some(
    (table) => db.value`SELECT 1 FROM ${sql.named(table)} LIMIT 1` !== undefined,
  );

/**
 * Gives up the undo, and with it the room that the journal or the copy takes. Later imports still know what came from this
 * one.
 */
export const forgetImportJournal = (id: string): Promise<void> =>
  alone(id, async () => {
    const runs = runsOf(id);
    // Half a run, or half an undo, could never be finished.
    if (runs.some(({ run }) => run.state !== 'done')) refuse('changed_meanwhile');
    for (const { doctor, run } of runs) {
      if (!run.hasJournal) continue;
      const { copy } = run.details;
      if (copy) {
        await deleteBytesOfCopy(doctor, copy);
        removeCheckedCopy(doctor, copy);
      }
      await inPieces(() => forgetJournal({ doctor, db: databaseOf(doctor) }, run));
      saveRun(databaseOf(doctor), { ...run, hasJournal: 0 });
    }
  });

/** Removes the documents that only the copy still names. */
async function deleteBytesOfCopy(doctor: DoctorCode, id: string): Promise<void> {
  const copy = (await listCheckedCopies(doctor, 'import')).find((each) => each.id === id);
  if (!copy) return;
  const earlier = openToRead(copy.file);
  const deletions: Promise<void>[] = [];
  try {
    await inPieces(function* () {
      for (let last = 0; ; ) {
        const files = earlier.all<StoredFileRef & { id: number }>`
          SELECT id, uuid, type FROM files WHERE id > ${last} AND uuid IS NOT NULL ORDER BY id LIMIT 100`;
        if (!files.length) return;
        last = files.at(-1)!.id;
        deletions.push(deleteStoredFiles(doctor, files));
        yield;
      }
    });
  } finally {
    earlier.close();
  }
  await Promise.all(deletions);
}

function* forgetJournal({ db }: DoctorData, run: Run): Generator<undefined, void> {
  for (const { id } of listPeople(db, run)) {
    db.transaction(() => {
      const range = db.get<{ first: number | null; last: number | null }>`
        SELECT min(id) AS first, max(id) AS last FROM import_journal WHERE person_id = ${id}`!;
      if (range.first === null) return;
      const references = db.all<{ identity: number; reference: string; first: number; last: number }>`
        SELECT identity_id AS identity, reference, first_entry AS first, last_entry AS last FROM import_references
        WHERE identity_id IN (
            SELECT identities.id FROM import_identities AS identities JOIN import_people AS person
            ON person.patient_id = identities.patient_id AND person.reference = identities.person WHERE person.id = ${id})
          AND written IS NULL AND first_entry BETWEEN ${range.first} AND ${range.last! + 1}`;
      for (const { identity, reference, first, last } of references) {
        const rows = changesOf(db, sql`id BETWEEN ${first} AND ${last}`).filter(
          ({ table, after }) => after !== null && !isShared(table.name),
        );
        db.run`UPDATE import_references SET written = ${writtenRows(rows)}
          WHERE identity_id = ${identity} AND reference = ${reference}`;
      }
      db.run`DELETE FROM import_journal WHERE person_id = ${id}`;
    });
    yield;
  }
}
