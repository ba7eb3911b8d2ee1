/*
 * Gathers the settings of the interface in two sections: language and appearance for this
 * computer, first page and rail for the account. There is no save button, as each field sends its
 * own action or sets its value on change. The rail settings wait for the saved look, while the
 * other fields appear without it.
 */
import { Select, Stack, useMantineColorScheme } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Language } from '#shared/languages.ts';
import { useAction, useAnswer } from '../ui/data.ts';
import { PageFrame } from '../ui/page-frame.tsx';
import { Section } from '../ui/section.tsx';
import { Answered } from '../ui/states.tsx';
import { useInstallation, usePages } from './context.ts';
import { languageChoices } from './languages.ts';
import { type MainPage, mainPages } from './main-page.tsx';
import { RailSettings } from './rail-settings.tsx';

/** Every choice is kept as soon as it is made. */
export function InterfaceSettingsPage() {
  const { t } = useTranslation();
  const look = useAnswer('get-navbar-personalization', {});
  return (
    <PageFrame width="form">
      <Stack gap="xl">
        <Section title={t('interfacePage.thisComputer', 'Sur cet ordinateur')}>
          <ThisComputer />
        </Section>
        <Section title={t('interfacePage.thisAccount', 'Dans ce compte, sur tous les postes')}>
          <MainPageChoice />
          <Answered by={look}>{(record) => <RailSettings look={record} />}</Answered>
        </Section>
      </Stack>
    </PageFrame>
  );
}

function ThisComputer() {
  // The language shown comes from the installation and not from local state, so the field follows
  // what is stored. allowDeselect keeps both fields from being emptied; the check for a value is
  // still needed because the type of onChange allows null.
  const { t } = useTranslation();
  const { lang } = useInstallation();
  const setLang = useAction('set-lang');
  const { colorScheme, setColorScheme } = useMantineColorScheme();
  return (
    <>
      <Select
        label={t('interfacePage.language', 'Langue')}
        data={languageChoices}
        value={lang}
        allowDeselect={false}
        onChange={(value) => value && setLang.mutate({ lang: value as Language })}
      />
      <Select
        label={t('interfacePage.appearance', 'Apparence')}
        data={[
          { value: 'light', label: t('interfacePage.light', 'Claire') },
          { value: 'dark', label: t('interfacePage.dark', 'Sombre') },
        ]}
        value={colorScheme}
        allowDeselect={false}
        onChange={(value) => setColorScheme(value === 'dark' ? 'dark' : 'light')}
      />
    </>
  );
}

function MainPageChoice() {
  const { t } = useTranslation();
  const pages = usePages();
  const chosen = useAnswer('get-main-page', {});
  const save = useAction('save-main-page');
  // Only pages that exist in this window's list can be chosen, labelled with their own titles.
  // Without a page at '/calendar', for instance, the calendar choice drops out.
  const offered = Object.entries(mainPages).flatMap(([value, path]) => {
    const page = pages.find((each) => each.path === path);
    return page ? { value, label: t(page.title.key, page.title.french) } : [];
  });
  // With a single page left there is nothing to choose.
  if (offered.length < 2) return null;
  // This field can be emptied. That saves null, and MainPage then falls back to 'dossier' in the
  // full edition and 'invoice' otherwise.
  return (
    <Select
      label={t('interfacePage.mainPage', 'Première page')}
      data={offered}
      value={chosen.data ?? null}
      onChange={(value) => save.mutate({ value: value as MainPage | null })}
    />
  );
}
