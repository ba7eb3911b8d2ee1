import { parseMoment } from '#shared/dates.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { type Delivery, type DeliveryPart, isKnownPerson, metadataOf, type Recipient } from './delivery.ts';
import type { RegiboxReceipt } from './receipts.ts';

/**
 * Laboratories use file names again, so a new document may lie beside the previous patient's XML, or the reverse. The
 * old half is stored already: leaves it out, so that neither half is filed by what the other says.
 */
export function withoutOldHalf(db: Database, delivery: Delivery): Delivery {
  const { document, xml } = delivery;
  if (!document || !xml || delivery.isPatientFixed) return delivery;
  if (isOldXml(db, delivery, document, xml)) return documentOf(delivery);
  return isOldDocument(db, delivery, document, xml) ? { ...delivery, document: undefined } : delivery;
}

/** The document without what the XML says. */
export const documentOf = (delivery: Delivery): Delivery => ({
  ...delivery,
  xml: undefined,
  metadata: metadataOf(undefined),
  labKey: delivery.scope.origin,
  patientId: null,
});

/** The XML came with another document, or long before this one. */
function isOldXml(db: Database, { receipt }: Delivery, document: DeliveryPart, xml: DeliveryPart): boolean {
  const documents = db.all<{ sha256: string | null }>`SELECT document.regibox_sha256 AS sha256
    FROM files AS xml LEFT JOIN files AS document ON document.id = xml.parent_id
    WHERE xml.source = 'regibox' AND xml.name = ${xml.name} AND xml.regibox_sha256 = ${xml.sha256}`;
  if (documents.some(({ sha256 }) => sha256 === document.sha256)) return false;
  return (
    documents.some(({ sha256 }) => sha256) ||
    wasReceived(db, receipt, sql`xml = ${receipt.xml} AND pdf NOT IN ('', ${receipt.pdf})`) ||
    (!areOfOneDay(document, xml) &&
      (documents.length > 0 || wasReceived(db, receipt, sql`xml = ${receipt.xml} AND pdf = ''`)))
  );
}

/** The document is another patient's, or it names nobody and came with another XML, or long before this one. */
function isOldDocument(db: Database, delivery: Delivery, document: DeliveryPart, xml: DeliveryPart): boolean {
  const { receipt, metadata } = delivery;
  const cameWithAnother = wasReceived(
    db,
    receipt,
    sql`pdf = ${receipt.pdf} AND xml NOT IN ('', ${receipt.xml})`,
  );
  const stored = db.all<Recipient & { isAlone: number }>`
    SELECT regibox_person AS person, patient_id AS patientId,
      NOT EXISTS (SELECT 1 FROM files AS twin WHERE twin.parent_id = file.id) AS isAlone
    FROM files AS file
    WHERE source = 'regibox' AND name = ${document.name} AND regibox_sha256 = ${document.sha256}`;
  if (!stored.length)
    return (
      cameWithAnother ||
      (!areOfOneDay(document, xml) && wasReceived(db, receipt, sql`pdf = ${receipt.pdf} AND xml = ''`))
    );
  return stored.every(({ person, patientId, isAlone }) => {
    const isNamed = isKnownPerson(person);
    if (isNamed && person !== metadata.person) return true;
    if (patientId !== null) return patientId !== delivery.patientId && (isAlone || !isNamed);
    return !isNamed && (!areOfOneDay(document, xml) || (isAlone === 1 && cameWithAnother));
  });
}

/** Looks for a pair of this name. The receipts outlive results that were deleted. */
const wasReceived = (db: Database, { stem }: RegiboxReceipt, pair: Sql): boolean =>
  db.value`SELECT 1 FROM regibox_receipts WHERE stem = ${stem} AND ${pair}` !== undefined;

function areOfOneDay(...parts: [DeliveryPart, DeliveryPart]): boolean {
  const [one, other] = parts.map(({ modifiedAt, date }) => parseMoment(modifiedAt ?? date)?.getTime() ?? 0);
  return Math.abs(one! - other!) <= DAY_MS;
}

const DAY_MS = 24 * 3600 * 1000;
