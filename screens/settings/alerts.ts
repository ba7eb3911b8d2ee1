import { useInstallation } from '../shell/context.ts';
import { useExtensions } from '../shell/extensions.tsx';
import { type Alert, alerts } from './extension-points.ts';

const never = () => false;
const LAST = 100;

/** The alerts that the page shows now, with their counts. */
export function useActiveAlerts(): { alert: Alert; count: number }[] {
  // Calling hooks in a loop is safe here: the list of extensions never changes.
  return useExtensions(alerts)
    .toSorted((a, b) => (a.order ?? LAST) - (b.order ?? LAST))
    .map((alert) => {
      const { useIsShown = never } = alert;
      return { alert, count: alert.useCount(), isShown: useIsShown() };
    })
    .filter(({ count, isShown }) => count > 0 || isShown);
}

export const useAlertCount = (): number => useActiveAlerts().reduce((sum, { count }) => sum + count, 0);

/** An installation that keeps one doctor's database and connects to no server. */
export function useIsSingleDoctor(): boolean {
  const { isMulti, isClient } = useInstallation();
  return !isMulti && !isClient;
}
