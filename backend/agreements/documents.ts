/*
 * Picks the document a doctor has to sign next, prepares it for the screen and records
 * postponements. Each row of `user_agreement` is one version of a document, and its `accepted_at`
 * tells whether it is signed. `findPendingAgreement` weighs addenda against the current version
 * with the help of `referenceOf`, and `toScreenAgreement` turns the chosen row into what the
 * screen gets. Postponements go into the audit log in the same transaction as the row they change.
 */
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { type ReferenceAgreement, renderAgreementTemplate } from './texts.ts';

/** One version of a document. The evidence columns are left out of the type. */
export interface AgreementRow {
  id: number;
  type: string;
  version: number;
  text: string;
  document_config: string | null;
  postponed: number;
  postponed_at: string | null;
  accepted_at: string | null;
  /**
   * The type that must already be accepted before this document applies. Null means that it stands
   * alone.
   */
  requires_accepted_type: string | null;
  requires_accepted_version_min: number | null;
  /**
   * Null or 0 sets no upper limit, just as it sets no lower one in the minimum.
   */
  requires_accepted_version_max: number | null;
  doctor_email: string | null;
  /**
   * The text as it was signed. Once accepted it is shown instead of a new rendering, so later
   * changes to the doctor's card don't alter it.
   */
  agreement_rendered_text: string | null;
  pdf_data: Buffer | null;
}
export type ScreenAgreement = ReturnType<typeof toScreenAgreement>;

/**
 * The condition is added to an existing WHERE, so it has to begin with AND. The higher id decides
 * between rows of the same version.
 */
const latestRow = (db: Database, type: string, condition = sql.none) =>
  db.get<AgreementRow>`SELECT * FROM user_agreement WHERE type = ${type} ${condition}
    ORDER BY version DESC, id DESC LIMIT 1`;

/**
 * May be older than the current version, unlike the row that `isAgreementAccepted` looks at.
 */
export const latestAcceptedRow = (db: Database, type: string) =>
  latestRow(db, type, sql`AND accepted_at IS NOT NULL`);

/** An earlier version counts only until a newer one is waiting. */
export const isAgreementAccepted = (db: Database, type: string): boolean =>
  Boolean(latestRow(db, type)?.accepted_at);

/** Returns the accepted agreement that a document amends, or null if there is none in the required range. */
export function referenceOf(db: Database, row: AgreementRow): ReferenceAgreement | null {
  const accepted = row.requires_accepted_type && latestAcceptedRow(db, row.requires_accepted_type);
  if (!accepted) return null;
  const { type, version, accepted_at } = accepted;
  // With a minimum of 2 and no maximum, version 3 is in range and version 1 is not.
  const isInRange =
    version >= (row.requires_accepted_version_min || 0) &&
    version <= (row.requires_accepted_version_max || Infinity);
  return isInRange ? { type, version, acceptedAt: accepted_at! } : null;
}

/** Returns the document to sign next for a type: an addendum that applies, else the type's current version. */
export function findPendingAgreement(db: Database, type: string): ScreenAgreement | null {
  if (['full', 'zuv'].includes(type) && getDoctorRow(db)?.archived) return null;
  const addenda = db.all<AgreementRow>`SELECT * FROM user_agreement
    WHERE accepted_at IS NULL AND type LIKE 'addendum-%' AND requires_accepted_type = ${type}
    ORDER BY created_at, id`;
  // Addenda come first because `referenceOf` looks at the latest accepted version. If version 2
  // were signed before an addendum that is limited to version 1, the addendum would fall out of
  // range.
  const pending = [...addenda, latestRow(db, type)].find(
    (row) => row && !row.accepted_at && (!row.requires_accepted_type || referenceOf(db, row)),
  );
  return pending ? toScreenAgreement(db, pending) : null;
}

export function toScreenAgreement(db: Database, row: AgreementRow) {
  const doctor = getDoctorRow(db);
  // Empty strings are skipped as well as null. The last resort is the address on the most recently
  // accepted agreement that has one.
  const email =
    row.doctor_email ||
    doctor?.email ||
    db.value<string>`SELECT doctor_email FROM user_agreement WHERE trim(doctor_email) <> ''
      ORDER BY accepted_at DESC, id DESC` ||
    null;
  const signatory = {
    name: doctor?.title_name_surname ?? null,
    code: doctor?.code_prestataire ?? null,
    email,
  };
  // The row's own `text` and `pdf_data` are replaced below, so both must stay after the spread.
  return {
    ...row,
    text:
      (row.accepted_at && row.agreement_rendered_text) ||
      renderAgreementTemplate(row.text, signatory, referenceOf(db, row)),
    pdf_data: row.pdf_data?.toString('base64') ?? null,
    doctor: doctor && {
      title: doctor.title,
      name: doctor.name,
      email,
      code_prestataire: doctor.code_prestataire,
      title_name_surname: doctor.title_name_surname,
    },
    hasPriorAcceptance: latestAcceptedRow(db, row.type) !== undefined,
  };
}

/** Counts at most one postponement a day. Two addenda share type and version, so screens name the document. */
export function postponeAgreement({ db, doctor }: DoctorData, type: string, documentId?: number) {
  const row = latestRow(db, type, documentId ? sql`AND id = ${documentId}` : sql.none);
  if (!row) return { success: false, error: 'No rows updated' };
  db.transaction(() => {
    // The day is a span of 24 hours: after a postponement at 15:00, one at 14:00 the next day
    // changes no row.
    const { changes } =
      db.run`UPDATE user_agreement SET postponed_at = CURRENT_TIMESTAMP, postponed = postponed + 1
      WHERE id = ${row.id} AND (postponed_at IS NULL OR postponed_at <= datetime('now', '-1 day'))`;
    // Only a counted postponement is logged. One that comes too early still returns success.
    if (changes) appendAgreementAudit(db, row.id, 'postponed', { timestamp: new Date().toISOString() });
    announce('agreements', doctor);
  });
  return { success: true };
}

export function appendAgreementAudit(
  db: Database,
  documentId: number,
  action: 'postponed' | 'accepted',
  details: object,
): void {
  db.run`INSERT INTO user_agreement_audit_log (agreement_id, action, details)
    VALUES (${documentId}, ${action}, ${JSON.stringify(details)})`;
}
