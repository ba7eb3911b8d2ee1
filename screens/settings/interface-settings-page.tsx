/*
 * Gathers the choices about language, look and start-up, grouped by whether they apply to this
 * computer or to the account. The page itself only decides which groups appear; the components
 * below read their own value and save it with their own action. Without `settings.access` the
 * language and the colour scheme are all that remains, and sections added by other features are
 * hidden too.
 */
import { Select, Switch, Text, useMantineColorScheme } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Language } from '#shared/languages.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useInstallation, usePages } from '../shell/context.ts';
import { Slots } from '../shell/extensions.tsx';
import { languageChoices } from '../shell/languages.ts';
import { canAccess } from '../shell/page.ts';
import { type MainPage, mainPages, useMainPage } from '../shell/pages/main-page.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { interfaceSections } from './extension-points.ts';
import { RailSettings } from './rail-settings.tsx';

/** Every choice is saved at once. Language and appearance are open to everybody. */
export function InterfaceSettingsPage() {
  const { t } = useTranslation();
  const look = useAnswer('get-navbar-personalization', {});
  // One check covers both places below, so the account section and the extensions follow the same
  // right as the computer's own options.
  const mayChangeSettings = canAccess({ needs: 'settings.access' }, useInstallation());
  return (
    <SettingsPage>
      <Section title={t('interfacePage.thisComputer', 'Sur cet ordinateur')}>
        <LanguageAndScheme />
        {mayChangeSettings && <ThisComputer />}
      </Section>
      {mayChangeSettings && (
        <>
          <Section title={t('interfacePage.thisAccount', 'Dans ce compte, sur tous les postes')}>
            <MainPageChoice />
            <Answered by={look}>{(record) => <RailSettings look={record} />}</Answered>
            <ErrorReportsChoice />
          </Section>
          <Slots point={interfaceSections} props={{}} />
        </>
      )}
    </SettingsPage>
  );
}

function LanguageAndScheme() {
  const { t } = useTranslation();
  const { lang } = useInstallation();
  const setLang = useAction('set-lang');
  // The colour scheme is handled by Mantine, whereas the language goes through an action and comes
  // back from the installation context.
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

/**
 * Mounted only for users who may change settings, so its questions aren't asked for anybody else.
 */
function ThisComputer() {
  const { t } = useTranslation();
  const { isFull } = useInstallation();
  const setIsFull = useAction('set-is-full');
  // Until the answer arrives the switch below shows off. It is disabled while a change is being
  // saved, which prevents overlapping changes.
  const openAtLogin = useAnswer('get-open-at-login', {});
  // The hint about the key appears only for the answer `file`; a pending answer or another kind
  // shows nothing.
  const secureStorage = useAnswer('get-secure-storage-kind', {});
  const setOpenAtLogin = useAction('set-open-at-login');
  return (
    <>
      <Select
        label={t('interfacePage.edition', 'Vuzo sert surtout à')}
        data={[
          { value: 'full', label: t('interfacePage.records', 'Tenir les dossiers des patients') },
          { value: 'billing', label: t('interfacePage.billing', 'Faire les factures') },
        ]}
        value={isFull ? 'full' : 'billing'}
        allowDeselect={false}
        onChange={(value) => setIsFull.mutate({ isFull: value === 'full' })}
      />
      <Switch
        label={t('interfacePage.openAtLogin', 'Ouvrir Vuzo quand l’ordinateur démarre')}
        checked={openAtLogin.data ?? false}
        disabled={setOpenAtLogin.isPending}
        onChange={(event) => setOpenAtLogin.mutate({ value: event.currentTarget.checked })}
      />
      {secureStorage.data === 'file' && (
        <Text c="dimmed" size="sm">
          {t(
            'interfacePage.keyInFile',
            'Cet ordinateur n’a pas de trousseau de clés. La clé qui protège les mots de passe retenus et les certificats est donc gardée dans un fichier que seul votre compte peut lire.',
          )}
        </Text>
      )}
    </>
  );
}

/**
 * Offers the start pages that this installation really has.
 */
function MainPageChoice() {
  const { t } = useTranslation();
  const pages = usePages();
  const main = useMainPage();
  const save = useAction('save-main-page');
  // `mainPages` maps a stored value to a path. A path without a page in `usePages` yields an empty
  // array, which `flatMap` drops, so three entries with one page absent leave two options.
  const offered = Object.entries(mainPages).flatMap(([value, path]) => {
    const page = pages.find((each) => each.path === path);
    return page ? { value, label: t(page.title.key, page.title.french) } : [];
  });
  // With one page or none there is nothing to choose. The check comes after the hooks, which must
  // run in the same order at each render.
  if (offered.length < 2) return null;
  return (
    <Select
      label={t('interfacePage.mainPage', 'Première page')}
      data={offered}
      value={main ?? null}
      allowDeselect={false}
      onChange={(value) => save.mutate({ value: value as MainPage })}
    />
  );
}

/**
 * Lets the account allow or stop error reports.
 */
function ErrorReportsChoice() {
  const { t } = useTranslation();
  const allowed = useAnswer('get-error-reports', {});
  const save = useAction('save-error-reports');
  // Anything but a boolean hides the switch, so it doesn't show a state that isn't known yet.
  if (typeof allowed.data !== 'boolean') return null;
  return (
    <Switch
      label={t('interfacePage.errorReports', 'Signaler les pannes de Vuzo à son éditeur')}
      description={t(
        'interfacePage.errorReportsHint',
        'Sans aucune donnée de patients : l’endroit de la panne dans le programme et l’état de l’ordinateur.',
      )}
      checked={allowed.data}
      disabled={save.isPending}
      onChange={(event) => save.mutate({ value: event.currentTarget.checked })}
    />
  );
}
