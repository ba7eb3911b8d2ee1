/*
 * Puts the Regibox sections on one settings page and works out once whether they may be edited.
 */
import { Navigate } from 'react-router';
import { usePermission } from '../shell/context.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { RegiboxCollectionSettings } from './collection-settings.tsx';
import { RegiboxLaunchSettings } from './launch-settings.tsx';
import { RegiboxSetupSection } from './setup-section.tsx';
import { RegiboxTypeRules } from './type-rules.tsx';

export function RegiboxSettingsPage() {
  // Without this permission the page still shows. The first three sections get the flag, and the
  // help section takes none because it changes no settings.
  const readOnly = !usePermission('settings.access');
  return (
    <SettingsPage>
      <RegiboxCollectionSettings readOnly={readOnly} />
      <RegiboxLaunchSettings readOnly={readOnly} />
      <RegiboxTypeRules readOnly={readOnly} />
      <RegiboxSetupSection />
    </SettingsPage>
  );
}

/** The page has two addresses, and one place in the settings. */
export const RegiboxRedirect = () => <Navigate to="/practice/regibox" replace />;
