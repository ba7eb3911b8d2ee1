import { localMoment, parseMoment } from '#shared/dates.ts';
import { isFinal, isPartial } from '#shared/labs/superseded.ts';
import type { Database } from '../../core/database.ts';
import {
  type Delivery,
  type DeliveryPart,
  type InboxRow,
  inboxColumns,
  NO_PERSON,
  type Side,
  type StoredDelivery,
} from './delivery.ts';

/**
 * Chooses the date under which a part is shown: its modification time, or its arrival if that time hasn't moved past
 * the stored version's. A result that was completed later thus comes to the top of the lists.
 */
export function chooseDeliveryDate(
  db: Database,
  delivery: Delivery,
  side: Side,
  match?: StoredDelivery,
): string {
  const part = delivery[side]!;
  const { date, modifiedAt } = part;
  if (!modifiedAt) return date;
  if (!part.hasArrivalDate || modifiedAt >= date) return modifiedAt;
  const earlier =
    match?.[side] ??
    (delivery.xml ? partialVersionOf(db, delivery, part, match) : namesakeOf(db, delivery, part));
  if (!earlier?.createdAt) return modifiedAt;
  return modifiedAt <= earlier.createdAt && date > (earlier.seenAt ?? earlier.createdAt) ? date : modifiedAt;
}

function namesakeOf(db: Database, { scope }: Delivery, { name, modifiedAt }: DeliveryPart) {
  const row = db.get<InboxRow>`SELECT ${inboxColumns} FROM files
    WHERE source = 'regibox' AND name = ${name} AND regibox_origin = ${scope.origin} ORDER BY id DESC`;
  return row?.createdAt === modifiedAt ? row : undefined;
}

/** The partial result, stored under other names, that a final one completes. */
function partialVersionOf(db: Database, delivery: Delivery, part: DeliveryPart, match?: StoredDelivery) {
  const { status, reference, person } = delivery.metadata;
  if (!isFinal(status) || !reference || person === NO_PERSON) return undefined;
  const row = db.get<InboxRow>`SELECT ${inboxColumns} FROM files
    WHERE source = 'regibox' AND regibox_reference = ${reference} AND regibox_lab = ${delivery.labKey}
      AND regibox_person = ${person} AND (type = ${part.type} OR (type = 'xml' AND parent_id IS NULL))
    ORDER BY id DESC`;
  if (!row) return undefined;
  const noticed = parseMoment(
    db.value<
      string | null
    >`SELECT max(created_at) FROM notifications WHERE file_id = ${row.parentId ?? row.id}`,
  );
  if (!noticed || localMoment(noticed) >= part.date) return undefined;
  const isOwnType = row.type === part.type;
  if (isOwnType && row.seenAt && row.createdAt !== part.modifiedAt) return undefined;
  const isUnchangedTwin = !isOwnType && row.id === match?.xml?.id && row.sha256 === delivery.xml?.sha256;
  return isPartial(row.status) || isUnchangedTwin ? row : undefined;
}
