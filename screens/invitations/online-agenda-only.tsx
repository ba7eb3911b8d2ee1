import { Button } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { useHasPage } from '../shell/context.ts';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';

const GO_ONLINE = '/settings/calendar-go-online';

/** An offline agenda can't write to patients: says so, and leads to the way online. */
export function OnlineAgendaOnly({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const sender = useAnswer('get-invite-sender', {});
  if (sender.data?.hasAccount) return children;
  return (
    <WorkspacePage>
      <Answered by={sender}>
        {() => (
          <NeedsOnlineAgenda>
            {t(
              'invitations.offline',
              'Les rappels et les invitations passent par l’agenda en ligne, que ce médecin n’utilise pas encore.',
            )}
          </NeedsOnlineAgenda>
        )}
      </Answered>
    </WorkspacePage>
  );
}

/** Says in place of a page why it needs the online agenda, and leads there if the user may. */
export function NeedsOnlineAgenda({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const canGoOnline = useHasPage(GO_ONLINE);
  return (
    <Empty
      action={
        canGoOnline && (
          <Button component={Link} to={GO_ONLINE}>
            {t('invitations.goOnline', 'Passer à l’agenda en ligne')}
          </Button>
        )
      }
    >
      {children}
    </Empty>
  );
}
