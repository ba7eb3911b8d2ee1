/*
 * Works out, without writing anything, which relations would follow if a card were saved with the
 * relatives now in the form. The stored graph around the card is loaded, the form's relatives take
 * the place of the stored ones, and the inference runs on the result. Its proposals are then given
 * names and turned the way the user would expect to read them.
 */
import { type RelationType, reverseRelation } from '#shared/patients/relations.ts';
import { type Database, sql } from '../../core/database.ts';
import {
  inferFamilyRelations,
  liveRelationsOf,
  loadRelationGraph,
  pairOf,
  type RelationGraph,
  relate,
} from './family.ts';
import type { RelationInput } from './relations.ts';

/** A relation that the family implies: `related` is the `relationType` of `patient`. */
export interface InferredRelation {
  patientId: number;
  relatedPatientId: number;
  relationType: RelationType;
  patient: NamedCard;
  related: NamedCard;
}

interface NamedCard {
  id: number;
  surname: string | null;
  maidenName: string | null;
  name: string | null;
  matricule: string | null;
}

/** What else would follow from a card's relatives as the form has them, for the user to choose before they are saved. */
export function previewPatientRelations(
  db: Database,
  patientId: number,
  relations: readonly RelationInput[],
): InferredRelation[] {
  const before = new Map(liveRelationsOf(db, patientId).map(({ relative, type }) => [relative, type]));
  // Contacts have no card, so they take no part in the inference.
  const wanted = relations.flatMap(({ relatedPatientId, relationType }) =>
    relatedPatientId ? [[relatedPatientId, relationType] as const] : [],
  );
  const live = liveCards(db, [patientId, ...wanted.map(([relative]) => relative)]);
  // Deleted cards and the card itself drop out.
  const after = new Map(wanted.filter(([relative]) => live.has(relative) && relative !== patientId));
  // New relatives must be starting points too, as no stored relation leads to them yet. A deleted
  // card or too large a graph gives no proposals.
  const graph = live.has(patientId)
    ? loadRelationGraph(db, [patientId, ...before.keys(), ...after.keys()])
    : null;
  if (!graph) return [];
  replaceRelations(graph, patientId, after);

  const removed = [...before.keys()].filter((relative) => !after.has(relative));
  // Without this, a relative just taken out could come straight back as a proposal, for instance
  // as a sibling's parent.
  const blocked = new Set(removed.map((relative) => pairOf(patientId, relative)));
  // True for a relative who is new in the form or whose type differs from the stored one.
  const isChanged = (card: number) => after.has(card) && after.get(card) !== before.get(card);
  const proposals = inferFamilyRelations(graph, blocked);
  const named = liveCards(
    db,
    proposals.flatMap(({ a, b }) => [a, b]),
  );
  return proposals.map(({ a, b, type }) => {
    // First comes whom the user has just entered, else who has fewer relatives.
    const isTurned = isChanged(a) === isChanged(b) ? graph.get(b)!.size < graph.get(a)!.size : isChanged(b);
    const [patient, related] = isTurned ? [named.get(b)!, named.get(a)!] : [named.get(a)!, named.get(b)!];
    // Swapping the two cards also reverses the type, so the sentence stays true.
    const relationType = isTurned ? reverseRelation(type) : type;
    return { patientId: patient.id, relatedPatientId: related.id, relationType, patient, related };
  });
}

/**
 * Each tie is held under both cards, so the old ones must go from both sides; a leftover half
 * would still feed the inference.
 */
function replaceRelations(
  graph: RelationGraph,
  card: number,
  relatives: ReadonlyMap<number, RelationType>,
): void {
  for (const relative of graph.get(card)?.keys() ?? []) graph.get(relative)?.delete(card);
  graph.set(card, new Map());
  for (const [relative, type] of relatives) relate(graph, card, relative, type);
}

/**
 * Deleted and unknown ids are absent from the map, so `has` also tells whether a card is live.
 */
function liveCards(db: Database, ids: readonly number[]): Map<number, NamedCard> {
  const cards = db.all<NamedCard>`
    SELECT id, surname, maiden_name AS maidenName, name, CAST(matricule AS TEXT) AS matricule
    FROM patients WHERE deleted_at IS NULL AND id IN ${sql.list(ids)}`;
  return new Map(cards.map((card) => [card.id, card]));
}
