/*
 * Shows the version from the installation context, followed by the update panel and the button for
 * the version history. It keeps no state and asks for nothing itself; the two imported components
 * bring their own behaviour.
 */
import { Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useInstallation } from '../shell/context.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { VersionHistoryButton } from '../updates/release-notes.tsx';
import { UpdatePanel } from '../updates/update-panel.tsx';

export function AboutPage() {
  const { t } = useTranslation();
  const { version } = useInstallation();
  return (
    <SettingsPage>
      <Section title="Vuzo">
        <Text>{t('aboutPage.version', 'Version {{version}}', { version })}</Text>
        <UpdatePanel />
        <Group>
          <VersionHistoryButton />
        </Group>
      </Section>
    </SettingsPage>
  );
}
