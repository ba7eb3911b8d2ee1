import { extensionPoint } from '#shared/extension-point.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { DoctorData } from '../../core/database.ts';
import { type Database, listTableColumns, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { extensionsOf } from '../../core/feature.ts';
import { judgeCards } from '../practice/same-person.ts';
import {
  type DossierLinkRelation,
  dossierLinkFamilyRelations,
  pruneStalePatientRelations,
  writeAccount,
} from './app-account.ts';
import { cardColumns, cardOfMatricule, type PatientRow, readCard } from './card.ts';

/** Those that count for the practice: an invoice taken out of view is still one. */
export function countPatientInvoices(db: Database, patientId: number): number {
  return db.value<number>`SELECT count(*) FROM invoices
    WHERE patient_id = ${patientId} AND fully_deleted_at IS NULL`!;
}

/**
 * For what others still need of a card. Called while the card is there; the function that it returns runs once nothing has
 * refused the deletion, and can still make it fail. Not for a card that is merged: its record stays.
 */
export const beforeCardDeletion = extensionPoint<(here: DoctorData, patientId: number) => () => void>();

/**
 * Moves a card to the deleted patients, from where it can be restored with its record. A card with invoices needs
 * `force`.
 */
export function deletePatient(
  { db, doctor }: DoctorData,
  id: number,
  force = false,
): { deleted: boolean; invoices: number } {
  const outcome = db.transaction(() => {
    const invoices = countPatientInvoices(db, id);
    if (invoices && !force) return { deleted: false, invoices };
    const steps = extensionsOf(beforeCardDeletion).map((prepare) => prepare({ db, doctor }, id));
    // Its hooks can refuse, so the steps that write at colleagues follow.
    const { deleted } = movePatientToDeleted({ db, doctor }, id);
    if (deleted) for (const step of steps) step();
    return { deleted, invoices };
  });
  if (outcome.deleted) announce('patients', doctor);
  return outcome;
}

/** Inside the caller's transaction. */
export function movePatientToDeleted({ db, doctor }: DoctorData, id: number): { deleted: boolean } {
  const columns = retainedColumns(db);
  db.run`INSERT INTO deleted_patients (${columns}, deleted_at)
    SELECT ${columns}, datetime('now') FROM patients WHERE id = ${id}`;
  const { changes } = db.run`DELETE FROM patients WHERE id = ${id}`;
  if (changes) runHooks('patient-changed', db, { doctor, patientId: id, isDeletedOrRestored: true });
  return { deleted: changes > 0 };
}

/** The columns that a deleted card retains. */
const retainedColumns = (db: Database) =>
  sql.join(
    listTableColumns(db, 'deleted_patients')
      .filter((column) => !['deleted_at', 'merged_into'].includes(column))
      .map(sql.named),
    ', ',
  );

export function listDeletedPatients(db: Database) {
  return db.all<PatientRow>`SELECT ${cardColumns} FROM deleted_patients ORDER BY deleted_at DESC, id DESC`;
}

/** The cards that were merged, each with the one that has its record now. */
export const listMergedCards = (db: Database): Map<number, number> =>
  new Map(
    db.all<{ id: number; survivor: number }>`
      WITH RECURSIVE heir(id, uuid) AS (
        SELECT id, merged_into FROM deleted_patients WHERE merged_into IS NOT NULL
        UNION SELECT heir.id, merged_into FROM deleted_patients JOIN heir USING (uuid) WHERE merged_into IS NOT NULL
      )
      SELECT heir.id, patients.id AS survivor FROM heir JOIN patients USING (uuid)`.map(
      ({ id, survivor }) => [id, survivor],
    ),
  );

/** A card that somebody may still have open, and the one that took over its record, if any. */
export function getDeletedPatient(
  db: Database,
  id: number,
): { card: PatientRow; survivorId: number | null } | null {
  const card = db.get<PatientRow>`SELECT ${cardColumns} FROM deleted_patients
    WHERE id = ${id} ORDER BY deleted_at DESC`;
  // The surviving card may have been merged again.
  const survivorId = db.value<number>`
    WITH RECURSIVE heir(uuid) AS (
      SELECT merged_into FROM deleted_patients WHERE id = ${id}
      UNION SELECT merged_into FROM deleted_patients JOIN heir USING (uuid)
    )
    SELECT id FROM patients JOIN heir USING (uuid)`;
  return card ? { card, survivorId: survivorId ?? null } : null;
}

export type RestoreAnswer =
  | { success: true }
  | { error: 'idExists' | 'notFound' }
  /** `sameId` is the card that has the number now, if it is the same person's: the two can be merged. */
  | { error: 'matriculeExists'; sameId?: number }
  /** Another card has taken over the account in the patient app: the user says who is to have it. */
  | {
      error: 'appAccountHeld';
      backendPatientId: number;
      holder: AccountHolder;
      /** The choice was made about another holder, so it is asked again. */
      holderChanged: boolean;
      /** What each of the two cards loses with the account. */
      restoredFamilyRelations: DossierLinkRelation[];
      holderFamilyRelations: DossierLinkRelation[];
    };

interface AccountHolder {
  id: number;
  surname: string | null;
  maidenName: string | null;
  name: string | null;
  matricule: string | null;
}

/**
 * Restores a deleted card under its own id. If another card holds its app account and no choice is given, it returns
 * that conflict.
 */
export function restorePatientFromDeleted(
  here: DoctorData,
  id: number,
  appAccount?: 'withAccount' | 'withoutAccount',
  holderPatientId?: number,
): RestoreAnswer {
  const { db, doctor } = here;
  const answer = db.transaction((): RestoreAnswer => {
    if (readCard(db, id)) return { error: 'idExists' };
    const removed = db.get<PatientRow>`SELECT ${cardColumns} FROM deleted_patients WHERE id = ${id} ORDER BY deleted_at DESC`;
    if (!removed) return { error: 'notFound' };
    const successor = removed.matricule === null ? undefined : cardOfMatricule(db, removed.matricule);
    if (successor) {
      const isSame = judgeCards(db, personOf(removed), personOf(successor)) === 'same';
      return { error: 'matriculeExists', ...(isSame && { sameId: successor.id }) };
    }
    const account = removed.backend_patient_id;
    const holder = account
      ? db.get<AccountHolder>`
          SELECT id, surname, maiden_name AS maidenName, name, CAST(matricule AS TEXT) AS matricule
          FROM patients WHERE backend_patient_id = ${account} ORDER BY id`
      : undefined;
    const holderChanged = holderPatientId !== undefined && holderPatientId !== holder?.id;
    if (account && holder && (!appAccount || holderChanged)) {
      return {
        error: 'appAccountHeld',
        backendPatientId: account,
        holder,
        holderChanged,
        restoredFamilyRelations: dossierLinkFamilyRelations(db, id, account),
        holderFamilyRelations: dossierLinkFamilyRelations(db, holder.id, account),
      };
    }

    const columns = retainedColumns(db);
    db.run`INSERT INTO patients (${columns}) SELECT ${columns} FROM deleted_patients
      WHERE id = ${id} ORDER BY deleted_at DESC LIMIT 1`;
    db.run`DELETE FROM deleted_patients WHERE id = ${id}`;
    if (account && appAccount) {
      const keeps = appAccount === 'withAccount';
      if (keeps) writeAccount(here, null, sql`backend_patient_id = ${account} AND id <> ${id}`);
      writeAccount(here, keeps ? account : null, sql`id = ${id}`);
      pruneStalePatientRelations(db, [account]);
    }
    runHooks('patient-changed', db, { doctor, patientId: id, isDeletedOrRestored: true });
    return { success: true };
  });
  if ('success' in answer) announce('patients', doctor);
  return answer;
}

/** The online agenda also knows which card has an app account, so it takes part in a restore. */
export const cardRestorers =
  extensionPoint<
    (...restore: Parameters<typeof restorePatientFromDeleted>) => RestoreAnswer | Promise<RestoreAnswer>
  >();

/** Undoes a card that was created for a step which then failed. A card that already has data stays. */
export function discardNewPatient({ db, doctor }: DoctorData, id: number): boolean {
  const { changes } = db.run`DELETE FROM patients WHERE id = ${id} AND backend_patient_id IS NULL
    AND NOT EXISTS (SELECT 1 FROM invoices WHERE patient_id = ${id} AND fully_deleted_at IS NULL)
    AND NOT EXISTS (SELECT 1 FROM patient_relations WHERE ${id} IN (patient_id, related_patient_id))`;
  if (changes) announce('patients', doctor);
  return changes > 0;
}
