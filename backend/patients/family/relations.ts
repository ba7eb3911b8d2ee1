import { shownIdentity } from '#shared/patients/card.ts';
import { type RelationType, reverseRelation } from '#shared/patients/relations.ts';
import type { DoctorData } from '../../core/database.ts';
import { type Database, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { inferFamilyRelations, loadRelationGraph, pairOf } from './family.ts';

/** A relative as a form sends him: a card, or a contact who has none. */
export interface RelationInput {
  relatedPatientId?: number | null;
  relatedContactId?: number | null;
  /** What the relative is to the card. */
  relationType: RelationType;
}

interface Relative {
  id: number;
  patientId: number;
  relatedPatientId: number | null;
  relatedContactId: number | null;
  relationType: string;
  /** Whether the card holds the row or the relative does. */
  direction: 'forward' | 'reverse';
  surname: string | null;
  maidenName: string | null;
  name: string;
  title: string | null;
  matricule: string | null;
  birthDate: string | null;
  noMatricule: boolean;
  phone: string | null;
  email: string | null;
}

/** The relatives of a card, with what they are to it. Those whose own card was removed are left out. */
export function getPatientRelations(db: Database, patientId: number): Relative[] {
  const card = sql`relative.surname, relative.maiden_name AS maidenName, relative.name, relative.title,
    CAST(relative.matricule AS TEXT) AS matricule, relative.birth_date AS birthDate,
    relative.no_matricule IS 1 AS noMatricule, relative.phone, relative.email`;
  return db.all<Relative>`
    SELECT patient_relations.id, ${patientId} AS patientId, related_patient_id AS relatedPatientId,
      NULL AS relatedContactId, relation_type AS relationType, 'forward' AS direction, ${card}
    FROM patient_relations JOIN patients AS relative ON relative.id = related_patient_id
    WHERE patient_id = ${patientId} AND relative.deleted_at IS NULL
    UNION ALL
    SELECT patient_relations.id, ${patientId}, patient_id, NULL, relation_type, 'reverse', ${card}
    FROM patient_relations JOIN patients AS relative ON relative.id = patient_id
    WHERE related_patient_id = ${patientId} AND relative.deleted_at IS NULL
    UNION ALL
    SELECT patient_relations.id, ${patientId}, NULL, related_contact_id, relation_type, 'forward',
      NULL, NULL, name, NULL, NULL, NULL, 1, NULL, email
    FROM patient_relations JOIN patient_contacts ON patient_contacts.id = related_contact_id
    WHERE patient_id = ${patientId}`.map((row) => ({
    ...row,
    relationType: row.direction === 'forward' ? row.relationType : reverseRelation(row.relationType),
    noMatricule: Boolean(row.noMatricule),
    birthDate: shownIdentity({ matricule: row.matricule, birth_date: row.birthDate }).birth_date,
  }));
}

/** A row between two cards, as one of them sees it. */
interface StoredRelation {
  relative: number;
  type: string;
  /** The accounts of the online agenda through which the relation came: the card's own, and the relative's. */
  ownAccount: number | null;
  relativeAccount: number | null;
  isOwn: number;
  /** The relative's card was removed: the relation waits for its return. */
  isHidden: number;
  isArchived: number;
}

interface FamilyChange {
  relations: readonly RelationInput[];
  /** Those of the previewed relations that the user wants as well. */
  accepted?: readonly { patientId: number; relatedPatientId: number; relationType: RelationType }[];
  /** The relations as the form had loaded them: what others changed since then stays. */
  base?: readonly RelationInput[] | null;
}

/** Gives a card the relatives that its form shows, and the accepted relations that follow among them. */
export function setPatientRelations({ db, doctor }: DoctorData, patientId: number, change: FamilyChange) {
  const added = db.transaction(() => {
    const stored = storedRelations(db, patientId);
    const shown = stored.filter(({ isHidden }) => !isHidden);
    const wanted = byRelative(patientId, change.relations);
    const targets = change.base
      ? merged(currentRelations(db, patientId, shown), byRelative(patientId, change.base), wanted)
      : wanted;

    db.run`DELETE FROM patient_relations WHERE patient_id = ${patientId} OR related_patient_id = ${patientId}`;
    for (const [key, target] of targets) {
      const same = shown.find(({ relative, type }) => `p${relative}` === key && type === target.relationType);
      insertRelation(db, patientId, target, same);
    }
    for (const relation of stored) {
      if (relation.isHidden && !targets.has(`p${relation.relative}`)) restoreRow(db, patientId, relation);
    }
    return addAccepted(db, patientId, change.accepted ?? [], {
      family: [...targets.values()].flatMap(({ relatedPatientId }) => relatedPatientId ?? []),
      stored,
    });
  });
  announce('patients', doctor);
  return { success: true, added };
}

type Relatives = Map<string, RelationInput>;

/** One entry per relative, the first one; a card is no relative of its own. */
function byRelative(patientId: number, relations: readonly RelationInput[]): Relatives {
  const found: Relatives = new Map();
  for (const relation of relations) {
    const { relatedPatientId: card, relatedContactId: contact } = relation;
    if (Boolean(card) === Boolean(contact) || card === patientId) continue;
    const key = card ? `p${card}` : `c${contact}`;
    if (!found.has(key)) found.set(key, relation);
  }
  return found;
}

/** Applies the form's changes since it was loaded to the current relations. */
function merged(current: Relatives, base: Relatives, wanted: Relatives): Relatives {
  const targets = new Map(current);
  for (const key of base.keys()) if (!wanted.has(key)) targets.delete(key);
  for (const [key, relation] of wanted) {
    if (base.get(key)?.relationType !== relation.relationType) targets.set(key, relation);
  }
  return targets;
}

function currentRelations(db: Database, patientId: number, shown: readonly StoredRelation[]): Relatives {
  const contacts = db.all<RelationInput>`
    SELECT related_contact_id AS relatedContactId, relation_type AS relationType FROM patient_relations
    WHERE patient_id = ${patientId} AND related_contact_id IS NOT NULL`;
  const cards = shown.map(({ relative, type }) => ({
    relatedPatientId: relative,
    relationType: type as RelationType,
  }));
  return byRelative(patientId, [...cards, ...contacts]);
}

function storedRelations(db: Database, patientId: number): StoredRelation[] {
  return db.all<StoredRelation>`
    SELECT relative, type, isOwn,
      iif(isOwn, patient_backend_patient_id, related_backend_patient_id) AS ownAccount,
      iif(isOwn, related_backend_patient_id, patient_backend_patient_id) AS relativeAccount,
      patients.id IS NULL OR patients.deleted_at IS NOT NULL AS isHidden, patients.id IS NULL AS isArchived
    FROM (
      SELECT *, relation_type AS type, patient_id = ${patientId} AS isOwn,
        iif(patient_id = ${patientId}, related_patient_id, patient_id) AS relative
      FROM patient_relations
      WHERE related_patient_id IS NOT NULL AND (patient_id = ${patientId} OR related_patient_id = ${patientId})
    ) AS relation
    LEFT JOIN patients ON patients.id = relative
    WHERE patients.id IS NOT NULL OR relative IN (SELECT id FROM deleted_patients)
    ORDER BY relation.id`.map((row) => ({
    ...row,
    type: row.isOwn ? row.type : reverseRelation(row.type),
  }));
}

type Accounts = Pick<StoredRelation, 'ownAccount' | 'relativeAccount'>;

/** Makes the card the owner of a relation. Nothing happens where the two are related already. */
function insertRelation(
  db: Database,
  patientId: number,
  relation: RelationInput,
  accounts?: Accounts,
): number {
  return db.run`INSERT OR IGNORE INTO patient_relations (patient_id, related_patient_id, related_contact_id,
      relation_type, patient_backend_patient_id, related_backend_patient_id, created_at, updated_at)
    VALUES (${patientId}, ${relation.relatedPatientId}, ${relation.relatedContactId}, ${relation.relationType},
      ${accounts?.ownAccount}, ${accounts?.relativeAccount}, datetime('now'), datetime('now'))`.changes;
}

/** Puts the relation to a removed card back, with the owner it had. */
function restoreRow(db: Database, patientId: number, relation: StoredRelation): void {
  const { relative, isOwn, ownAccount, relativeAccount } = relation;
  const type = relation.type as RelationType;
  if (isOwn) insertRelation(db, patientId, { relatedPatientId: relative, relationType: type }, relation);
  else {
    const turned = { relatedPatientId: patientId, relationType: reverseRelation(type) };
    insertRelation(db, relative, turned, { ownAccount: relativeAccount, relativeAccount: ownAccount });
  }
}

/** Writes what the user accepted, as far as the family that was just saved still implies it. */
function addAccepted(
  db: Database,
  patientId: number,
  accepted: NonNullable<FamilyChange['accepted']>,
  { family, stored }: { family: readonly number[]; stored: readonly StoredRelation[] },
): number {
  if (!accepted.length) return 0;
  const inGraph = stored.flatMap(({ relative, isArchived }) => (isArchived ? [] : relative));
  const graph = loadRelationGraph(db, [patientId, ...family, ...inGraph]);
  if (!graph) return 0;
  const removed = stored.filter(({ relative, isHidden }) => !isHidden && !family.includes(relative));
  const implied = inferFamilyRelations(
    graph,
    new Set(removed.map(({ relative }) => pairOf(patientId, relative))),
  );
  let added = 0;
  for (const { patientId: owner, relatedPatientId, relationType } of accepted) {
    const type = owner < relatedPatientId ? relationType : reverseRelation(relationType);
    const isImplied = implied.some(
      (proposal) =>
        pairOf(proposal.a, proposal.b) === pairOf(owner, relatedPatientId) && proposal.type === type,
    );
    if (isImplied) added += insertRelation(db, owner, { relatedPatientId, relationType });
  }
  return added;
}

/** Relates two cards; refused where one of the two already names the other. */
export function addPatientRelation(
  { db, doctor }: DoctorData,
  patientId: number,
  relatedPatientId: number,
  relationType: RelationType,
  accounts: { patientBackendPatientId?: number; relatedBackendPatientId?: number } = {},
): { created: boolean } {
  const created = db.transaction(() => {
    if (patientId === relatedPatientId || relationExistsBetween(db, patientId, relatedPatientId))
      return false;
    /** An account is remembered only while the card holds it. */
    const held = (card: number, account: number | undefined) =>
      db.value<number>`SELECT backend_patient_id FROM patients WHERE id = ${card} AND backend_patient_id = ${account}` ??
      null;
    insertRelation(
      db,
      patientId,
      { relatedPatientId, relationType },
      {
        ownAccount: held(patientId, accounts.patientBackendPatientId),
        relativeAccount: held(relatedPatientId, accounts.relatedBackendPatientId),
      },
    );
    return true;
  });
  if (created) announce('patients', doctor);
  return { created };
}

export function relationExistsBetween(db: Database, one: number, other: number): boolean {
  return (
    db.value`SELECT 1 FROM patient_relations WHERE (patient_id = ${one} AND related_patient_id = ${other})
      OR (patient_id = ${other} AND related_patient_id = ${one})` === 1
  );
}
