/*
 * Asks for confirmation of a reviewed import and then starts it. The question is put together from
 * the review: its mode, its invoice count and the number of people still undecided. Only a yes
 * runs the action, and the id it answers with goes into the query of the address, in place of the
 * parameters that were there.
 */
import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { useAction } from '../data/operations.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { MainAction } from '../ui/pages/main-action.tsx';
import type { Review } from './names.ts';

/** Starts the import as it was reviewed. */
export function RunButton({ review }: { review: Review }) {
  const { t } = useTranslation();
  const [, setQuery] = useSearchParams();
  const run = useAction('run-import', { onSuccess: (id) => setQuery({ run: id }) });
  // With 0 the paragraph about undecided people is left out; with 3 it appears and gives the 3.
  const { open } = review.people;
  // Replacing removes what the doctor already has, so this one flag adds the bold warning, changes
  // the label of the yes button and stops the question from counting as harmless.
  const isReplacing = review.request.mode === 'replace';
  async function start() {
    // In replace mode the invoice count picks the warning: with 0 invoices it says that the
    // existing ones are deleted without new ones coming.
    const question = {
      title: t('imports.startTitle', 'Importer maintenant ?'),
      message: (
        <>
          {isReplacing && (
            <Text fw={600}>
              {review.survey.counts.invoices
                ? t(
                    'imports.startReplacing',
                    'Tous les dossiers et toutes les factures de ce médecin dans Vuzo sont remplacés.',
                  )
                : t(
                    'imports.startWithoutInvoices',
                    'Tous les dossiers de ce médecin dans Vuzo sont remplacés, et toutes ses factures supprimées : cet import n’en apporte pas.',
                  )}
            </Text>
          )}
          {open > 0 && (
            <Text>
              {t(
                'imports.startOpen',
                'Personnes pour qui rien n’est décidé, et qui ne sont pas importées : {{count}}.',
                {
                  count: open,
                },
              )}
            </Text>
          )}
          <Text>
            {t('imports.startHint', 'On peut travailler pendant l’import, et l’annuler plus tard.')}
          </Text>
        </>
      ),
      yes: isReplacing ? t('imports.replace', 'Tout remplacer') : t('imports.run', 'Importer'),
      isHarmless: !isReplacing,
    };
    // Only the review's id is sent, not the choices shown. Without a yes nothing has happened yet.
    if (await confirm(question)) run.mutate({ review: review.id });
  }
  // The button is off when nobody would be imported: 12 left out of 12, and also 0 of 0.
  return (
    <MainAction>
      <Button disabled={review.people.all === review.people.leave} loading={run.isPending} onClick={start}>
        {t('imports.run', 'Importer')}
      </Button>
    </MainAction>
  );
}
