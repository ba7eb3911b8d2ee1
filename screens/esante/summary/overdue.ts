import { addMonths, localDay } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { useInstallation, usePermission } from '../../shell/context.ts';

/** A summary is to be renewed after so long. */
export const OVERDUE_MONTHS = 6;

/** How many summaries were sent so long ago that they should be renewed. */
export function useOverdueSummaries(): number {
  const isAllowed = usePermission('patients.profile');
  const enabled = isAllowed && useInstallation().doctor !== null;
  const day = addMonths(localDay(), -OVERDUE_MONTHS);
  return useAnswer('count-summaries-sent-until', { day }, { enabled }).data ?? 0;
}
