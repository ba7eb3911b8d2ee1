import {
  isTakenByItself,
  type ListChoices,
  type ListPerson,
  type ListRow,
  type ListRules,
} from '#shared/imports/lists/person.ts';
import { joinPersons } from './join-persons.ts';

/** What the run does with one person of a list. */
export type ListDecision =
  | { index: number; person: ListPerson; action: 'update'; patientId: number }
  | { index: number; person: ListPerson; action: 'create' | 'skip' };

const PART = 200;

/** Joins what the review proposes with what the user has chosen. Whoever is still in question is left out. */
export function decideList(rows: readonly ListRow[], rules: ListRules, choices: ListChoices): string[] {
  const decisions = rows.flatMap((row): ListDecision[] => {
    const { index, person, status, patient, candidates = [] } = row;
    const choice = choices[index] ?? (isTakenByItself(row, rules) ? 'take' : 'skip');
    if (status === 'unchanged' || status === 'removed') return [];
    if (choice === 'skip') return [{ index, person, action: 'skip' }];
    if (status === 'update') return [{ index, person, action: 'update', patientId: patient!.id }];
    if (status === 'unmatched' || choice === 'create') return [{ index, person, action: 'create' }];
    const chosen = candidates.filter(({ id }) => choice === 'all' || choice === `patient:${id}`);
    if (!chosen.length) return [{ index, person, action: 'skip' }];
    return chosen.map(({ id }) => ({ index, person, action: 'update', patientId: id }));
  });
  const joined = joinUpdates(decisions);
  return Array.from({ length: Math.ceil(joined.length / PART) }, (_, part) =>
    JSON.stringify(joined.slice(part * PART, (part + 1) * PART)),
  );
}

/** Several persons may have been given one card: written one after the other, they would undo each other. */
function joinUpdates(decisions: readonly ListDecision[]): ListDecision[] {
  const byCard = new Map<number, ListDecision>();
  return decisions.filter((decision) => {
    if (decision.action !== 'update') return true;
    const first = byCard.get(decision.patientId);
    if (first) first.person = joinPersons([first.person, decision.person]);
    else byCard.set(decision.patientId, decision);
    return !first;
  });
}
