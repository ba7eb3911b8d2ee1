import { type ListChoices, type ListRules, rulesOf } from '#shared/imports/lists/person.ts';
import { encodeJson, serveTasks } from '../../core/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { decideList } from './decide-list.ts';
import { readListCards } from './list-cards.ts';
import { reviewList } from './review-list.ts';
import { readStagedList } from './staged-list.ts';

function review(database: string, file: string, given?: ListRules) {
  const { persons, ...list } = readStagedList(file);
  const rules = given ?? rulesOf(list.kind);
  const cards = readListCards(readingConnection(database));
  const rows = reviewList(cards, persons, rules, { asksByPhone: list.kind === 'perfactive' });
  return { ...list, rules, rows };
}

/** Runs in a worker, because these compare whole lists with every card. */
export const listTasks = serveTasks({
  review: (database: string, list: string, rules?: ListRules) => encodeJson(review(database, list, rules)),
  /** The decisions in parts, as JSON: the main thread reads one part after the other. */
  decide: (database: string, list: string, rules: ListRules, choices: ListChoices): string[] =>
    decideList(review(database, list, rules).rows, rules, choices),
});
