import { extensionPoint } from '#shared/extension-point.ts';
import { reverseRelation } from '#shared/patients/relations.ts';
import { runHooks } from '../../core/data/hooks.ts';
import type { DoctorData } from '../../core/database.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { extensionsOf } from '../../core/feature.ts';

/** Links a card to a patient's account in the patient app. */
export function setPatientBackendId(here: DoctorData, patientId: number, account: number): void {
  const { db, doctor } = here;
  db.transaction(() => {
    const before = db.value<number | null>`SELECT backend_patient_id FROM patients WHERE id = ${patientId}`;
    writeAccount(here, account, sql`id = ${patientId}`);
    pruneStalePatientRelations(db, [before, account]);
  });
  announce('patients', doctor);
}

/** The card that is linked to an account of the patient app, the lowest if several are. */
export const getPatientIdByBackendPatientId = (db: Database, account: number): number | null =>
  db.value<number>`SELECT id FROM patients WHERE backend_patient_id = ${account} AND deleted_at IS NULL
    ORDER BY id` ?? null;

export const getPatientBackendPatientId = (db: Database, patientId: number): number | null =>
  db.value<number | null>`SELECT backend_patient_id FROM patients WHERE id = ${patientId}` ?? null;

/**
 * Unlinks an account from every other card, since it belongs to one person. If none keeps it, a deleted card loses it too:
 * it may come back without anybody being asked.
 */
export function releaseBackendPatientId(here: DoctorData, account: number, keepPatientId = 0): void {
  const { db, doctor } = here;
  const changes = db.transaction(() => {
    if (!keepPatientId)
      db.run`UPDATE deleted_patients SET backend_patient_id = NULL WHERE backend_patient_id = ${account}`;
    const cards = sql`backend_patient_id = ${account} AND id <> ${keepPatientId}`;
    return writeAccount(here, null, cards) + pruneStalePatientRelations(db, [account]);
  });
  if (changes) announce('patients', doctor);
}

/** Inside the caller's transaction. Returns how many cards changed. */
export function writeAccount(
  { db, doctor }: DoctorData,
  account: number | null,
  cards: ReturnType<typeof sql>,
): number {
  const left = db.all<{ account: number }>`SELECT DISTINCT backend_patient_id AS account FROM patients
    WHERE (${cards}) AND backend_patient_id IS NOT NULL AND backend_patient_id IS NOT ${account}`;
  for (const each of left) runHooks('app-account-left', db, { doctor, account: each.account });
  return db.run`UPDATE patients SET backend_patient_id = ${account},
    backend_patient_id_changed_at = datetime('now'), updated_at = datetime('now') WHERE ${cards}`.changes;
}

/**
 * Drops the relations that came through these accounts and whose card, live or removed, holds its account no more.
 * Inside the caller's transaction. Returns how many there were.
 */
export function pruneStalePatientRelations(
  db: Database,
  accounts: readonly (number | null | undefined)[],
): number {
  const asked = sql.list(accounts.filter((account) => account != null));
  const holders = sql`(SELECT id, backend_patient_id FROM patients WHERE backend_patient_id IN ${asked}
    UNION ALL SELECT id, backend_patient_id FROM deleted_patients WHERE backend_patient_id IN ${asked})`;
  return db.run`DELETE FROM patient_relations
    WHERE (patient_backend_patient_id IN ${asked}
        AND (patient_id, patient_backend_patient_id) NOT IN ${holders})
      OR (related_backend_patient_id IN ${asked}
        AND (related_patient_id, related_backend_patient_id) NOT IN ${holders})`.changes;
}

/** A relation that a card has through an account, and would lose with it. */
export interface DossierLinkRelation {
  relationId: number;
  relatedPatientId: number;
  /** What the relative is to the card. */
  relationType: string;
  surname: string | null;
  maidenName: string | null;
  name: string | null;
  /** The relative's own card was removed. */
  relativeDeleted: boolean;
  /** Whose invoices go to the other as guardian: the relative's, or the card's. */
  invoicesAddressedVia: 'relative' | 'dossier' | null;
}

/** Billing says to whom the invoices of these patients are addressed. */
export const invoiceAddressees =
  extensionPoint<
    (
      db: Database,
      patientIds: readonly number[],
    ) => { patientId: number; guardianId: number | null; payerOrganizationId: number | null }[]
  >();

/** The relations that a card would lose with its account, for the warning before it does. */
export function dossierLinkFamilyRelations(
  db: Database,
  patientId: number,
  account: number,
): DossierLinkRelation[] {
  const relations = listDossierLinkRelations(db, patientId, account);
  if (!relations.length) return [];
  const ids = [patientId, ...relations.map(({ relatedPatientId }) => relatedPatientId)];
  const addressees = extensionsOf(invoiceAddressees).flatMap((read) => read(db, ids));
  const isBilledTo = (ward: number, guardian: number) =>
    addressees.some(
      (each) => each.patientId === ward && each.guardianId === guardian && !each.payerOrganizationId,
    );
  const viaOf = ({ relationType, relatedPatientId }: (typeof relations)[0]) => {
    if (relationType === 'ward' && isBilledTo(relatedPatientId, patientId)) return 'relative';
    return relationType === 'guardian' && isBilledTo(patientId, relatedPatientId) ? 'dossier' : null;
  };
  return relations.map((relation) => ({ ...relation, invoicesAddressedVia: viaOf(relation) }));
}

function listDossierLinkRelations(db: Database, patientId: number, account: number) {
  return db.all<Omit<DossierLinkRelation, 'invoicesAddressedVia'> & { isOwn: number }>`
    SELECT relation.id AS relationId, relative.id AS relatedPatientId, relation_type AS relationType,
      patient_id = ${patientId} AS isOwn, surname, maiden_name AS maidenName, name, relativeDeleted
    FROM patient_relations AS relation
    JOIN (
      SELECT id, surname, maiden_name, name, deleted_at IS NOT NULL AS relativeDeleted FROM patients
      UNION ALL SELECT id, surname, maiden_name, name, 1 FROM deleted_patients
    ) AS relative ON relative.id = iif(patient_id = ${patientId}, related_patient_id, patient_id)
    WHERE (patient_id = ${patientId} AND patient_backend_patient_id = ${account})
      OR (related_patient_id = ${patientId} AND related_backend_patient_id = ${account})
    ORDER BY relation.id`.map(({ isOwn, ...relation }) => ({
    ...relation,
    relationType: isOwn ? relation.relationType : reverseRelation(relation.relationType),
    relativeDeleted: Boolean(relation.relativeDeleted),
  }));
}
