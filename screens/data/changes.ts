import type { Query, QueryClient } from '@tanstack/react-query';
import type { Change } from '#backend/core/events.ts';
import { Refusal } from './bridge.ts';

/** An operation that reads a kind of change. */
export interface Reader {
  name: string;
  /** Its answer can hold data of other doctors than the one it was asked for. */
  spansDoctors: boolean;
}

/** Whether a change can alter the answer that is cached under a key: `[operation, input, doctor]`. */
export function touches(
  { doctor, scope }: Change,
  readers: readonly Reader[],
  key: readonly unknown[],
): boolean {
  const [name, input, asked] = key as [string, Record<string, unknown>, string | null];
  const reader = readers.find((each) => each.name === name);
  if (!reader) return false;
  // Another doctor's ids say nothing about this one's, so the scope doesn't apply.
  if (doctor && asked && doctor !== asked) return reader.spansDoctors;
  const { from, to, ...fields }: Record<string, unknown> = { ...scope };
  if (isAfter(from, input.to) || isAfter(input.from, to)) return false;
  return Object.entries(fields).every(([field, value]) => (input[field] ?? value) === value);
}

/** False unless both are instants. */
const isAfter = (one: unknown, other: unknown) => Date.parse(String(one)) > Date.parse(String(other));

const PAUSE_MS = 100;

/** The queries that are being refetched, and whether another change has come since that began. */
const refetching = new Map<Query, boolean>();

/**
 * The cache options of an answer that a page may open with although it is stale, because it asks for what is new at
 * once. A window keeps it for a working day. Not for a record, whose allergies of this morning would show for a moment.
 */
export const keptWhileStale = { gcTime: 12 * 3_600_000, meta: { isKeptWhileStale: true } };

/** The same for a list of patients' data: who has lost the right to it must not go on seeing it. */
export const keptWhileAllowed = {
  ...keptWhileStale,
  meta: { ...keptWhileStale.meta, isDroppedIfRefused: true },
};

/**
 * At the open account, the window asks for the new password over its page, which stays with what was typed in it. After an
 * outage, every list stays.
 */
export function dropRefused(
  error: unknown,
  query: Query<unknown, unknown>,
  openAccount?: string | null,
): void {
  if (isLockedOut(error) && query.meta?.isDroppedIfRefused && query.queryKey[2] !== openAccount)
    query.setState({ data: undefined });
}
/** Whether the person at this screen may not read something, which only people can change. */
export const isLockedOut = (error: unknown): boolean =>
  error instanceof Refusal && lockedOut.includes(error.code);
const lockedOut = [
  'permission_denied',
  'missing_user_password',
  'invalid_user_password',
  'missing_token',
  'invalid_token',
];

/**
 * Refetches the matching answers that are on screen, and drops the others so that no form starts from stale data.
 * A burst of changes costs one request at a time for each answer, plus one at its end.
 */
export function invalidate(
  client: QueryClient,
  predicate: (query: Query) => boolean,
  /** False if people's rights have changed: then nobody may see for a moment what he no longer may. */
  isKept = true,
): void {
  const isDropped = (query: Query) => !(isKept && query.meta?.isKeptWhileStale) && predicate(query);
  client.removeQueries({ predicate: isDropped, type: 'inactive', fetchStatus: 'idle' });
  for (const query of client.getQueryCache().findAll({ predicate })) {
    const isUnderWay = refetching.has(query);
    refetching.set(query, true);
    query.invalidate();
    if (!isUnderWay) void refetchUntilCurrent(client, query);
  }
}

async function refetchUntilCurrent(client: QueryClient, query: Query): Promise<void> {
  while (refetching.get(query)) {
    // A request that left before the change may bring the old answer.
    if (query.state.fetchStatus === 'fetching') await query.promise?.catch(() => {});
    refetching.set(query, false);
    const started = performance.now();
    await client.invalidateQueries({ predicate: (each) => each === query });
    // A slow answer gets a longer pause, which leaves the back end time for others.
    const pause = refetching.get(query) ? Math.max(PAUSE_MS, performance.now() - started) : PAUSE_MS;
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
  refetching.delete(query);
}
