/*
 * Draws the header button that switches between light and dark through Mantine's colour scheme.
 */
import { ActionIcon, Tooltip, useMantineColorScheme } from '@mantine/core';
import { IconMoon, IconSun } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';

export function ColorSchemeToggle() {
  const { t } = useTranslation();
  const { colorScheme, toggleColorScheme } = useMantineColorScheme();
  const label = t('frame.toggleColorScheme', 'Clair ou sombre');
  // Shows the current scheme, not the one a click leads to. Mantine's 'auto' gets the sun as well.
  const Scheme = colorScheme === 'dark' ? IconMoon : IconSun;
  return (
    <Tooltip label={label}>
      <ActionIcon aria-label={label} data-demo="color-scheme" onClick={toggleColorScheme}>
        <Scheme size={18} />
      </ActionIcon>
    </Tooltip>
  );
}
