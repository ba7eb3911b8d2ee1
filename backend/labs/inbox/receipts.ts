import { localMoment } from '#shared/dates.ts';
import { type Database, sql } from '../../core/database.ts';
import type { FileRow } from '../../files/files.ts';
import { type Delivery, isKnownPerson, namesAnother, type Recipient, sides } from './delivery.ts';
import { isImportOrigin } from './scope.ts';

/** Proof that a delivery was received. `pdf` and `xml` are SHA-256 digests in hexadecimal, "" for an absent part. */
export interface RegiboxReceipt {
  origin: string;
  stem: string;
  pdf: string;
  xml: string;
  pdfSize: number | null;
  xmlSize: number | null;
}

const isCollected = sql`receipt.origin NOT LIKE 'import:%'`;
/** A receipt counts while its delivery is stored, and for ever once somebody has deleted that. */
const counts = sql`(gone = 1 OR EXISTS (SELECT 1 FROM files WHERE id = root_id AND source = 'regibox'))`;

/** A sheet that concerns two patients comes once for each, so one's receipt doesn't count for the other. */
export function findRegiboxReceipt(db: Database, delivery: Delivery) {
  const { origin, stem, pdf, xml } = delivery.receipt;
  const isOwn = sql`(origin = ${origin} AND stem = ${stem})`;
  const isImport = isImportOrigin(origin);
  const person = personOf(db, delivery.metadata.person, delivery.patientId);
  const isOfAnother = (found: Recipient & { gone: number }) =>
    found.gone ? Boolean(person && found.person && person !== found.person) : namesAnother(delivery, found);
  return db.all<Recipient & { rootId: number; gone: number; isSettled: number }>`
    SELECT root_id AS rootId, gone, ${isOwn} AND provisional_base IS NULL AS isSettled,
      iif(gone, receipt.person, root.regibox_person) AS person, root.patient_id AS patientId
    FROM regibox_receipts AS receipt LEFT JOIN files AS root ON root.id = root_id
    WHERE ${isImport ? isOwn : isCollected} AND ${counts}
      ${pdf ? sql`AND pdf = ${pdf}` : sql.none} ${xml ? sql`AND xml = ${xml}` : sql.none}
    ORDER BY gone, ${isOwn} DESC, root_id`.find((found) => isImport || !isOfAnother(found));
}

/** Whom a delivery names, else the number of the patient with whom it is filed. */
const personOf = (db: Database, person: string | null, patientId: number | null): string | null =>
  isKnownPerson(person)
    ? person
    : (db.value<string>`SELECT CAST(matricule AS TEXT) FROM patients WHERE id = ${patientId}` ?? null);

/** `gone`: somebody has deleted this result, which was for that person. */
export function recordRegiboxReceipt(
  db: Database,
  { receipt, scope }: Pick<Delivery, 'receipt' | 'scope'>,
  rootId: number,
  gone?: Pick<Recipient, 'person'>,
): void {
  const { origin, stem, pdf, xml, pdfSize, xmlSize } = receipt;
  db.run`INSERT OR REPLACE INTO regibox_receipts
      (origin, stem, pdf, xml, root_id, provisional_base, pdf_size, xml_size, gone, person)
    VALUES (${origin}, ${stem}, ${pdf}, ${xml}, ${rootId}, ${scope.provisional ? scope.base : null},
      ${pdfSize}, ${xmlSize}, ${gone ? 1 : 0}, ${gone?.person})`;
}

export function finishReceipt(db: Database, delivery: Delivery, rootId: number): void {
  if (!delivery.scope.provisional)
    db.run`UPDATE regibox_receipts SET provisional_base = NULL WHERE root_id = ${rootId}`;
  recordRegiboxReceipt(db, delivery, rootId);
  markSeen(db, delivery, rootId);
}

/** Records when the same bytes last arrived, where that isn't the row's own date. */
export function markSeen(db: Database, delivery: Delivery, rootId: number): void {
  for (const { sha256, date } of sides.flatMap((side) => delivery[side] ?? []))
    db.run`UPDATE files SET regibox_seen_at = ${date}
      WHERE (id = ${rootId} OR parent_id = ${rootId}) AND regibox_sha256 = ${sha256}
        AND coalesce(regibox_seen_at, created_at) IS NOT ${date}`;
}

/** A delivery that was deleted before receipts existed is known only by its names and dates. */
export const isRememberedAsGone = (db: Database, delivery: Delivery): boolean =>
  sides
    .flatMap((side) => delivery[side] ?? [])
    .every(
      ({ name, date, hasArrivalDate }) =>
        hasArrivalDate &&
        db.value`SELECT 1 FROM regibox_gone_names WHERE name = ${name} AND created_at = ${date} AND has_receipt = 0`,
    );

/** Keeps files that are about to be deleted from being collected again. */
export function rememberRegiboxGoneNames(
  db: Database,
  files: readonly FileRow[],
  reason: 'deleted' | 'moved',
): void {
  for (const { id, parent_id: parentId, source, name } of files) {
    if (source !== 'regibox' || !name) continue;
    const rootId = parentId ?? id;
    const root = db.get<Recipient>`SELECT regibox_person AS person, patient_id AS patientId FROM files
      WHERE id = ${rootId}`;
    const person = root && personOf(db, root.person, root.patientId);
    const { changes } = db.run`UPDATE regibox_receipts SET gone = 1, person = coalesce(${person}, person)
      WHERE root_id = ${rootId}`;
    db.run`INSERT OR REPLACE INTO regibox_gone_names (name, created_at, reason, gone_at, has_receipt)
      SELECT name, coalesce(regibox_seen_at, created_at), ${reason}, ${localMoment()}, ${changes > 0}
      FROM files WHERE id = ${id}`;
  }
}

interface KnownName {
  name: string;
  createdAt: string | null;
}

export const listRegiboxKnownNames = (db: Database): KnownName[] =>
  db.all`SELECT name, coalesce(regibox_seen_at, created_at) AS createdAt FROM files
      WHERE source = 'regibox' AND name IS NOT NULL
    UNION ALL SELECT name, created_at FROM regibox_gone_names AS gone
      WHERE NOT EXISTS (SELECT 1 FROM files WHERE source = 'regibox' AND name = gone.name)`;

export type RegiboxKnownState = ReturnType<typeof readRegiboxKnownState>;

/** What a collector needn't post again. */
export const readRegiboxKnownState = (db: Database) => ({
  version: 2,
  legacyGone: db.all<KnownName>`SELECT name, created_at AS createdAt FROM regibox_gone_names WHERE has_receipt = 0`,
  files: db.all<KnownName & { rootId: number; hashed: 0 | 1; origin: string | null }>`
    SELECT name, coalesce(regibox_seen_at, created_at) AS createdAt, coalesce(parent_id, id) AS rootId,
      regibox_sha256 IS NOT NULL AS hashed,
      (SELECT origin FROM regibox_receipts INDEXED BY idx_regibox_receipts_root
        WHERE root_id = coalesce(parent_id, id) AND origin = regibox_origin
          AND provisional_base IS NULL AND gone = 0) AS origin
    FROM files WHERE source = 'regibox' AND name IS NOT NULL`,
  receipts: db.all<RegiboxReceipt>`SELECT origin, stem, pdf, xml, pdf_size AS pdfSize, xml_size AS xmlSize
    FROM regibox_receipts AS receipt WHERE ${isCollected} AND ${counts}`,
  unscoped: db.all<{ name: string }>`SELECT DISTINCT name FROM files
    WHERE source = 'regibox' AND name IS NOT NULL AND regibox_origin IS NULL`.map(({ name }) => name),
});
