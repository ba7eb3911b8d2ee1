import { isFinal, isPartial } from '#shared/labs/superseded.ts';
import { afterCommit } from '../../core/data/after-commit.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announceFiles, createFileNotification, deleteStoredFiles } from '../../files/files.ts';
import { isLiveCard } from '../../patients/patients.ts';
import {
  type Delivery,
  namesAnother,
  type Recipient,
  type Side,
  type StoredDelivery,
  sides,
} from './delivery.ts';
import { chooseDeliveryDate } from './delivery-date.ts';
import { findEarlierDelivery } from './earlier-delivery.ts';
import { withoutOldHalf } from './old-half.ts';
import {
  findRegiboxReceipt,
  finishReceipt,
  isRememberedAsGone,
  markSeen,
  recordRegiboxReceipt,
} from './receipts.ts';
import { isImportOrigin } from './scope.ts';

export interface Placing {
  /** The label of a new delivery. */
  contentType: number;
  /** The label that the document would get without an XML. */
  folderType?: number;
  /** Where the files lay. The rows keep it while they have no patient. */
  folder?: string | null;
  /** For old results: no notice is made, and a deleted result comes back. */
  silent?: boolean;
  /** The import that brings it. */
  batchId?: number;
}

/** The transaction of a delivery. Returns its root row, and whether anything new was stored. */
export function placeDelivery(
  data: DoctorData,
  posted: Delivery,
  placing: Placing,
): { id: number | null; changed: boolean } {
  const { db } = data;
  const { scope } = posted;
  const found = findRegiboxReceipt(db, posted);
  if (found && !(placing.silent && found.gone)) {
    if (!scope.provisional && !found.isSettled)
      recordRegiboxReceipt(db, posted, found.rootId, found.gone ? found : undefined);
    if (!found.gone) markSeen(db, posted, found.rootId);
    return { id: found.rootId, changed: false };
  }
  if (!placing.silent && !isImportOrigin(scope.origin) && isRememberedAsGone(db, posted))
    return { id: null, changed: false };

  const delivery = withoutOldHalf(db, posted);
  const { metadata } = delivery;
  const match = findEarlierDelivery(db, delivery);
  const origin = (scope.provisional && match?.root.origin) || scope.origin;
  const changed = sides.filter((side) => delivery[side] && delivery[side].sha256 !== match?.[side]?.sha256);
  if (match && !changed.length) {
    db.run`UPDATE files SET regibox_origin = ${origin}, regibox_lab = coalesce(regibox_lab, ${metadata.lab ?? origin}),
        regibox_person = coalesce(regibox_person, ${metadata.person})
      WHERE id IN (${match.document?.id}, ${match.xml?.id})`;
    finishReceipt(db, delivery, match.root.id);
    return { id: match.root.id, changed: false };
  }

  const isDoubtful = isDocumentOfAnother(db, delivery, match);
  const dates = changed.map((side) => chooseDeliveryDate(db, delivery, side, match));
  const ids = { document: match?.document?.id, xml: match?.xml?.id };
  for (const [index, side] of changed.entries())
    ids[side] = writePart(data, delivery, side, dates[index]!, placing, match);
  const rootId = (ids.document ?? ids.xml)!;
  const { owner, contentType } = filingOf(
    db,
    isDoubtful ? { ...delivery, patientId: null } : delivery,
    placing,
    match,
  );
  db.run`UPDATE files SET parent_id = nullif(${rootId}, id), patient_id = ${owner}, content_type = ${contentType},
      source_path = ${owner === null ? placing.folder : null}, regibox_origin = ${origin},
      regibox_lab = ${metadata.lab ?? origin}, regibox_person = ${metadata.person},
      regibox_reference = ${metadata.reference}, regibox_examination_status = ${metadata.status},
      regibox_titles = ${metadata.titles},
      regibox_analyses = iif(type = 'xml', ${metadata.analyses}, NULL), regibox_has_lab_data = ${metadata.hasLabData}
    WHERE id IN (${ids.document}, ${ids.xml})`;
  if (match && match.root.id !== rootId) moveToNewRoot(db, match.root.id, rootId);
  finishReceipt(db, delivery, rootId);
  if (!changed.includes('document') && isPartial(match?.document?.status) && isFinal(metadata.status))
    db.run`UPDATE files SET regibox_seen_at = coalesce(regibox_seen_at, created_at), created_at = ${dates[0]}
      WHERE id = ${rootId}`;
  if (!placing.silent) renewNotices(data, rootId, ids.xml, match);
  runHooks('file-filed', db, { doctor: data.doctor, fileId: rootId, isImport: placing.silent });
  for (const id of Object.values(ids)) if (id) announceFiles(data, id, owner, match?.root.patientId ?? null);
  return { id: rootId, changed: true };
}

