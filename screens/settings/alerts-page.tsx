/*
 * Renders the active alerts in the order `useActiveAlerts` gives them, or a short message when
 * there are none.
 */
import { useTranslation } from 'react-i18next';
import { SlotContent, useExtensions } from '../shell/extensions.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Empty } from '../ui/pages/states.tsx';
import { useActiveAlerts } from './alerts.ts';
import { alerts } from './extension-points.ts';

/** Everything that needs the user's attention, one section for each. */
export function AlertsPage() {
  const { t } = useTranslation();
  // The index in the full list serves as key, so a section keeps its identity when another appears
  // or goes.
  const all = useExtensions(alerts);
  const active = useActiveAlerts();
  return (
    <SettingsPage>
      {active.map(({ alert }) => (
        <SlotContent key={all.indexOf(alert)} slot={alert} props={{}} />
      ))}
      {active.length === 0 && <Empty>{t('alerts.none', 'Rien ne demande votre attention.')}</Empty>}
    </SettingsPage>
  );
}
