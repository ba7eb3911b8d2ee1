import { isRelationType, type RelationType, reverseRelation } from '#shared/patients/relations.ts';
import type { Database } from '../../core/database.ts';

/** For each card the cards related to it, with what they are to it. */
export type RelationGraph = Map<number, Map<number, RelationType>>;

/** Two cards that their family implies are related: `b`, the higher id, is the `type` of `a`. */
export interface Proposal {
  a: number;
  b: number;
  type: RelationType;
}

/** A larger graph is a data error, not a family. */
const MOST_CARDS = 300;
const MOST_PARENTS = 2;

export const pairOf = (one: number, other: number): string =>
  one < other ? `${one}-${other}` : `${other}-${one}`;

/** The relations that follow from those of the graph: the children of one parent are siblings, and so on. */
export function inferFamilyRelations(graph: RelationGraph, blocked: ReadonlySet<string>): Proposal[] {
  /** Null for a pair that the family would relate in two ways: nothing is said of it. */
  const found = new Map<string, Proposal | null>();
  const propose = (of: number, relative: number, type: RelationType) => {
    const pair = pairOf(of, relative);
    if (of === relative || graph.get(of)?.has(relative) || blocked.has(pair)) return;
    const proposal =
      of < relative ? { a: of, b: relative, type } : { a: relative, b: of, type: reverseRelation(type) };
    const known = found.get(pair);
    if (known === undefined) found.set(pair, proposal);
    else if (known?.type !== proposal.type) found.set(pair, null);
  };
  const relativesOf = (card: number, wanted: RelationType) =>
    [...(graph.get(card) ?? [])].flatMap(([relative, type]) => (type === wanted ? relative : []));

  for (const card of graph.keys()) {
    const [children, siblings, parents] = (['child', 'sibling', 'parent'] as const).map((type) =>
      relativesOf(card, type),
    ) as [number[], number[], number[]];
    for (const child of children) {
      for (const other of children) if (child < other) propose(child, other, 'sibling');
      for (const parent of parents) propose(child, parent, 'grandparent');
      for (const sibling of siblings) propose(child, sibling, 'uncle_aunt');
    }
    for (const one of siblings) {
      for (const other of siblings) {
        const mayShare = areCompatible(relativesOf(one, 'parent'), relativesOf(other, 'parent'));
        if (one < other && mayShare) propose(one, other, 'sibling');
      }
    }
  }

  for (const card of graph.keys()) {
    const known = relativesOf(card, 'parent');
    const ofSiblings = relativesOf(card, 'sibling').map((sibling) => relativesOf(sibling, 'parent'));
    const parents = new Set(ofSiblings.flat());
    const fit =
      known.length < MOST_PARENTS &&
      parents.size <= MOST_PARENTS &&
      known.every((parent) => parents.has(parent)) &&
      ofSiblings.every((one) => ofSiblings.every((other) => areCompatible(one, other)));
    if (fit) for (const parent of parents) if (!known.includes(parent)) propose(card, parent, 'parent');
  }
  return [...found.values()].filter((proposal) => proposal !== null);
}

/** Two children may have the same parents unless those that are known are all different. */
const areCompatible = (one: readonly number[], other: readonly number[]): boolean =>
  !one.length || !other.length || one.some((parent) => other.includes(parent));

/** Every live card that is related to the first ones, through any number of others. Nothing when they are too many. */
export function loadRelationGraph(db: Database, seeds: Iterable<number>): RelationGraph | null {
  const graph: RelationGraph = new Map();
  const cards = new Set(seeds);
  // The set grows while it is walked.
  for (const card of cards) {
    if (cards.size > MOST_CARDS) return null;
    if (!graph.has(card)) graph.set(card, new Map());
    for (const { relative, type } of liveRelationsOf(db, card)) {
      if (!isRelationType(type)) continue;
      relate(graph, card, relative, type);
      cards.add(relative);
    }
  }
  return graph;
}

export function relate(graph: RelationGraph, card: number, relative: number, type: RelationType): void {
  for (const each of [card, relative]) if (!graph.has(each)) graph.set(each, new Map());
  graph.get(card)?.set(relative, type);
  graph.get(relative)?.set(card, reverseRelation(type));
}

/** The live cards related to one, whichever of the two holds the row, with what they are to it. */
export function liveRelationsOf(db: Database, card: number): { relative: number; type: string }[] {
  return db.all<{ relative: number; type: string; isOwn: number }>`
    SELECT iif(patient_id = ${card}, related_patient_id, patient_id) AS relative, relation_type AS type,
      patient_id = ${card} AS isOwn
    FROM patient_relations
    JOIN patients AS owner ON owner.id = patient_id AND owner.deleted_at IS NULL
    JOIN patients AS related ON related.id = related_patient_id AND related.deleted_at IS NULL
    WHERE patient_id = ${card} OR related_patient_id = ${card} ORDER BY patient_relations.id`.map(
    ({ relative, type, isOwn }) => ({ relative, type: isOwn ? type : reverseRelation(type) }),
  );
}
