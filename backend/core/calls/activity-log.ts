import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { addDays } from '#shared/dates.ts';
import type { DoctorCode } from '../data/doctor-code.ts';
import { userDataFile } from '../data/installation.ts';
import type { Call } from '../operation.ts';
import { SerialQueue } from '../processes/queue.ts';

/** One action worth keeping: a line of the doctor's log of that day. */
export interface ActivityLogEntry {
  timestamp: string;
  category: string;
  action: string;
  userId: number | null;
  doctorCode: string;
  details: unknown;
}

const fileOf = (day: string, doctor: DoctorCode) => userDataFile('logs', doctor, day, 'log.txt');

/** Appends an entry. A failure is logged and never fails the action itself. */
export async function writeActivityLog(
  action: string,
  doctor: DoctorCode,
  userId: number | null,
  category: string,
  details: unknown = null,
): Promise<void> {
  const timestamp = new Date().toISOString();
  const entry: ActivityLogEntry = { timestamp, category, action, userId, doctorCode: doctor, details };
  try {
    await append(fileOf(timestamp.slice(0, 10), doctor), `${JSON.stringify(entry)}\n`);
  } catch (error) {
    console.error('Failed to write activity log', error);
  }
}

/** A whole practice logs hundreds of lines a second: those that come while the disk is busy go there in one piece. */
const waiting = new Map<string, { lines: string; written: Promise<void> }>();
const writes = new SerialQueue();

function append(file: string, line: string): Promise<void> {
  const batch = waiting.get(file);
  if (batch) {
    batch.lines += line;
    return batch.written;
  }
  const written = writes.run(file, async () => {
    const { lines } = waiting.get(file)!;
    waiting.delete(file);
    await mkdir(dirname(file), { recursive: true });
    await appendFile(file, lines, { mode: 0o600 });
  });
  waiting.set(file, { lines: line, written });
  return written;
}

/** Resolves once every entry so far is in its file. The dispatch waits for it before it answers a call. */
export const flushActivityLog = (): Promise<void> => writes.settled();

/** Logs what a call did. */
export function logActivity(
  { doctor, user }: Pick<Call, 'doctor' | 'user'>,
  category: string,
  action: string,
  details: unknown,
): void {
  void writeActivityLog(action, doctor, user?.userId ?? null, category, details);
}

/** One day's entries in the order of time. A damaged line is left out. */
export async function readActivityLog(day: string, doctor: DoctorCode): Promise<ActivityLogEntry[]> {
  let text: string;
  try {
    text = await readFile(fileOf(day, doctor), 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
  return text
    .split('\n')
    .flatMap((line) => parseLine(line.trim()))
    .sort((a, b) => (a.timestamp < b.timestamp ? -1 : a.timestamp > b.timestamp ? 1 : 0));
}

/** The entries of a day as this computer's calendar has it, newest first; days are filed in UTC. */
export async function activityOfDay(day: string, doctor: DoctorCode): Promise<ActivityLogEntry[]> {
  const start = new Date(`${day}T00:00:00`).toISOString();
  const end = new Date(`${addDays(day, 1)}T00:00:00`).toISOString();
  const filed = await Promise.all(
    [addDays(day, -1), day, addDays(day, 1)].map((near) => readActivityLog(near, doctor)),
  );
  return filed
    .flat()
    .filter(({ timestamp }) => timestamp >= start && timestamp < end)
    .reverse();
}

function parseLine(line: string): ActivityLogEntry[] {
  if (!line) return [];
  try {
    return [JSON.parse(line)];
  } catch {
    return [];
  }
}
