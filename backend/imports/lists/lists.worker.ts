/*
 * Compares a list of persons with the cards in a doctor's database and turns the resulting rows
 * into decisions. The persons come from a staged file or, for the two Doctena tasks, straight from
 * the caller. No rows are kept between tasks: deciding repeats the comparison and applies the
 * answers to the new rows.
 */
import { utcMoment } from '#shared/dates.ts';
import type { DoctenaPerson } from '#shared/imports/doctena/persons.ts';
import { type ListAnswers, type ListRow, type ListRules, rulesOf } from '#shared/imports/lists/person.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { encodeJson, serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { realNumberOf } from './changes.ts';
import { decideList } from './decide-list.ts';
import type { DoctenaDecision } from './doctena-operations.ts';
import { decideDoctena, reviewDoctenaList } from './doctena-review.ts';
import { readListCards } from './list-cards.ts';
import { reviewList } from './review-list.ts';
import { readStagedList, stagedText } from './staged-list.ts';

function review(database: string, file: string, given?: ListRules) {
  const { persons, ...list } = readStagedList(file);
  const rules = given ?? rulesOf(list.kind);
  // Taken before the cards are read, so an edit made during the comparison is later than seenAt
  // and can't pass for one already seen.
  const seenAt = utcMoment();
  const cards = readListCards(readingConnection(database));
  const rows =
    list.kind === 'doctena'
      ? reviewDoctenaList(cards, persons as DoctenaPerson[], rules)
      : reviewList(cards, persons, rules, { asksByPhone: list.kind === 'perfactive' });
  return { ...list, rules, rows, seenAt };
}

/** Runs in a worker, because these compare whole lists with every card. */
export const listTasks = serveTasks({
  review: (database: string, list: string, rules?: ListRules) => encodeJson(review(database, list, rules)),
  /** The decisions in parts, as JSON: the main thread reads one part after the other. */
  decide: (database: string, list: string, answers: ListAnswers): string[] =>
    decideList(review(database, list, answers.rules).rows, answers),
  /** For nobody who watches: whoever must be asked about goes into a list of his own. */
  synchronise(database: string, list: string, waiting: string, rules: ListRules) {
    const { rows, ...head } = review(database, list, rules);
    // An unmatched person with a real number isn't open and is decided at once; without one,
    // somebody must be asked. A conflict is open either way.
    const isOpen = ({ status, person }: ListRow) =>
      status === 'conflict' || (status === 'unmatched' && !realNumberOf(person));
    const persons = rows.filter(isOpen).map(({ person }) => person);
    // The waiting list keeps the head of the original, but its leftOut counts start empty. It is
    // written even when nobody is open.
    writeFileAtomic(waiting, stagedText({ ...head, leftOut: {}, persons }));
    const certain = rows.filter((row) => !isOpen(row));
    // Of ten rows with three open, seven are decided here by the rules alone, and open is 3.
    return { parts: decideList(certain, { rules, choices: {}, emails: {} }), open: persons.length };
  },
  reviewDoctena(database: string, persons: readonly DoctenaPerson[], rules: ListRules) {
    const rows = reviewDoctenaList(readListCards(readingConnection(database)), persons, rules);
    const living = rows.filter(({ status }) => status !== 'removed');
    return encodeJson({ ok: true, scope: rules.known === 'emails' ? 'email' : 'all', rows: living });
  },
  decideDoctena: (database: string, decisions: readonly DoctenaDecision[], rules: ListRules) =>
    decideDoctena(readListCards(readingConnection(database)), decisions, rules),
});
