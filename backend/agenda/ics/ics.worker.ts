import { DAY_MINUTES, instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { serveTasks } from '../../core/processes/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { type IcsEvent, parseIcsEvents } from './events.ts';
import { buildIcsNameMatcher, type NamedCard } from './name-matcher.ts';

/** Runs in a worker, because a feed holds years of events and the matcher reads every card. */
export const icsTasks = serveTasks({
  /** Returns the events from one day to another, or null for a text that can't be parsed. */
  readEvents(text: string, first: string, last: string): IcsEvent[] | null {
    try {
      return parseIcsEvents(text, new Date(instantAt(first, 0)), new Date(instantAt(last, DAY_MINUTES)));
    } catch {
      return null;
    }
  },
  /** Returns the ids of the cards that each title names. */
  findPatients(file: string, titles: readonly string[]): number[][] {
    const match = buildIcsNameMatcher(
      readingConnection(file).all<NamedCard>`
        SELECT id, surname, name, maiden_name FROM patients WHERE deleted_at IS NULL`,
    );
    return titles.map((title) => match(title).map(({ id }) => id));
  },
});
