/*
 * Creates the tables in which imports keep their runs, the people of each run, the rows changed
 * for them and what became of each record. Journal entries point to a person and to a list of
 * columns, references to an identity and to their first and last entry. No foreign keys are
 * declared, so SQLite neither checks these links nor deletes along them.
 */
import type { Step } from './makers.ts';

/**
 * AUTOINCREMENT keeps the journal from reusing the numbers of deleted entries, which `first_entry`
 * and `last_entry` may still name. `row_key` has no type, so a number or a text is stored as it
 * comes.
 */
export const step: Step = (db) =>
  db.script(`
    -- "key" is the same at every doctor into whose database the run writes.
    CREATE TABLE import_runs (
      id INTEGER PRIMARY KEY,
      key TEXT NOT NULL UNIQUE,
      source TEXT NOT NULL,
      mode TEXT NOT NULL,
      state TEXT NOT NULL,
      has_journal INTEGER NOT NULL DEFAULT 1,
      started_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      details TEXT NOT NULL DEFAULT '{}'
    );
    CREATE TABLE import_people (
      id INTEGER PRIMARY KEY,
      run_id INTEGER NOT NULL,
      reference TEXT NOT NULL,
      name TEXT NOT NULL,
      patient_id INTEGER,
      outcome TEXT NOT NULL,
      details TEXT NOT NULL DEFAULT '{}',
      UNIQUE (run_id, reference)
    );
    CREATE INDEX import_people_patient ON import_people (patient_id);

    -- The rows that a run changed, as SQL values in the order of their columns, which a later version may extend.
    CREATE TABLE import_journal_tables (
      id INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      columns TEXT NOT NULL,
      UNIQUE (name, columns)
    );
    CREATE TABLE import_journal (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      person_id INTEGER NOT NULL,
      table_id INTEGER NOT NULL,
      row_key NOT NULL,
      before TEXT,
      after TEXT
    );
    CREATE INDEX import_journal_person ON import_journal (person_id);

    -- Who of an export is which patient, and what became of each record, so that a repeated import adds only what is
    -- new. The entries of the journal say which rows a record has become; "written" does once the journal is gone.
    CREATE TABLE import_identities (
      id INTEGER PRIMARY KEY,
      source TEXT NOT NULL,
      person TEXT NOT NULL,
      patient_id INTEGER NOT NULL,
      digest TEXT NOT NULL,
      UNIQUE (source, person, patient_id)
    );
    CREATE INDEX import_identities_patient ON import_identities (patient_id);
    CREATE TABLE import_references (
      identity_id INTEGER NOT NULL,
      reference TEXT NOT NULL,
      digest TEXT NOT NULL,
      written TEXT,
      first_entry INTEGER NOT NULL,
      last_entry INTEGER NOT NULL,
      PRIMARY KEY (identity_id, reference)
    ) WITHOUT ROWID;
  `);
