import { addDays } from '../dates.ts';
import { type Cents, cents } from '../money.ts';
import type { HealthNetConfig } from './config.ts';
import type { HealthNetFile, HealthNetMemo, HealthNetMemoLine, OrdonnanceRecord } from './records.ts';
import { firstSessionProblem, type SessionProblem } from './sessions.ts';

export type MemoStatus =
  | 'deleted'
  | 'classed'
  /** Other memos have taken its contested lines over. */
  | 'rebilled'
  | 'billedPatient'
  /** For the CNS: waiting for a billing file, then where that file stands. */
  | 'ready'
  | 'queued'
  | 'sent'
  | 'contested'
  | 'accepted'
  /** For the patient alone. */
  | 'unpaid'
  | 'paid';

export interface MemoState {
  state: MemoStatus;
  /** What the patient owes on this memo, paid or not. */
  due: Cents;
  /** It is owed and not paid yet. */
  isCollectable: boolean;
  /** The first day that a payment may carry. */
  payableFrom: string;
  /** A billing file carries it that the CNS hasn't rejected. */
  isBilled: boolean;
  /** It can be changed and deleted: its billing file, if any, hasn't begun to leave. */
  isEditable: boolean;
  /** The CNS has answered its billing file, but says nothing of this memo: it may still do so, or have lost it. */
  isPassedOver: boolean;
  /** The lines of which the CNS has paid less than was asked. */
  contested: HealthNetMemoLine[];
}

/** The file is the memo's last one: it counts only while it carries the memo. */
export function memoState(memo: HealthNetMemo, lastFile: HealthNetFile | undefined): MemoState {
  const file = lastFile?.id === memo.fileId ? lastFile : undefined;
  const due = patientDue(memo);
  const contested = isAnswered(memo, file) ? contestedLines(memo) : [];
  const isBilled = !!file && file.state !== 'rejected';
  const isSettled = memo.rebilled || memo.billedPatient || memo.classed || !!memo.deletedAt;
  const state = statusOf(memo, file, contested.length > 0);
  return {
    state,
    due,
    isCollectable: due > 0 && !memo.paidAt && !memo.deletedAt && !memo.classed,
    payableFrom: lastDayOf(memo),
    isBilled,
    isEditable: !isSettled && (!isBilled || ['waiting', 'stopped'].includes(file.upload)),
    isPassedOver: state === 'sent' && file?.state === 'replied',
    contested,
  };
}

/**
 * Whether the CNS has answered a memo: a reply may name only some of its file's memos. A single line that it passes over
 * in an answered memo counts as unpaid, or nobody would ask for it.
 */
export const isAnswered = (memo: HealthNetMemo, file: HealthNetFile | undefined): boolean =>
  file?.state === 'replied' && cnsLines(memo).some(({ paid }) => paid !== null);

function statusOf(memo: HealthNetMemo, file: HealthNetFile | undefined, isContested: boolean): MemoStatus {
  if (memo.deletedAt) return 'deleted';
  if (memo.classed) return 'classed';
  if (memo.rebilled) return 'rebilled';
  if (memo.billedPatient) return 'billedPatient';
  if (memo.mode !== 'TP') return memo.paidAt ? 'paid' : 'unpaid';
  if (!file || file.state === 'rejected') return 'ready';
  if (!isAnswered(memo, file)) return file.state === 'queued' ? 'queued' : 'sent';
  return isContested ? 'contested' : 'accepted';
}

/** The lines billed to the CNS. */
export const cnsLines = ({ lines }: Pick<HealthNetMemo, 'lines'>): HealthNetMemoLine[] =>
  lines.filter(({ isIndemnity }) => !isIndemnity);

export const contestedLines = (memo: HealthNetMemo): HealthNetMemoLine[] =>
  cnsLines(memo).filter(({ paid, net }) => cents(paid ?? 0) < cents(net));

export const sumOf = (lines: readonly HealthNetMemoLine[], amount: 'brut' | 'net' | 'part' | 'paid'): Cents =>
  lines.reduce((sum, line) => sum + cents(line[amount] ?? 0), 0);

/**
 * A memo that bills lines to the CNS again leaves the patient's part with the first one, so that it is due, paid and
 * reported once.
 */
export function patientDue({ mode, rebillOf, lines }: HealthNetMemo): Cents {
  if (mode === 'TP') return rebillOf ? 0 : sumOf(lines, 'part');
  return sumOf(lines, mode === 'PD' ? 'brut' : 'part');
}

/** The day of the memo's last line. */
export const lastDayOf = ({ lines, date }: HealthNetMemo): string =>
  lines
    .map((line) => line.date)
    .toSorted()
    .at(-1) ?? date;

/** The rate, the title and the order of the sessions can change after the memo was written. */
export function memoProblem(
  memo: HealthNetMemo,
  coursesOfPatient: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): SessionProblem | null {
  const course = coursesOfPatient.find(({ id }) => id === memo.ordonnanceId);
  const sessionIds = memo.lines.map(({ sessionId }) => sessionId);
  const sessions = course?.sessions.filter(({ id }) => sessionIds.includes(id)) ?? [];
  if (!course || memo.mode !== 'TP' || memo.deletedAt || !sessions.length) return null;
  return firstSessionProblem(course, sessions, coursesOfPatient, today, config);
}

/** How long the patient has before each reminder, and before the court. */
const REMINDER_DAYS = 30;

/** The reminder that is due today: 1, 2, or 3 for the request to the court. */
export function dueReminder(memo: HealthNetMemo, file: HealthNetFile | undefined, today: string) {
  if (!memoState(memo, file).isCollectable || memo.tribunalAt) return null;
  const [level, since] = memo.rappel2At
    ? ([3, memo.rappel2At] as const)
    : memo.rappel1At
      ? ([2, memo.rappel1At] as const)
      : ([1, memo.date] as const);
  return addDays(since.slice(0, 10), REMINDER_DAYS) <= today ? level : null;
}
