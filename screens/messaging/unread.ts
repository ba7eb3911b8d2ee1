import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';

/** Set once the page was opened on this computer. */
export const SEEN = 'tessaly_lure_seen';

/** The unread messages. Who has no doctor yet is pointed to the page until he has seen it once. */
export function useMessagingBadge(): number {
  const { doctor, doctors } = useInstallation();
  const own = useAnswer('count-messaging-unread', {}, { enabled: Boolean(doctor) });
  const start = useAnswer('get-messaging-start', {}, { enabled: !doctor });
  if (doctor) return own.data ?? 0;
  const { unread = 0, isSetUp = false } = start.data ?? {};
  const isNew = isSetUp && !doctors.length && localStorage.getItem(SEEN) !== '1';
  return unread || (isNew ? 1 : 0);
}
