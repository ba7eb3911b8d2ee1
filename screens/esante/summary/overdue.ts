import { addMonths, localDay, parseMoment } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { useInstallation, usePermission } from '../../shell/context.ts';

/** A summary is to be renewed after so long. */
export const OVERDUE_MONTHS = 6;

/** How many summaries were sent so long ago that they should be renewed. */
export function useOverdueSummaries(): number {
  const isAllowed = usePermission('patients.profile');
  const enabled = isAllowed && useInstallation().doctor !== null;
  const { data = [] } = useAnswer('get-adult-patient-summaries', {}, { enabled });
  const limit = addMonths(localDay(), -OVERDUE_MONTHS);
  return data.filter(({ sent_to_esante_at: sent }) => {
    const moment = parseMoment(sent);
    return moment && localDay(moment) <= limit;
  }).length;
}
