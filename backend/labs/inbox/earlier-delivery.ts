/*
 * Decides whether an incoming delivery belongs to one that is already stored. Candidates are
 * gathered broadly, by file name or by content hash, and each is then scored against the delivery.
 * A score of zero rules a candidate out, and the single best one is returned. Everything here only
 * reads from the database.
 */
import { isFinal, isPartial, supersedes } from '#shared/labs/superseded.ts';
import { type Database, sql } from '../../core/database.ts';
import {
  type Delivery,
  type InboxRow,
  inboxColumns,
  NO_PERSON,
  namesAnother,
  type StoredDelivery,
  sides,
} from './delivery.ts';
import { isImportOrigin, originOfPath } from './scope.ts';

/**
 * The gaps leave room for the bonus of 1 for the same origin. It separates candidates of one kind
 * but never lifts one to the next: 1 + 1 stays below 3, and 3 + 1 below 5.
 */
const scores = { none: 0, sameExamination: 1, sameContent: 3, complete: 5 };

/** Finds the stored delivery that this one repeats or replaces. If two partly fit, it is neither: nothing is overwritten. */
export function findEarlierDelivery(db: Database, delivery: Delivery): StoredDelivery | undefined {
  let best: StoredDelivery | undefined;
  let bestScore = scores.none;
  for (const candidate of candidatesOf(db, delivery)) {
    const score = scoreOf(db, delivery, candidate);
    // A tie clears `best` but keeps its score, so only a better candidate can still win: 3, 3, 4
    // returns the third, and 3, 3 returns nothing. Among complete repeats the lowest id stays, as
    // nothing would be overwritten.
    if (score > bestScore) [best, bestScore] = [candidate, score];
    else if (score === bestScore && score < scores.complete) best = undefined;
  }
  return best;
}

function candidatesOf(db: Database, { document, xml }: Delivery): StoredDelivery[] {
  // An unfinished query that both branches below extend with AND. A match on a child row leads to
  // its parent, so a delivery is found by either of its files.
  const rootIds = sql`SELECT coalesce(parent_id, id) FROM files WHERE source = 'regibox'`;
  const roots = db.all<InboxRow>`SELECT ${inboxColumns} FROM files
    WHERE source = 'regibox' AND id IN (
      ${rootIds} AND name IN (${document?.name}, ${xml?.name})
      UNION ${rootIds} AND regibox_sha256 IS NOT NULL AND regibox_sha256 IN (${document?.sha256}, ${xml?.sha256}))
    ORDER BY id`;
  return roots.map((root) => {
    // A root of type 'xml' came without a document. Otherwise the root is the document, and its
    // XML may be missing.
    if (root.type === 'xml') return { root, xml: root };
    const child = db.get<InboxRow>`SELECT ${inboxColumns} FROM files
      WHERE parent_id = ${root.id} AND source = 'regibox' AND type = 'xml' ORDER BY id`;
    return { root, document: root, xml: child };
  });
}

function scoreOf(db: Database, delivery: Delivery, stored: StoredDelivery): number {
  const { scope, metadata, labKey, patientId } = delivery;
  const { root } = stored;
  const isSameOrigin =
    root.origin === scope.origin || (root.origin !== null && hasPairFrom(db, root, scope.origin));
  const legacyOrigin = !root.origin && root.sourcePath ? originOfPath(root.sourcePath) : null;
  const common = sides.filter((side) => delivery[side] && stored[side]);
  const namesAgree = common.every((side) => delivery[side]!.name === stored[side]!.name);
  const hasBothXml = common.includes('xml');

  // With an import on either side, the names must agree. A stored row from another recorded origin
  // is refused. One without an origin is refused only if its path points somewhere other than this
  // scope.
  if (isImportOrigin(scope.origin) || isImportOrigin(root.origin)) {
    const isFromElsewhere = legacyOrigin && scope.base && ![scope.base, scope.origin].includes(legacyOrigin);
    if (!namesAgree || (!isSameOrigin && (root.origin || isFromElsewhere))) return scores.none;
  }
  if (root.patientId !== null && root.patientId !== patientId) {
    // A half never takes over the patient of one that it didn't come with.
    const bringsHalf = sides.some((side) => delivery[side] && !stored[side]);
    const isStoredXml = hasBothXml && delivery.xml!.sha256 === stored.xml!.sha256;
    if (delivery.isPatientFixed || (bringsHalf && !isStoredXml)) return scores.none;
  }
  if (!delivery.xml && !delivery.isPatientFixed && namesAnother(delivery, root)) return scores.none;
  // `labKey` falls back to the origin when the XML names no laboratory. A stored value equal to
  // the origin is therefore no laboratory name and proves no difference.
  const isOtherLab = root.lab !== root.origin && differ(root.lab, labKey);
  const isOtherResult =
    isOtherLab || differ(root.reference, metadata.reference) || differ(root.person, metadata.person);
  if (hasBothXml && isOtherResult) return scores.none;

  const bonus = isSameOrigin ? 1 : 0;
  // Identical content is complete if the delivery brings no side that isn't stored. If the stored
  // PDF comes again with a new XML, the score is 3, or 4 from the same origin.
  if (common.length && common.every((side) => delivery[side]!.sha256 === stored[side]!.sha256))
    return (
      bonus + (sides.every((side) => !delivery[side] || stored[side]) ? scores.complete : scores.sameContent)
    );
  // A partial result that arrives late must not overwrite the final one.
  if (isFinal(root.status) && isPartial(metadata.status)) return scores.none;
  // The content differs here, so everything that identifies the examination must be known and
  // equal. The analyses come from the XML's row, because the root may be the document, which has
  // none.
  const isSameExamination =
    hasBothXml &&
    namesAgree &&
    root.lab === labKey &&
    metadata.reference !== null &&
    root.reference === metadata.reference &&
    metadata.person !== NO_PERSON &&
    root.person === metadata.person &&
    supersedes(metadata, { ...root, analyses: stored.xml!.analyses });
  return isSameExamination ? bonus + scores.sameExamination : scores.none;
}

/**
 * A missing value counts as unknown, not as different.
 */
const differ = (one: string | null, other: string | null) => Boolean(one && other && one !== other);

/**
 * SQLite refuses a query whose INDEXED BY index doesn't exist, so the index can't be renamed or
 * dropped without changing this line.
 */
const hasPairFrom = (db: Database, root: InboxRow, origin: string) =>
  db.value`SELECT 1 FROM regibox_receipts INDEXED BY idx_regibox_receipts_root
    WHERE root_id = ${root.id} AND origin = ${origin} AND pdf <> '' AND xml <> ''
      AND provisional_base IS NULL AND gone = 0` !== undefined;
