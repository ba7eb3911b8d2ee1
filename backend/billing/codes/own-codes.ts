/*
 * Keeps a doctor's own billing codes and his templates of codes in two tables of his database. The
 * functions that take his data run one statement, refuse where it makes no sense, and end by
 * announcing 'codes'. The hook at 'doctor-created' instead only deletes, and announces nothing.
 */
import type { OwnCode } from '#shared/billing/codes/code-tables.ts';
import { isDietitianDoctor } from '#shared/doctors/specialities.ts';
import { onHook } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';

export interface OwnCodeRow extends OwnCode {
  id: number;
  added_at: string;
  changed_at: string;
}

export type OwnCodeCard = Omit<OwnCode, 'send_to_cns'> & { send_to_cns: boolean };

export const listOwnCodes = (db: Database): OwnCodeRow[] =>
  db.all<OwnCodeRow>`SELECT * FROM cns_codes ORDER BY id`;

export function addOwnCode(
  { db, doctor }: DoctorData,
  { code, desc, coefficient, send_to_cns }: OwnCodeCard,
): void {
  // NOCASE folds ASCII letters: with RDV stored, rdv is refused as taken.
  if (db.value`SELECT 1 FROM cns_codes WHERE code = ${code} COLLATE NOCASE`) refuse('code_taken', { code });
  db.run`
    INSERT INTO cns_codes (code, "desc", coefficient, send_to_cns)
    VALUES (${code}, ${desc}, ${coefficient}, ${send_to_cns})`;
  announce('codes', doctor);
}

export function changeOwnCode(
  { db, doctor }: DoctorData,
  { code, desc, coefficient, send_to_cns }: OwnCodeCard,
): void {
  // SQLite counts the rows that match, even if no value differs, so zero changes means that the
  // code doesn't exist. The code itself is the key here and can't be renamed.
  const { changes } = db.run`
    UPDATE cns_codes SET "desc" = ${desc}, coefficient = ${coefficient}, send_to_cns = ${send_to_cns},
      changed_at = datetime('now') WHERE code = ${code}`;
  if (!changes) refuse('code_not_found', { code });
  announce('codes', doctor);
}

export function deleteOwnCode({ db, doctor }: DoctorData, code: string): void {
  // A code that isn't there is no error: nothing is deleted, and 'codes' is announced all the
  // same.
  db.run`DELETE FROM cns_codes WHERE code = ${code}`;
  announce('codes', doctor);
}

/** Every new database has these: reports that only physicians write, and the first class of a hospital. */
const physiciansCodes = ['3.12', '3.06a', '3.06b', 'CP8'];

/**
 * A code counts as untouched while changed_at equals added_at, which is why changeOwnCode must set
 * changed_at. IS also matches where both are null, as = would not.
 */
export const removePhysiciansCodes = onHook('doctor-created', (db) => {
  if (!isDietitianDoctor(getDoctorRow(db)!)) return;
  // The database may be an earlier one of his, with codes that he has made his own.
  db.run`DELETE FROM cns_codes WHERE code IN ${sql.list(physiciansCodes)} AND changed_at IS added_at`;
});

/** A named list of codes; `readTemplateCodes` reads its `codes`. */
export interface CodeTemplate {
  id: number;
  name: string;
  codes: string;
}

export const listCodeTemplates = (db: Database): CodeTemplate[] =>
  db.all<CodeTemplate>`SELECT * FROM cns_codes_templates ORDER BY id`;

/** Adds a template, or changes the one of that id. */
export function saveCodeTemplate(
  { db, doctor }: DoctorData,
  { id, name, codes }: Omit<CodeTemplate, 'id'> & { id?: number },
) {
  // An INSERT changes one row, so the refusal below can only concern an UPDATE with an unknown id.
  const { changes } =
    id === undefined
      ? db.run`INSERT INTO cns_codes_templates (name, codes) VALUES (${name}, ${codes})`
      : db.run`UPDATE cns_codes_templates SET name = ${name}, codes = ${codes} WHERE id = ${id}`;
  if (!changes) refuse('template_not_found');
  announce('codes', doctor);
}

export function deleteCodeTemplate({ db, doctor }: DoctorData, id: number): void {
  db.run`DELETE FROM cns_codes_templates WHERE id = ${id}`;
  announce('codes', doctor);
}
