import { canonicalJson } from '#shared/json.ts';
import { FollowUp, mayHaveArrived } from '../../core/calls/if-lost.ts';
import type { DoctorData } from '../../core/database.ts';

/** Whoever tries again does so at once. Later, something like it may be somebody else's. */
const REPEATED_WITHIN_MS = 600_000;

/** What was there before each attempt whose answer was lost, by what it sent. */
const lost = new Map<string, { before: ReadonlySet<number>; at: number }>();

/**
 * Creates a row of a kind for which the service takes no request key. After a lost answer, the next attempt takes the
 * row that has appeared since. `listAlike` returns the rows that could be it.
 */
export async function createWithoutKey<Row extends { id: number }>(
  { doctor }: DoctorData,
  sent: object,
  { listAlike, create }: { listAlike(): Promise<Row[]>; create(ifLost: FollowUp): Promise<Row> },
): Promise<Row> {
  const attempt = canonicalJson([doctor, sent]);
  const alike = await listAlike();
  const earlier = lost.get(attempt);
  const isRepeated = earlier && Date.now() - earlier.at < REPEATED_WITHIN_MS;
  const before = isRepeated ? earlier.before : new Set(alike.map(({ id }) => id));
  const found = alike.find(({ id }) => !before.has(id));
  try {
    const row = found ?? (await create(new FollowUp()));
    lost.delete(attempt);
    return row;
  } catch (error) {
    if (mayHaveArrived(error)) lost.set(attempt, { before, at: Date.now() });
    throw error;
  }
}
