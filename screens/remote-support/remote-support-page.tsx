/*
 * Chooses from one status answer between the settings panel, wrapped in the macOS gate, and a note
 * that remote support isn't configured. Gate and panel get the same answer, so they can't
 * contradict each other.
 */
import { useTranslation } from 'react-i18next';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { MacPermissionsGate } from './mac-permissions-gate.tsx';
import { RemoteDesktopSettingsPanel } from './settings-panel.tsx';
import { useRemoteSupport } from './use-remote-support.ts';

export function RemoteSupportPage() {
  const { t } = useTranslation();
  const status = useRemoteSupport();
  // `isSetUp` is tested first, so nobody is asked for macOS permissions on a computer without the
  // configuration.
  return (
    <SettingsPage>
      <Answered by={status}>
        {(answer) =>
          answer.isSetUp ? (
            <MacPermissionsGate permissions={answer.permissions} isEnabled={answer.config.enabled}>
              <RemoteDesktopSettingsPanel status={answer} />
            </MacPermissionsGate>
          ) : (
            <Empty>
              {t('remoteDesktop.notSetUp', 'L’assistance à distance n’est pas configurée sur ce poste.')}
            </Empty>
          )
        }
      </Answered>
    </SettingsPage>
  );
}
