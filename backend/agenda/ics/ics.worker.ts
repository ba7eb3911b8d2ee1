import { DAY_MINUTES, instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { serveTasks } from '../../core/worker.ts';
import { readingConnection } from '../../db/reading.ts';
import { parseIcsEvents } from './events.ts';
import { buildIcsNameMatcher, type NamedCard } from './name-matcher.ts';

export interface MatchedEvent {
  uid: string | null;
  title: string;
  start: string;
  end: string | null;
  patientIds: number[];
}

/** Runs in a worker, because a feed holds years of events and the matcher reads every card. */
export const icsTasks = serveTasks({
  /** Returns null for a text that can't be parsed. */
  eventsOfDay(file: string, text: string, day: string): MatchedEvent[] | null {
    const events = readDay(text, day);
    if (!events?.length) return events && [];
    const match = buildIcsNameMatcher(
      readingConnection(file).all<NamedCard>`
        SELECT id, surname, name, maiden_name FROM patients WHERE deleted_at IS NULL`,
    );
    return events.map(({ uid, summary, start, end }) => ({
      uid,
      title: summary,
      start: start.toISOString(),
      end: end?.toJSON() ?? null,
      patientIds: match(summary).map(({ id }) => id),
    }));
  },
});

function readDay(text: string, day: string) {
  try {
    return parseIcsEvents(text, new Date(instantAt(day, 0)), new Date(instantAt(day, DAY_MINUTES)));
  } catch {
    return null;
  }
}
