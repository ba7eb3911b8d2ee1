/*
 * Compares Doctena's persons with a doctor's cards, and turns decisions made elsewhere into parts
 * that can be written. The review lets the shared Doctena rules find the card, then adds what the
 * list pages show: candidates, changes and whether the person was deleted. Decisions skip that
 * search, but claims that are not settled are ranked, so that several persons who want one card
 * can be told apart. Both paths choose the e-mail addresses for a card by emailsForPatient.
 */
import { emailsForPatient } from '#shared/imports/doctena/card-emails.ts';
import { PatientMatchIndex } from '#shared/imports/doctena/patients.ts';
import type { DoctenaPerson } from '#shared/imports/doctena/persons.ts';
import { reviewDoctena } from '#shared/imports/doctena/review.ts';
import type { ListRow, ListRules } from '#shared/imports/lists/person.ts';
import { listChanges } from './changes.ts';
import { BEST_RANK, inParts, type ListDecision } from './decide-list.ts';
import type { DoctenaDecision } from './doctena-operations.ts';
import { type ListCards, shownCard } from './list-cards.ts';
import { matchRank } from './match-rank.ts';
import { asCard } from './review-list.ts';

/** A review like that of any list, by rules that know how people book: for children, and with misspelt addresses. */
export function reviewDoctenaList(
  { byId, index: cards }: ListCards,
  persons: readonly DoctenaPerson[],
  rules: ListRules,
): ListRow[] {
  // The index comes back with the rows because emailsForPatient needs it again for candidates and
  // matches.
  const { rows, index } = reviewDoctena(
    persons,
    [...byId.values()],
    rules.known === 'emails' ? 'email' : 'all',
  );
  const isFree = (matricule: string) => !cards.holdersOf(matricule).length;
  // Deleted cards are missing from byId, so the shared review cannot find them and reports such a
  // person as unmatched. This second search tells them from new people, and takes nothing less
  // than the verdict "same".
  const wasRemoved = (person: DoctenaPerson) =>
    cards.matchesOf(asCard(person)).some(({ verdict, card }) => verdict === 'same' && card.isRemoved);
  return rows.map(({ index: at, person, found }): ListRow => {
    if (found.kind === 'unmatched')
      return { index: at, person, status: wasRemoved(person) ? 'removed' : 'unmatched' };
    if (found.kind === 'conflict')
      return {
        index: at,
        person,
        status: 'conflict',
        suggested: found.suggested,
        candidates: found.candidates.map(({ patient, matchedBy }) => ({
          ...shownCard(byId.get(patient.id)!),
          matchedBy,
          emails: emailsForPatient(patient, person, index),
        })),
      };
    const { patient } = found.match;
    const card = byId.get(patient.id)!;
    const own = { ...person, emails: emailsForPatient(patient, person, index) };
    const changes = listChanges(card, own, rules, isFree);
    const status = changes.length ? 'update' : 'unchanged';
    return { index: at, person: own, status, patient: shownCard(card), changes };
  });
}

/** What another workstation has decided by its own review. */
export function decideDoctena(
  { byId }: ListCards,
  decisions: readonly DoctenaDecision[],
  { creates }: ListRules,
): string[] {
  const index = new PatientMatchIndex([...byId.values()]);
  return inParts(
    decisions.map(({ action, patientId, person, claim, index: at }): ListDecision => {
      // Where the rules create nobody, this falls through, and the next condition turns the
      // decision into a skip.
      if (action === 'create' && creates) return { index: at, person, action };
      const card = patientId && byId.get(patientId);
      if (action !== 'update' || !patientId) return { index: at, person, action: 'skip' };
      // An id without a card counts as settled too, since there is no card to choose addresses by.
      // It stays an update with the best rank.
      const isSettled = claim === 'certain' || claim === 'chosen' || !card;
      const emails = isSettled ? person.emails : emailsForPatient(card, person, index);
      const rank = isSettled ? BEST_RANK : matchRank(claim);
      return { index: at, person: { ...person, emails }, action, patientId, rank };
    }),
  );
}
