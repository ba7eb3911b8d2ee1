/*
 * Reads the usage log back, as a page of summaries with totals or as one entry with its texts.
 * Pages come from the index files, a single entry from a scan of its day's whole entries. Both
 * readers flush the queued writes first, so they see what was logged just before. Lines are only
 * ever appended, so an id can occur more than once, and the readers merge its lines.
 */
import type { AiLogApplied, AiLogEntry, AiLogPage, AiLogSummary, AiLogTotal } from '#shared/ai/usage-log.ts';
import { localDay } from '#shared/dates.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { compareText } from '#shared/text.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { roundedPrice } from '../prices/cost.ts';
import { flushUsageLog, KEEP_DAYS, linesOf, loggedDays } from './log-files.ts';

/**
 * Checks the form only: "2024-1-5" fails, "2024-99-99" passes and finds no file. The day becomes
 * part of a file name, so no other characters may get through.
 */
const isDayName = (day: unknown): day is string => typeof day === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(day);

/** A page of a day's summaries, newest first, with the sums of its day and month. */
export async function readLogPage(
  doctor: DoctorCode,
  asked: { day?: string | null; offset?: number; limit?: number },
): Promise<AiLogPage> {
  await flushUsageLog();
  const days = await loggedDays(doctor);
  const day = isDayName(asked.day) ? asked.day : (days[0] ?? localDay());
  const offset = Math.max(0, Math.trunc(asked.offset || 0));
  // A missing limit, 0 or NaN gives 50; 500 becomes 200, and -3 becomes 1.
  const limit = Math.min(200, Math.max(1, Math.trunc(asked.limit || 50)));
  const entries = (await readDayIndex(doctor, day)).sort((a, b) => compareText(b.at, a.at));
  // Leaves out the shown day, whose entries are already read and would otherwise count twice in
  // the month.
  const others = days.filter((each) => each !== day && each.slice(0, 7) === day.slice(0, 7));
  const ofMonth = await Promise.all(others.map((each) => readDayIndex(doctor, each)));
  return {
    day,
    days,
    entries: entries.slice(offset, offset + limit),
    total: entries.length,
    totals: { day: totalOf(entries), month: totalOf([...entries, ...ofMonth.flat()]) },
    keepDays: KEEP_DAYS,
  };
}

/** An entry with all its texts, or null. */
export async function readLogEntry(
  doctor: DoctorCode,
  { day, id }: { day: string; id: string },
): Promise<AiLogEntry | null> {
  if (!isDayName(day) || id.length >= 200) return null;
  await flushUsageLog();
  // Looking for the quoted id in the raw line saves parsing the long lines of other entries. A hit
  // may still come from another field, so the parsed id is compared as well.
  const quoted = JSON.stringify(id);
  let entry: AiLogEntry | null = null;
  let applied: AiLogApplied | undefined;
  for await (const line of linesOf(doctor, day, 'entries')) {
    if (!line.includes(quoted)) continue;
    const { type, ...found } = asObject(parseJson(line));
    if (found.id !== id) continue;
    if (type === 'applied') applied = found.applied as AiLogApplied;
    else if (type === 'entry' && Number(found.ms) >= (entry?.ms ?? 0)) entry = found as unknown as AiLogEntry;
  }
  // An "applied" line without its entry gives null. Of several, the last one counts.
  return entry && { ...entry, ...(applied && { applied }) };
}

/** One summary for each entry: what ended has replaced what began. */
async function readDayIndex(doctor: DoctorCode, day: string): Promise<AiLogSummary[]> {
  const byId = new Map<string, AiLogSummary>();
  for await (const line of linesOf(doctor, day, 'index')) {
    const summary = parseJson(line) as AiLogSummary | undefined;
    // The longer `ms` wins, and at a tie the later line: a session logged with 0 when it opened is
    // replaced by its end with 1,800,000. Lines that don't parse are skipped.
    if (summary && summary.ms >= (byId.get(summary.id)?.ms ?? 0)) byId.set(summary.id, summary);
  }
  return [...byId.values()];
}

/**
 * Entries without usage count as requests with no tokens. One inexact price makes the total
 * approximate.
 */
const totalOf = (entries: AiLogSummary[]): AiLogTotal => ({
  requests: entries.length,
  input: entries.reduce((sum, { usage }) => sum + (usage?.input ?? 0), 0),
  output: entries.reduce((sum, { usage }) => sum + (usage?.output ?? 0), 0),
  price: roundedPrice(entries.reduce((sum, { price }) => sum + price, 0)),
  approx: entries.some(({ priceExact }) => !priceExact),
});
