/*
 * Offers the interface languages in a menu and ticks the one that the installation reports. A
 * choice is only sent as the `set-lang` action: the component keeps no language of its own, so the
 * tick moves once the installation names the new one.
 */
import { ActionIcon, Menu } from '@mantine/core';
import { IconCheck, IconLanguage } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { useInstallation } from './context.ts';
import { languageChoices } from './languages.ts';

/** For everybody, also for those who may not open the settings. */
export function LanguageMenu() {
  const { t } = useTranslation();
  const { lang } = useInstallation();
  const setLang = useAction('set-lang');
  // Names the button for screen readers and as a tooltip, since it shows nothing but an icon.
  const label = t('interfacePage.language', 'Langue');
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <ActionIcon aria-label={label} title={label}>
          <IconLanguage size={18} />
        </ActionIcon>
      </Menu.Target>
      <Menu.Dropdown>
        {languageChoices.map(({ value, label: name }) => (
          <Menu.Item
            key={value}
            lang={value}
            rightSection={value === lang && <IconCheck size={16} />}
            onClick={() => setLang.mutate({ lang: value })}
          >
            {name}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
