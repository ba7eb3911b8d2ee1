import { usePermission } from '../shell/context.ts';
import { SettingsPage } from '../ui/layouts.tsx';
import { RegiboxCollectionSettings } from './collection-settings.tsx';
import { RegiboxLaunchSettings } from './launch-settings.tsx';
import { RegiboxSetupSection } from './setup-section.tsx';
import { RegiboxTypeRules } from './type-rules.tsx';

export function RegiboxSettingsPage() {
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
