import { addMonths, lastDayOfMonth, localDay, parseMoment } from '../dates.ts';
import { groupBy } from '../group-by.ts';
import type { HealthNetConfig } from './config.ts';
import { courseState } from './course-state.ts';
import { lastDayOf, memoProblem, memoState } from './memo-state.ts';
import type { HealthNetFile, HealthNetMemo, OrdonnanceRecord } from './records.ts';

/** The month that is billed on a day, such as "2026-11": the one before until its file is closed. */
export const billingPeriod = (
  today: string,
  { facClosingDay }: Pick<HealthNetConfig, 'facClosingDay'>,
): string => (Number(today.slice(8)) <= facClosingDay ? addMonths(today, -1) : today).slice(0, 7);

/** Why no billing file can leave this month. "pending": the CNS hasn't answered the last one. */
export function facRefusal(
  files: readonly Pick<HealthNetFile, 'kind' | 'state' | 'period' | 'sentAt'>[],
  today: string,
  config: HealthNetConfig,
): 'pending' | 'limit' | null {
  const period = billingPeriod(today, config);
  const billing = files.filter(({ kind, state }) => kind === 'FAC' && state !== 'rejected');
  if (billing.some((file) => file.period === period && file.state !== 'replied')) return 'pending';
  const sentOn = (moment: string | null) => localDay(parseMoment(moment) ?? new Date(0));
  const ofMonth = billing.filter(({ sentAt }) => sentOn(sentAt).startsWith(today.slice(0, 7)));
  return ofMonth.length >= config.facFilesPerMonth ? 'limit' : null;
}

/** The memos that the next billing file takes. */
export function readyMemos(
  memos: readonly HealthNetMemo[],
  fileOf: (memo: HealthNetMemo) => HealthNetFile | undefined,
  courses: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): HealthNetMemo[] {
  const end = lastDayOfMonth(billingPeriod(today, config));
  const coursesOf = groupBy(courses, ({ patientId }) => patientId);
  return memos.filter(
    (memo) =>
      memo.mode === 'TP' &&
      memoState(memo, fileOf(memo)).state === 'ready' &&
      lastDayOf(memo) <= end &&
      !memoProblem(memo, coursesOf.get(memo.patientId) ?? [], today, config),
  );
}

/** What asks for attention on the rail and above the lists. */
export interface HealthNetAlerts {
  /** Memos of which the CNS has paid less than was asked. */
  contested: number;
  /** Rejected billing files whose memos wait to be sent again. */
  rejected: number;
  /** The month's file can leave, or must be sent again. */
  sendAlert: boolean;
  /** The month's file could leave if the sessions had their memos. */
  billAlert: boolean;
  /** The billing files that don't go on until the user has decided something. */
  undecided: number[];
}

export function healthNetAlerts(
  memos: readonly HealthNetMemo[],
  files: readonly HealthNetFile[],
  courses: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): HealthNetAlerts {
  const byId = new Map(files.map((file) => [file.id, file]));
  const fileOf = ({ fileId }: HealthNetMemo) => byId.get(fileId ?? 0);
  const live = memos.filter(({ deletedAt }) => !deletedAt);
  const waiting = new Set(live.filter(({ fileId }) => !fileId).map(({ rejectedFileId }) => rejectedFileId));
  const rejected = files.filter(({ id, state }) => state === 'rejected' && waiting.has(id)).length;
  const end = lastDayOfMonth(billingPeriod(today, config));
  const mayLeave = !facRefusal(files, today, config);
  const isReady = mayLeave && readyMemos(live, fileOf, courses, today, config).length > 0;
  const isBillable = () =>
    courses.some((course) =>
      courseState(course, today, config).billable.some(
        ({ isIndemnity, date }) => !isIndemnity && date <= end,
      ),
    );
  return {
    contested: live.filter((memo) => memoState(memo, fileOf(memo)).state === 'contested').length,
    rejected,
    sendAlert: rejected > 0 || isReady,
    undecided: files.flatMap(({ id, upload }) => (['unknown', 'stopped'].includes(upload) ? id : [])),
    billAlert: mayLeave && !isReady && isBillable(),
  };
}
