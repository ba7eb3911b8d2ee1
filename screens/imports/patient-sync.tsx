/*
 * Shows the link with the other program from which patients are taken over: whether it is paused,
 * how the last synchronisation ended, and what still waits for a decision. One answer from the
 * server feeds the whole section, and two actions start from it. One synchronises at once; the
 * other prepares a review of the waiting persons and then opens the page where they are decided.
 */
import { Anchor, Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link, useNavigate } from 'react-router';
import { printedMoment } from '#shared/dates.ts';
import { externalSystems } from '#shared/external-systems.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { reviewPath } from './lists/kinds.ts';
import { askToReplace } from './lists/replace-list.ts';

/** The program with which the doctor also works, and from which patients come every hour. */
export function PatientSync() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // Undefined until the answer is there, and empty when there is nothing to show; both end in the
  // same early return below.
  const sync = useAnswer('get-patient-sync', {}).data;
  const run = useAction('synchronise-patients');
  // The review can be refused. The error then goes to `askToReplace`, whose callback starts the
  // same action again, this time with what it may replace. The handler can refer to `review`
  // although it stands inside its definition, because it runs only after a later click.
  const review = useAction('review-waiting-persons', {
    onSuccess: () => navigate(reviewPath),
    onError: (error) => askToReplace(error, (replaces) => review.mutate({ replaces })),
  });
  // Has to stay below all the hooks, whose number and order must be the same in each render.
  if (!sync) return null;
  const { last, isPaused } = sync;
  // The answer carries only the code of the program; the name that people know is looked up here
  // and put into the title.
  const { name } = externalSystems[sync.name];
  return (
    <Section title={t('patientSync.title', 'Patients de {{name}}', { name })}>
      <Text>
        {isPaused
          ? t(
              'patientSync.paused',
              'Un import a été annulé : les patients ne sont plus repris. Enregistrez de nouveau les réglages pour recommencer.',
            )
          : t(
              'patientSync.about',
              'Toutes les heures, Vuzo ajoute les nouveaux patients et complète les fiches. Il ne remplace rien.',
            )}{' '}
        <Anchor component={Link} to="/settings/system" underline="always">
          {t('patientSync.settings', 'Réglages')}
        </Anchor>
      </Text>
      {last && (
        <Text c={last.error ? 'red' : 'dimmed'}>
          {`${printedMoment(last.at)} — `}
          {last.error
            ? t('patientSync.lastFailed', 'La synchronisation a échoué : {{reason}}', { reason: last.reason })
            : t('patientSync.lastResult', 'Créés : {{created}} · Modifiés : {{updated}}', { ...last })}
        </Text>
      )}
      <Group>
        <Button variant="default" loading={run.isPending} onClick={() => run.mutate({})}>
          {t('patientSync.run', 'Synchroniser maintenant')}
        </Button>
        {last && last.open > 0 && (
          <Button variant="default" loading={review.isPending} onClick={() => review.mutate({})}>
            {t('patientSync.review', 'À décider : {{count}}', { count: last.open })}
          </Button>
        )}
      </Group>
    </Section>
  );
}
