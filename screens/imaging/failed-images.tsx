/*
 * Lists images that could not be filed, group by group, and lets the user retry or delete a whole
 * group. The section vanishes when there is nothing to decide. Both actions name a group by its
 * source and name, and deletion goes through a confirmation first.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { explainImageProblem } from '../files/preview/dicom/problems.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Section } from '../ui/pages/section.tsx';

/** The images that arrived and couldn't be filed. They are kept until somebody decides. */
export function FailedImages() {
  const { t } = useTranslation();
  // While the answer is loading the list counts as empty, so the section stays away instead of
  // flashing an empty frame.
  const groups = useAnswer('get-failed-images', {}).data ?? [];
  if (!groups.length) return null;
  return (
    <Section title={t('imaging.failed', 'Images non classées')} wide>
      {groups.map((group) => (
        <FailedGroup key={group.name} group={group} />
      ))}
    </Section>
  );
}

/**
 * Shows one reason per image, with the patient and image name below it; a missing patient is
 * dropped together with its separator. The buttons act on the group, not on single images.
 */
function FailedGroup({ group }: { group: AnswerOf<'get-failed-images'>[number] }) {
  const { t } = useTranslation();
  const { source, name, at, problems } = group;
  const retry = useAction('retry-failed-images');
  const remove = useAction('delete-failed-images', { done: t('imaging.deleted', 'Images supprimées.') });
  // Waits for the confirmation and sends nothing unless it is given, since the device may no
  // longer hold these images.
  const askAndRemove = async () => {
    const isSure = await confirm({
      title: t('imaging.deleteTitle', 'Supprimer ces images ?'),
      message: t('imaging.deleteText', 'Elles n’existent peut-être plus sur l’appareil.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    if (isSure) remove.mutate({ source, name });
  };
  return (
    <Alert color="red" title={t('imaging.failedAt', 'Reçues le {{time}}', { time: printedMoment(at) })}>
      <Stack gap="sm" style={{ overflowWrap: 'anywhere' }}>
        {problems.map((problem) => (
          <div key={problem.name}>
            <Text>{explainImageProblem(problem.reason)}</Text>
            <Text size="xs">{[problem.patient, problem.name].filter(Boolean).join(' · ')}</Text>
          </div>
        ))}
        <Group>
          <Button variant="default" loading={retry.isPending} onClick={() => retry.mutate({ source, name })}>
            {t('ui.retry', 'Réessayer')}
          </Button>
          <Button variant="default" color="red" loading={remove.isPending} onClick={askAndRemove}>
            {t('commonButtons.delete', 'Supprimer')}
          </Button>
        </Group>
      </Stack>
    </Alert>
  );
}
