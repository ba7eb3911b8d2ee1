/** How many hours, days and months each keep their newest backup. */
export type Retention = readonly [hours: number, days: number, months: number];

/** The lengths of "2026-12-26T17", "2026-12-26" and "2026-12". */
const periodLengths = [13, 10, 7];

/** Takes the backups newest first. Only periods that have a backup count, so a long holiday expires nothing. */
export function expiredBackups<Entry extends { createdAt: string }>(
  entries: readonly Entry[],
  retention: Retention,
): Entry[] {
  const kept = periodLengths.flatMap((length, index) => {
    const newestOf = new Map<string, Entry>();
    for (const entry of entries) {
      const period = entry.createdAt.slice(0, length);
      if (!newestOf.has(period)) newestOf.set(period, entry);
    }
    return [...newestOf.values()].slice(0, retention[index]);
  });
  return entries.filter((entry) => !kept.includes(entry));
}
