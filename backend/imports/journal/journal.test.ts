/*
 * Checks that journalled writes can be taken back, against the database of a test practice. Writes
 * inside `write` are recorded under one person of an import; those made directly on the database
 * stand for what users do before or after it. `undo` then takes the person back and returns the
 * rows that had to stay.
 */
import { expect, onTestFinished, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import { insertText } from '../../prescriptions/prescriptions.ts';
import { insertConsultationData } from '../../record/record.ts';
import { contentOf } from '../run/testing.ts';
import { atOnce } from './changes.ts';
import { journalled, removeTriggers } from './journal.ts';
import { type StayingRow, takeBack } from './take-back.ts';

const PERSON = 1;

type Four<Item> = [Item, Item, Item, Item];

function journalPractice() {
  const here = testPractice();
  onTestFinished(() => removeTriggers(here.db));
  return {
    ...here,
    write: <Result>(work: () => Result) => journalled(here.db, PERSON, work),
    undo: () => {
      let staying: StayingRow[] = [];
      // takeBack is a generator and does nothing until it is run, so atOnce drives it to its end.
      atOnce(takeBack(here, PERSON, (rows) => (staying = rows)));
      return staying;
    },
  };
}

test('an undo restores what was added, changed, replaced and deleted', () => {
  const { doctor, db, write, undo } = journalPractice();
  const known = insertImportedPatient(db, { matricule: '1980010112345', surname: 'Muller', name: 'Anna' })!;
  db.run`INSERT INTO settings (key, value) VALUES ('colour', 'it''s, green')`;
  db.run`INSERT INTO patient_memos (patient_id, text, created_at, updated_at)
    VALUES (${known}, 'old', 1, 1)`;
  const before = contentOf(db);
  write(() => {
    // Replacing deletes the old row without a DELETE statement. It is recorded only because
    // prepareJournal turns recursive triggers on. The old value has a quote and a comma, which
    // must survive being kept as SQL text.
    db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('colour', 'red')`;
    db.run`UPDATE patients SET city = 'Wiltz' WHERE id = ${known}`;
    db.run`DELETE FROM patient_memos`;
    const added = insertImportedPatient(db, { matricule: '1990020212345', surname: 'Weber', name: 'Jos' })!;
    insertConsultationData({ doctor, db }, added, { data: { 1: 'Toux\nsèche' } });
    insertText({ doctor, db }, added, { text: 'Dafalgan' });
  });
  // Without this, the last check would also pass if nothing had been written.
  expect(contentOf(db)).not.toEqual(before);
  expect(undo()).toEqual([]);
  expect(contentOf(db)).toEqual(before);
});

test('what somebody has changed since stays, with its patient; so does what a new row names', () => {
  const { doctor, db, write, undo } = journalPractice();
  const here = { doctor, db };
  const add = (matricule: string) =>
    write(() => {
      const id = insertImportedPatient(db, { matricule, surname: 'Weber', name: matricule })!;
      return { id, visits: [1, 2].map(() => insertConsultationData(here, id, { data: { 1: 'Toux' } })!) };
    });
  const [edited, visited, booked, free] = [2, 3, 4, 5].map((day) => add(`1990020${day}12345`)) as Four<
    ReturnType<typeof add>
  >;
  // From here on nothing goes through `write`, so the journal doesn't know of the appointment, the
  // edit or the new visit.
  db.run`INSERT INTO calendar_copy_appointments (id, person_id, start_at, end_at, json, saved_at)
    VALUES (1, 1, '', '', ${JSON.stringify({ externalPatientId: booked.id })}, '')`;
  db.run`UPDATE consultation_data SET data = '{}' WHERE id = ${edited.visits[1]!}`;
  const visit = insertConsultationData(here, visited.id, { data: { 1: 'Fièvre' } })!;

  // The edited visit stays and keeps its patient; the second patient is held by the new visit, the
  // third by the appointment. The fourth has nothing that holds it and goes, with both its visits.
  expect(undo().map(({ table, because }) => `${table} ${because}`)).toEqual([
    'consultation_data changed',
    'patients in-use',
    'patients in-use',
    'patients in-use',
  ]);
  const left = (table: string) =>
    db.connection
      .prepare(`SELECT id FROM ${table} ORDER BY id`)
      .all()
      .map((row) => (row as { id: number }).id);
  expect(left('patients')).toEqual([edited.id, visited.id, booked.id]);
  // The untouched visits are gone, even those of patients who stay. Both sides are in order of id,
  // since `left` sorts by it.
  expect(left('consultation_data')).toEqual([edited.visits[1], visit].sort((a, b) => a! - b!));
  expect(free.id).toBeGreaterThan(booked.id);
});
