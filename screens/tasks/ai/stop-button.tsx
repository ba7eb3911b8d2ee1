import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type InputOf, useAction } from '../../data/operations.ts';

/** Stops an AI of the practice, or its work at one task. */
export function StopAiButton(props: InputOf<'stop-ai-helper'>) {
  const { t } = useTranslation();
  const stop = useAction('stop-ai-helper');
  return (
    <Button
      size="compact-sm"
      color="red"
      variant="light"
      loading={stop.isPending}
      onClick={() => stop.mutate(props)}
    >
      {t('tasks.board.aiApiStop', 'Arrêter')}
    </Button>
  );
}
