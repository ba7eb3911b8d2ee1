/*
 * Shows one of three things: a notice that messaging isn't set up, a short form asking for the
 * language, or the messaging site itself. An installation without a doctor has its own query and
 * its own action behind the form, and `isStart` carries that distinction through the components
 * and into the requests. While the site is shown, events from the back end can lead the user to
 * another page of the application.
 */
import { Box, Button, Select, Text, TextInput, useComputedColorScheme } from '@mantine/core';
import { IconArrowBackUp } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate, useSearchParams } from 'react-router';
import { type Language, languages } from '#shared/languages.ts';
import { spokenLanguages } from '#shared/spoken-languages.ts';
import { onBackEndEvent } from '../data/bridge.ts';
import { useAction, useAnswer, useRequest } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { Form } from '../ui/forms/form.tsx';
import { useFields } from '../ui/forms/use-fields.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { PageSite } from '../ui/pages/page-site.tsx';
import { Answered, type QueryState } from '../ui/pages/states.tsx';
import { SEEN } from './unread.ts';

/** The doctors' messaging service, by which the maker's support answers too. It also opens before there is a doctor. */
export function AssistancePage() {
  const { t } = useTranslation();
  // Decides which of the two queries below is enabled. The other stays idle, so `state` must be
  // taken from the matching one.
  const isStart = !useInstallation().doctor;
  const register = useSearchParams()[0].get('register') === '1';
  // Ends the hint that `useMessagingBadge` gives to an installation without doctors: its badge of
  // 1 needs this mark to be absent.
  useEffect(() => localStorage.setItem(SEEN, '1'), []);
  const doctors = useAnswer('get-messaging-state', {}, { enabled: !isStart });
  const start = useAnswer('get-messaging-start', {}, { enabled: isStart });
  // `isRegistered` is optional because the answer for an installation without a doctor need not
  // carry it.
  const state: QueryState<{ isSetUp: boolean; isRegistered?: boolean; language: string | null }> = isStart
    ? start
    : doctors;
  return (
    <SettingsPage>
      <Answered by={state}>
        {({ isSetUp, isRegistered, language }) => {
          if (!isSetUp)
            return (
              <Text>
                {t(
                  'messaging.notSetUp',
                  'Tessaly, la messagerie des médecins, n’est pas configuré sur cet ordinateur.',
                )}
              </Text>
            );
          // The form appears only if all three are missing. With `?register=1` the site opens at
          // once, even when no language is known yet.
          if (!register && !isRegistered && !language) return <Introduction isStart={isStart} />;
          return <Website {...{ isStart, register }} />;
        }}
      </Answered>
    </SettingsPage>
  );
}

function Introduction({ isStart }: { isStart: boolean }) {
  const { t } = useTranslation();
  // Both cases share these fields. Without a doctor the name is asked and sent too; otherwise only
  // the language is sent and `name` stays unused. The form doesn't navigate: the page moves on to
  // the site once its answer holds a language.
  const [{ name, lang }, field, change] = useFields({ name: '', lang: '' });
  const keep = useAction('set-messaging-language');
  const introduce = useAction('introduce-to-messaging');
  return (
    <Box maw="24rem">
      <Form
        submit={t('assistancePage.continue', 'Continuer')}
        onSubmit={() =>
          isStart ? introduce.mutateAsync({ name, language: lang }) : keep.mutateAsync({ lang })
        }
      >
        {isStart && (
          <TextInput
            required
            autoFocus
            label={t('assistancePage.namePrompt', 'Comment vous appelez-vous ?')}
            placeholder={t('assistancePage.namePlaceholder', 'Votre nom')}
            {...field('name')}
          />
        )}
        <Select
          required
          searchable
          autoFocus={!isStart}
          label={t('assistancePage.selectLanguagePrompt', 'Dans quelle langue écrivez-vous ?')}
          placeholder={t('assistancePage.languagePlaceholder', 'Choisir une langue')}
          data={spokenLanguages.map(withOwnName)}
          value={lang || null}
          onChange={(lang) => change({ lang: lang ?? '' })}
        />
      </Form>
    </Box>
  );
}

/** "French · français": who doesn't read English finds his language too. */
function withOwnName({ value, label }: (typeof spokenLanguages)[0]) {
  // With `fallback: 'none'` an unknown language gives undefined instead of its code, and the label
  // then stands alone. It also stands alone when both names are equal, so English isn't written
  // twice.
  const own = new Intl.DisplayNames(value, { type: 'language', fallback: 'none' }).of(value);
  return { value, label: own && own !== label ? `${label} · ${own}` : label };
}

function Website({ isStart, register }: { isStart: boolean; register: boolean }) {
  const { t, i18n } = useTranslation();
  const request = useRequest();
  const navigate = useNavigate();
  const colorScheme = useComputedColorScheme();
  // Only an exact match with a supported language counts; anything else becomes French.
  const language = languages.find((each) => each === i18n.language) ?? ('fr' satisfies Language);
  const goBack = useAction('return-to-anonymous-messaging');
  const { offersReturn = false } = useAnswer('get-messaging-view', {}).data ?? {};
  const [opened] = useState({ language, colorScheme });
  useEffect(() => {
    if (opened.language === language && opened.colorScheme === colorScheme) return;
    request('follow-in-messaging', { isStart, language, colorScheme }).catch(() => {});
  }, [language, colorScheme]);
  useEffect(
    () =>
      onBackEndEvent('messaging-navigate', (asked) => {
        // The base address only makes a bare path parseable. Just the path and the `help`
        // parameter are used: `/misc?help=a/b/2` leads to `/misc` with section `a`, subsection `b`
        // and step 2.
        const { pathname, searchParams } = new URL(String(asked), 'http://page');
        const [sectionSlug, subsectionSlug, step] = searchParams.get('help')?.split('/') ?? [];
        // A missing or non-numeric step becomes 0, the first one.
        const helpArticle = { sectionSlug, subsectionSlug, stepIndex: Number(step) || 0 };
        // An article needs both slugs. With `help=a` alone the page opens without any state.
        void navigate(pathname, { state: sectionSlug && subsectionSlug ? { helpArticle } : undefined });
      }),
    [],
  );
  return (
    <PageSite
      name="messaging"
      title="Tessaly"
      open={() => request('open-messaging', { isStart, register, language, colorScheme })}
    >
      {offersReturn && (
        <Button
          variant="default"
          leftSection={<IconArrowBackUp size={16} />}
          loading={goBack.isPending}
          onClick={() => goBack.mutate({ isStart })}
        >
          {t('messaging.backToAnonymous', 'Revenir à la session anonyme')}
        </Button>
      )}
    </PageSite>
  );
}