/** The document is stored under another name for somebody else, for example a sheet that concerns two patients. */
function isDocumentOfAnother(db: Database, delivery: Delivery, match?: StoredDelivery): boolean {
  const { document, xml, isPatientFixed } = delivery;
  if (!document || !xml || isPatientFixed) return false;
  return db.all<Recipient>`SELECT regibox_person AS person, patient_id AS patientId FROM files
    WHERE source = 'regibox' AND regibox_sha256 = ${document.sha256} AND id IS NOT ${match?.document?.id}`.some(
    (stored) => namesAnother(delivery, stored),
  );
}

/** A user's choice of patient or label survives new versions. With a removed card, nobody would see them. */
function filingOf(
  db: Database,
  delivery: Delivery,
  { contentType, folderType }: Placing,
  match?: StoredDelivery,
) {
  if (!match) return { owner: delivery.patientId, contentType };
  const { root } = match;
  const isLateXml = Boolean(delivery.xml && !match.xml);
  const owner = root.patientId !== null && isLiveCard(db, root.patientId) ? root.patientId : null;
  const keepsOwner = root.isPatientChosen || owner !== null;
  return {
    owner: delivery.isPatientFixed || !keepsOwner ? delivery.patientId : owner,
    contentType: isLateXml && root.contentType === folderType ? contentType : root.contentType,
  };
}

/** Inserts a part's row, or points the matched row at the new bytes. Returns the row's id. */
function writePart(
  { db, doctor }: DoctorData,
  delivery: Delivery,
  side: Side,
  date: string,
  { batchId }: Placing,
  match?: StoredDelivery,
) {
  const { uuid, name, type, sha256 } = delivery[side]!;
  const row = match?.[side];
  if (!row)
    return db.run`INSERT INTO files (source, uuid, name, type, regibox_sha256, created_at, batch_id)
      VALUES ('regibox', ${uuid}, ${name}, ${type}, ${sha256}, ${date}, ${batchId})`.id;
  // Backups go by rising ids, so new bytes in an old row take a number from the same sequence.
  const backupId = db.value<number>`UPDATE sqlite_sequence SET seq = seq + 1 WHERE name = 'files' RETURNING seq`;
  db.run`UPDATE files SET uuid = ${uuid}, type = ${type}, regibox_sha256 = ${sha256}, created_at = ${date},
      content = NULL, regibox_backup_id = ${backupId}
    WHERE id = ${row.id}`;
  // Who takes an import back wants the former bytes again.
  if (batchId === undefined) afterCommit(() => void deleteStoredFiles(doctor, [row]));
  return row.id;
}

/** A document has followed its XML, and takes over what users gave that. */
function moveToNewRoot(db: Database, oldId: number, rootId: number): void {
  const carried = sql`title, description, regibox_patient_chosen`;
  db.run`UPDATE files SET (${carried}) = (SELECT ${carried} FROM files WHERE id = ${oldId}) WHERE id = ${rootId}`;
  db.run`UPDATE regibox_receipts SET root_id = ${rootId} WHERE root_id = ${oldId}`;
}

/** A new version is unread again, and stays important if it was. */
function renewNotices(
  data: DoctorData,
  rootId: number,
  xmlId: number | undefined,
  match?: StoredDelivery,
): void {
  const { db } = data;
  const wasImportant = db.value`SELECT 1 FROM notifications WHERE file_id = ${match?.root.id} AND status = 'important'`;
  db.run`DELETE FROM notifications WHERE file_id = ${rootId}`;
  createFileNotification(data, rootId, false);
  if (wasImportant) db.run`UPDATE notifications SET status = 'important' WHERE file_id = ${rootId}`;
  if (xmlId && !db.value`SELECT 1 FROM notifications WHERE file_id = ${xmlId}`)
    createFileNotification(data, xmlId, false);
}
