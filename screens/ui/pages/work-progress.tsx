import { Button, Group, Progress, Stack, Text as Words } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import type { Text } from '../../data/text.ts';
import { Failed } from './states.tsx';

/**
 * For the `onError` of an action whose progress is shown. The progress says what went wrong in the work, but not what was
 * refused before it began, such as for somebody else's.
 */
export function useRefusedWork(work: string): (error: Error) => Promise<void> {
  const request = useRequest();
  return async (error) => {
    if (connectionProblemOf(error)) return;
    const state = await request('get-work', { key: work }).catch(() => null);
    if (state?.error !== error.message) notifyError(error);
  };
}

/** Shows the progress of long work in the back end, found by its key. Renders nothing while there is none. */
export function WorkProgress({ work, steps = {} }: { work: string; steps?: Record<string, Text> }) {
  const { t } = useTranslation();
  const { data } = useAnswer('get-work', { key: work });
  const cancel = useAction('cancel-work');
  if (data?.state === 'failed') return <Failed error={new Refusal(data.error ?? '', data.errorDetail)} />;
  if (data?.state !== 'running') return null;
  const step = steps[data.step ?? ''];
  const percent = data.part === null ? null : Math.round(data.part * 100);
  return (
    <Stack gap="xs" role="status">
      <Group justify="space-between">
        <Words>{step ? t(step.key, step.french) : t('ui.working', 'En cours')}</Words>
        {percent !== null && <Words c="dimmed">{percent} %</Words>}
      </Group>
      <Progress
        value={percent ?? 100}
        animated={percent === null}
        aria-label={t('ui.progress', 'Avancement')}
      />
      <Group justify="end">
        <Button variant="default" loading={cancel.isPending} onClick={() => cancel.mutate({ key: work })}>
          {t('ui.cancel', 'Annuler')}
        </Button>
      </Group>
    </Stack>
  );
}
