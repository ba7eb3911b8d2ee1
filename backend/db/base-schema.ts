/*
 * Creates the tables that a database starts with, in one transaction, so that a failure leaves
 * none of them half made. It can run again on a database in use: `IF NOT EXISTS` passes over a
 * table that is there, with its rows and whatever columns it has by then. A column added to this
 * text would therefore reach new databases only.
 */
import type { Database } from '../core/database.ts';

/** The eight tables of the first release. Everything since then comes from the numbered steps. */
export function initDatabaseSchema(db: Database): void {
  db.transaction(() => db.script(baseSchema));
}

/**
 * No table declares a foreign key, so SQLite accepts an invoice whose `patient_id` or `doctor_id`
 * names nobody. With AUTOINCREMENT, the highest number given so far is remembered, and the number
 * of a deleted row isn't given again. `migrations` and `user_agreement` do without it.
 */
const baseSchema = `
CREATE TABLE IF NOT EXISTS doctors (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  title TEXT NOT NULL,
  name TEXT NOT NULL,
  surname TEXT NOT NULL,
  private_key TEXT,
  cert TEXT,
  health_id TEXT NOT NULL,
  code_prestataire TEXT NOT NULL,
  details TEXT,
  address TEXT,
  bank_details TEXT,
  deleted_at DATETIME,
  changes_history TEXT,
  chat_token TEXT
);

CREATE TABLE IF NOT EXISTS patients (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  matricule INTEGER NOT NULL,
  insurance TEXT,
  title TEXT NOT NULL,
  name TEXT NOT NULL,
  surname TEXT NOT NULL,
  address TEXT NOT NULL,
  phone TEXT,
  email TEXT,
  country TEXT,
  city TEXT,
  postal_code TEXT,
  deleted_at DATETIME,
  changes_history TEXT
);

CREATE TABLE IF NOT EXISTS invoices (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  doctor_id INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  created_at DATETIME NOT NULL,
  is_pid BOOLEAN NOT NULL DEFAULT 1,
  data TEXT NOT NULL,
  patient_amount INTEGER NOT NULL,
  cns_amount INTEGER NOT NULL,
  total_amount INTEGER NOT NULL,
  paid_by_cns_at DATETIME,
  paid_by_patient_at DATETIME,
  mail_at DATETIME,
  rappel1_at DATETIME,
  rappel2_at DATETIME,
  tribunal_at DATETIME,
  deleted_at DATETIME,
  changes_history TEXT,
  payment_method TEXT,
  fully_deleted_at DATETIME
);

CREATE TABLE IF NOT EXISTS pid_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  invoice_id INTEGER NOT NULL,
  patient_id INTEGER NOT NULL,
  doctor_id INTEGER NOT NULL,
  pid_id TEXT NOT NULL,
  created_at DATETIME NOT NULL,
  data TEXT NOT NULL,
  patient_amount INTEGER NOT NULL,
  cns_amount INTEGER NOT NULL,
  total_amount INTEGER NOT NULL,
  status INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS settings (
  key TEXT PRIMARY KEY,
  value TEXT
);

CREATE TABLE IF NOT EXISTS migrations (
  id INTEGER PRIMARY KEY,
  created_at DATETIME
);

CREATE TABLE IF NOT EXISTS templates (
  name TEXT PRIMARY KEY,
  html TEXT NOT NULL,
  changes_history TEXT
);

CREATE TABLE IF NOT EXISTS user_agreement (
  id INTEGER PRIMARY KEY,
  text TEXT NOT NULL,
  version INTEGER NOT NULL,
  postponed INTEGER NOT NULL DEFAULT 0,
  postponed_at DATETIME,
  created_at DATETIME,
  accepted_at DATETIME
);
`;
