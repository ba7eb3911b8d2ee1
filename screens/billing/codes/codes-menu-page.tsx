/*
 * Lists the pages registered under the `CODES_MENU` address as links with an optional description,
 * translated here because the registry holds only a key and its French text. The key handler sits
 * on the stack around the links, so it receives the key presses of every link.
 */
import { Anchor, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { usePageGroups } from '../../shell/pages/settings-pages.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { CODES_MENU } from './pages.ts';

export function CnsCodesIndexesMenu() {
  const { t } = useTranslation();
  const pages = usePageGroups(CODES_MENU).flatMap((group) => group.pages);
  return (
    <SettingsPage>
      <Stack gap="lg" onKeyDown={moveFocus}>
        {pages.map(({ path, title, about }) => (
          <div key={path}>
            <Anchor component={Link} to={path} fw={600}>
              {t(title.key, title.french)}
            </Anchor>
            {about && <Text c="dimmed">{t(about.key, about.french)}</Text>}
          </div>
        ))}
      </Stack>
    </SettingsPage>
  );
}
