/*
 * Collects what to export (categories, period, attached files) and a password, then runs the
 * export. Each render gathers the choices into one options object, which goes both to the preview
 * in Summary and to the export request; the password goes to the latter alone. On submit the
 * passwords are checked here first, and then the mutation runs. Progress, failure and the finished
 * file are shown at the top of the form, and the preview is paused while the export runs.
 */
import { Alert, Checkbox, PasswordInput, Radio, SimpleGrid, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { EXCHANGE_PASSWORD_LENGTH, exchangeCategories, type PeriodMode } from '#shared/exchange.ts';
import { type InputOf, useAction, useAnswer } from '../data/operations.ts';
import { ExplainedError, refusalText } from '../data/refusals.ts';
import { formatSize } from '../ui/file-size.ts';
import { DateField } from '../ui/forms/date-field.tsx';
import { Form } from '../ui/forms/form.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered, Failed } from '../ui/pages/states.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { CountsTable } from './counts-table.tsx';
import { categoryNames, isCancelled, steps, timeInWords } from './words.ts';

export function ExportForm({ lastExportAt }: { lastExportAt: string | null }) {
  const { t } = useTranslation();
  const [mode, setMode] = useState<PeriodMode>('all');
  // Kept when another mode is chosen, so a return to the custom period finds the same days.
  // Meanwhile options leaves them out.
  const [days, setDays] = useState<{ from: string | null; to: string | null }>({ from: null, to: null });
  // A copy, typed as plain strings because that is what the checkbox group hands back. It starts
  // with all categories ticked.
  const [categories, setCategories] = useState<string[]>([...exchangeCategories]);
  const [includeFiles, setIncludeFiles] = useState(true);
  const [password, setPassword] = useState('');
  const [repeated, setRepeated] = useState('');
  // Holds a password problem found here as well as a failed export, so one place in the form shows
  // either.
  const [error, setError] = useState<Error | null>(null);
  // The variables of this mutation contain the password. A gcTime of 0 lets TanStack Query drop
  // the entry as soon as nothing observes it, instead of keeping it for the default time.
  const exported = useAction('export-package', {
    gcTime: 0,
    // A cancelled export is the user's own doing and is not shown as a failure.
    onError: (failure) => setError(isCancelled(failure) ? null : failure),
  });
  // Filtering the shared list, not the state, fixes the order of the categories. If the first box
  // is unticked and ticked again, it comes last in the state but first here, so Summary sees the
  // same selection as before. Outside the custom mode the spread of false adds nothing, and the
  // period is the mode alone.
  const options = {
    period: { mode, ...(mode === 'custom' && days) },
    categories: exchangeCategories.filter((category) => categories.includes(category)),
    includeFiles,
  };
  // At least one category is needed, and for a custom period at least one of its two days. This
  // both lets the form be submitted and decides whether Summary is mounted, so an incomplete
  // selection is not previewed.
  const isCountable = options.categories.length > 0 && (mode !== 'custom' || !!(days.from || days.to));

  async function send() {
    setError(null);
    // Forgets the last result, so that the green notice for an earlier file does not stand beside
    // a new error.
    exported.reset();
    // Either a text or false. The comparison comes first: two different entries that are both too
    // short are reported as a mismatch. A password of exactly EXCHANGE_PASSWORD_LENGTH characters
    // passes.
    const problem =
      password === repeated
        ? password.length < EXCHANGE_PASSWORD_LENGTH && refusalText('passwordTooShort')
        : t('dataExchange.passwordMismatch', 'Les mots de passe ne sont pas les mêmes.');
    if (problem) {
      setError(new ExplainedError(problem));
      return;
    }
    // onError has already dealt with the failure, so the empty catch just keeps the rejection from
    // reaching the form's submit handler.
    await exported.mutateAsync({ options, password }).catch(() => {});
  }

  // The answer can also come without a fileName; then no success notice appears.
  const done = exported.data && 'fileName' in exported.data ? exported.data : null;
  // Empty when there was no export yet, which disables the choice of changes since the last one
  // and alters its label.
  const lastExport = timeInWords(lastExportAt);
  return (
    <Form
      isPage
      guard={false}
      submit={t('dataExchange.exportButton', 'Exporter…')}
      isComplete={isCountable}
      isBusy={exported.isPending}
      onSubmit={send}
    >
      {exported.isPending && <WorkProgress work="data-exchange" steps={steps} />}
      {error && <Failed error={error} />}
      {done && (
        <Alert color="green" role="status">
          {t('dataExchange.exported', '{{name}} est prêt ({{size}}) : {{path}}', {
            name: done.fileName,
            size: formatSize(done.fileBytes),
            path: done.filePath,
          })}
        </Alert>
      )}
      <Section title={t('dataExchange.content', 'Contenu')}>
        <Checkbox.Group
          aria-label={t('dataExchange.content', 'Contenu')}
          value={categories}
          onChange={setCategories}
        >
          <SimpleGrid cols={{ base: 1, sm: 2 }} verticalSpacing="sm">
            {exchangeCategories.map((category) => (
              <Checkbox
                key={category}
                value={category}
                label={t(categoryNames[category].key, categoryNames[category].french)}
              />
            ))}
          </SimpleGrid>
        </Checkbox.Group>
        <Checkbox
          checked={includeFiles}
          label={t('dataExchange.withFiles', 'Joindre les fichiers des documents')}
          onChange={({ currentTarget }) => setIncludeFiles(currentTarget.checked)}
        />
      </Section>
      <Section title={t('dataExchange.period', 'Période')}>
        <Radio.Group
          aria-label={t('dataExchange.period', 'Période')}
          value={mode}
          onChange={(value) => setMode(value as PeriodMode)}
        >
          <SimpleGrid cols={1} verticalSpacing="sm">
            <Radio value="all" label={t('dataExchange.periodAll', 'Toutes les données')} />
            <Radio
              value="sinceLastExport"
              disabled={!lastExport}
              label={
                lastExport
                  ? t(
                      'dataExchange.periodSince',
                      'Seulement ce qui a changé depuis le dernier export ({{date}})',
                      {
                        date: lastExport,
                      },
                    )
                  : t(
                      'dataExchange.periodNever',
                      'Seulement ce qui a changé depuis le dernier export (aucun encore)',
                    )
              }
            />
            <Radio value="custom" label={t('dataExchange.periodCustom', 'Une période')} />
          </SimpleGrid>
        </Radio.Group>
        {mode === 'custom' && (
          <FormRow>
            <DateField
              means="last"
              label={t('dataExchange.from', 'Du')}
              value={days.from}
              onChange={(from) => setDays({ ...days, from })}
            />
            <DateField
              means="lastOrSoon"
              after={days.from ?? undefined}
              label={t('dataExchange.to', 'Au')}
              value={days.to}
              onChange={(to) => setDays({ ...days, to })}
            />
          </FormRow>
        )}
      </Section>
      <Section title={t('dataExchange.password', 'Mot de passe')}>
        <FormRow>
          <PasswordInput
            required
            name="password"
            autoComplete="new-password"
            label={t('dataExchange.password', 'Mot de passe')}
            value={password}
            onChange={({ currentTarget }) => setPassword(currentTarget.value)}
          />
          <PasswordInput
            required
            name="repeated"
            autoComplete="new-password"
            label={t('dataExchange.passwordAgain', 'Encore une fois')}
            value={repeated}
            onChange={({ currentTarget }) => setRepeated(currentTarget.value)}
          />
        </FormRow>
        <Text c="dimmed">
          {t(
            'dataExchange.passwordHint',
            'Au moins 12 caractères. Sans lui, personne ne peut plus ouvrir le fichier : notez-le, et transmettez-le par un autre chemin que le fichier.',
          )}
        </Text>
      </Section>
      {isCountable && <Summary options={options} isPaused={exported.isPending} />}
    </Form>
  );
}

/**
 * Asks what the chosen options would export and shows the counts. Its parent mounts it for
 * complete options alone, so it does not check them again.
 */
function Summary({
  options,
  isPaused,
}: {
  options: InputOf<'preview-export'>['options'];
  isPaused: boolean;
}) {
  const { t } = useTranslation();
  // The form builds a new options object at each render, so debouncing the object would restart
  // the delay with each letter of the password. As text, equal selections compare as equal. Three
  // boxes ticked within half a second lead to one request, for the last state; the first selection
  // is used at once.
  const [settled] = useDebouncedValue(JSON.stringify(options), 500);
  // With a staleTime of 0, returning to an earlier selection asks again, since the records may
  // have changed in between. During an export no new preview is requested.
  const summary = useAnswer(
    'preview-export',
    { options: JSON.parse(settled) },
    { enabled: !isPaused, staleTime: 0 },
  );
  // Each category has a single figure here, so it is wrapped into a counts array of one to match
  // the one column. Where files are missing, the wording about those still being restored takes
  // precedence as soon as there is one of them.
  return (
    <Section title={t('dataExchange.summary', 'Ce qui partira')}>
      <Answered by={summary}>
        {({ categoryCounts, filesCount, filesBytes, filesMissing, filesRestoring, sessionsToBill }) => (
          <>
            <CountsTable
              columns={[t('dataExchange.entries', 'Éléments')]}
              rows={categoryCounts.map(({ category, rows }) => ({ category, counts: [rows] }))}
            />
            <Text>
              {t('dataExchange.filesCount', 'Fichiers joints : {{number}} ({{size}})', {
                number: filesCount,
                size: formatSize(filesBytes),
              })}
            </Text>
            {filesMissing > 0 && (
              <Text c="dimmed">
                {filesRestoring > 0
                  ? t(
                      'dataExchange.filesRestoring',
                      'Fichiers encore à reprendre de la sauvegarde : {{number}}. Ils le seront avant l’export.',
                      { number: filesRestoring },
                    )
                  : t('dataExchange.filesMissing', 'Fichiers introuvables sur cet ordinateur : {{number}}', {
                      number: filesMissing,
                    })}
              </Text>
            )}
            {sessionsToBill > 0 && (
              <Alert color="yellow">
                {t(
                  'dataExchange.sessionsToBill',
                  'Séances HealthNet qui restent ici, et qui compteront ailleurs comme non faites : {{number}}. Facturez-les et envoyez leurs mémoires à la CNS avant d’exporter.',
                  { number: sessionsToBill },
                )}
              </Alert>
            )}
          </>
        )}
      </Answered>
    </Section>
  );
}
