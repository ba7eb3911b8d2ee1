import { groupBy } from '#shared/group-by.ts';
import { choiceFor, type ListAnswers, type ListPerson, type ListRow } from '#shared/imports/lists/person.ts';
import { joinPersons } from './join-persons.ts';
import { matchRank } from './match-rank.ts';

/** What the run does with one person of a list. */
export type ListDecision =
  | { index: number; person: ListPerson; action: 'update'; patientId: number; rank: number }
  | { index: number; person: ListPerson; action: 'create' | 'skip' | 'unplaced' };
type Update = Extract<ListDecision, { action: 'update' }>;

const PART = 200;
/** Of a card that is certain or that the user has chosen. */
export const BEST_RANK = 10;

/** Joins what the review proposes with what the user has chosen, in parts that are JSON. */
export function decideList(rows: readonly ListRow[], answers: ListAnswers): string[] {
  return inParts(rows.flatMap((row) => decisionsFor(row, answers)));
}

/** Also settles who gets a card that several persons claim. */
export function inParts(claims: readonly ListDecision[]): string[] {
  const decisions = settleClaims(claims);
  return Array.from({ length: Math.ceil(decisions.length / PART) }, (_, part) =>
    JSON.stringify(decisions.slice(part * PART, (part + 1) * PART)),
  );
}

/** Whoever is still in question is left out. */
function decisionsFor(row: ListRow, answers: ListAnswers): ListDecision[] {
  const { index, status, patient, candidates = [] } = row;
  if (status === 'unchanged' || status === 'removed') return [];
  const choice = choiceFor(row, answers);
  const typed = answers.emails[index]?.split(/[,;\s]+/).filter(Boolean);
  const person = typed ? { ...row.person, emails: typed, emailFixes: [] } : row.person;
  if (choice === 'skip') return [{ index, person, action: 'skip' }];
  if (status === 'update')
    return [{ index, person, action: 'update', patientId: patient!.id, rank: BEST_RANK }];
  if (status === 'unmatched' || choice === 'create') return [{ index, person, action: 'create' }];
  const chosen = candidates.filter(({ id }) => choice === 'all' || choice === `patient:${id}`);
  if (!chosen.length) return [{ index, person, action: 'skip' }];
  return chosen.map(({ id, matchedBy, emails: own = person.emails }) => ({
    index,
    person: typed ? person : { ...person, emails: own },
    action: 'update',
    patientId: id,
    rank: choice === 'all' ? matchRank(matchedBy) : BEST_RANK,
  }));
}

/** Of several persons with one card, those with the best reasons get it, together: else they would undo each other. */
function settleClaims(decisions: readonly ListDecision[]): ListDecision[] {
  const isUpdate = (decision: ListDecision): decision is Update => decision.action === 'update';
  const byCard = groupBy(decisions.filter(isUpdate), ({ patientId }) => patientId);
  const winners = new Map(
    [...byCard.values()].map((claims) => {
      const best = Math.max(...claims.map(({ rank }) => rank));
      return [claims[0]!, claims.filter(({ rank }) => rank === best)];
    }),
  );
  const placed = new Set([...winners.values()].flat().map(({ index }) => index));
  const unplaced = new Set<number>();
  return decisions.flatMap((decision): ListDecision[] => {
    if (!isUpdate(decision)) return [decision];
    const { index, person } = decision;
    const won = winners.get(decision);
    const written: ListDecision[] = won
      ? [
          {
            ...won[0]!,
            person: joinPersons(won.map((claim) => claim.person) as [ListPerson, ...ListPerson[]]),
          },
        ]
      : [];
    if (placed.has(index) || unplaced.has(index)) return written;
    unplaced.add(index);
    return [...written, { index, person, action: 'unplaced' }];
  });
}
