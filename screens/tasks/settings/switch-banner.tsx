/*
 * Shows a banner with the number of waiting documents while the board is switched off, and gives
 * those who may edit boards a button to switch it on. A click counts the documents of all the
 * practice's doctors, asks for confirmation with that total, and only then sends the change;
 * success leads to the board. The number in the banner and the one in the question come from
 * separate requests, so they can differ.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { IconLayoutKanban } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { fetchAnswer, useAction, useAnswer } from '../../data/operations.ts';
import { usePracticeDoctors } from '../../shell/practice-doctors.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { BOARD, useBoardSettings } from '../board-state.ts';

/** Offers the task board above the list of new documents, until the practice has switched it on. */
export function OldListSwitchBanner() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const settings = useBoardSettings();
  // Settings that haven't arrived are undefined, not false. So the banner doesn't flash up while
  // they load, and the count below isn't requested for a board that is already on.
  const isOff = settings?.enabled === false;
  const pending = useAnswer('count-pending-results', {}, { enabled: isOff }).data?.count ?? 0;
  const doctors = usePracticeDoctors();
  const [isCounting, setCounting] = useState(false);
  const switchOn = useAction('change-task-settings', {
    done: t('tasks.board.toastV2On', 'Le tableau des tâches est ouvert à tout le cabinet.'),
    onSuccess: () => navigate(BOARD),
  });
  // This has to stay below the hooks, which must run on each render. It also tells TypeScript that
  // `settings` is defined from here on.
  if (!isOff) return null;
  const yes = t('tasks.board.oldBannerBtn', 'Ouvrir le tableau');

  const ask = async () => {
    setCounting(true);
    // `allSettled` waits for every doctor and doesn't reject when one request fails, so the
    // button's loading state is ended in any case.
    const counts = await Promise.allSettled(
      doctors.map((doctor) => fetchAnswer('count-pending-results', {}, doctor)),
    );
    // With three doctors answering 4, a failure and 2, the question speaks of 6 documents.
    setCounting(false);
    // A doctor who can't be asked is switched over all the same.
    const count = counts.reduce((sum, each) => sum + (each.status === 'fulfilled' ? each.value.count : 0), 0);
    // Parts that don't apply are `false` and are filtered out before joining. A single doctor with
    // nothing waiting sees just the last sentence.
    const message = [
      doctors.length > 1 &&
        t('tasks.board.confirmActivateAll', 'Le tableau s’ouvre pour tous les médecins du cabinet.'),
      count > 0 &&
        t('tasks.board.confirmActivateCount', {
          defaultValue_one: 'Le document à lire devient une tâche.',
          defaultValue_other: 'Les {{count}} documents à lire deviennent des tâches.',
          count,
        }),
      t('tasks.board.confirmActivateFinal', 'Le tableau remplace cette liste pour de bon.'),
    ];
    const title = t('tasks.board.confirmActivate', 'Ouvrir le tableau des tâches ?');
    if (await confirm({ title, message: message.filter(Boolean).join(' '), yes, isHarmless: true }))
      switchOn.mutate({ op: { kind: 'enabled', enabled: true } });
  };

  return (
    <Alert color="blue" icon={<IconLayoutKanban />} mb="sm">
      <Group justify="space-between" wrap="nowrap">
        <Text>
          {t(
            'tasks.board.oldBanner',
            'Répartissez les résultats, le courrier et les appels sur un tableau commun à tout le cabinet.',
          )}{' '}
          {pending > 0 &&
            t('tasks.board.oldBannerCount', {
              defaultValue_one: 'Un document y attend.',
              defaultValue_other: '{{count}} documents y attendent.',
              count: pending,
            })}
        </Text>
        {settings.canEditBoards && (
          <Button variant="default" flex="none" loading={isCounting || switchOn.isPending} onClick={ask}>
            {yes}
          </Button>
        )}
      </Group>
    </Alert>
  );
}
