import { Anchor, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { codePages } from './pages.ts';

export function CnsCodesIndexesMenu() {
  const { t } = useTranslation();
  return (
    <SettingsPage>
      <Stack gap="lg" onKeyDown={moveFocus}>
        {codePages.map(({ path, title, about }) => (
          <div key={path}>
            <Anchor component={Link} to={path} fw={600}>
              {t(title.key, title.french)}
            </Anchor>
            <Text c="dimmed">{t(about.key, about.french)}</Text>
          </div>
        ))}
      </Stack>
    </SettingsPage>
  );
}
