import { Select, Stack, useMantineColorScheme } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Language } from '#shared/languages.ts';
import { useAction } from '../ui/data.ts';
import { PageFrame } from '../ui/page-frame.tsx';
import { useInstallation } from './context.ts';
import { languageChoices } from './languages.ts';

export function InterfaceSettingsPage() {
  const { t } = useTranslation();
  const { lang } = useInstallation();
  const setLang = useAction('set-lang');
  const { colorScheme, setColorScheme } = useMantineColorScheme();
  return (
    <PageFrame width="form">
      <Stack maw="20rem">
        <Select
          label={t('frame.language', 'Langue')}
          data={languageChoices}
          value={lang}
          allowDeselect={false}
          onChange={(value) => value && setLang.mutate({ lang: value as Language })}
        />
        <Select
          label={t('frame.appearance', 'Apparence')}
          data={[
            { value: 'light', label: t('frame.light', 'Claire') },
            { value: 'dark', label: t('frame.dark', 'Sombre') },
          ]}
          value={colorScheme}
          allowDeselect={false}
          onChange={(value) => setColorScheme(value === 'dark' ? 'dark' : 'light')}
        />
      </Stack>
    </PageFrame>
  );
}
