/*
 * Warns in the header about changes that are stuck and offers ways to deal with them. The entries
 * from `get-stuck-outbox-entries` are split in two: those that can be put aside are listed one by
 * one with a button, the rest share a single explanation. Retrying names no entry, so it isn't
 * tied to one of them.
 */
import { ActionIcon, Button, Popover, Stack, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';

/** Shows in the header while saved changes haven't reached a colleague's data or an outside service. */
export function OutboxNotice() {
  const { t } = useTranslation();
  // The default makes a pending answer look like an empty list, so the notice stays hidden until
  // something is known to be stuck.
  const { data: stuck = [] } = useAnswer('get-stuck-outbox-entries', {});
  const retry = useAction('retry-outbox');
  const putAside = useAction('put-outbox-entry-aside');
  if (!stuck.length) return null;
  const refused = stuck.filter(({ canBePutAside }) => canBePutAside);
  // Takes the first of the remaining entries, so the date shown relies on the answer listing the
  // oldest first. With three stuck entries of which one can be put aside, the title says 3, one
  // has a button and the other two share this text.
  const [oldest] = stuck.filter((entry) => !refused.includes(entry));
  const title = t('outbox.title', 'Modifications en attente ({{count}})', { count: stuck.length });
  return (
    <Popover width={340} position="bottom-end" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon variant="light" color="yellow" mr="xs" aria-label={title} title={title}>
          <IconAlertTriangle size={18} />
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown>
        <Stack gap="xs" align="start">
          <Text fw={600}>{title}</Text>
          {refused.map(({ id, error, detail }) => (
            <Fragment key={id}>
              <Text>{refusalText(error, detail) ?? error}</Text>
              <Button variant="default" disabled={putAside.isPending} onClick={() => putAside.mutate({ id })}>
                {t('outbox.putAside', 'Retirer')}
              </Button>
            </Fragment>
          ))}
          {oldest && (
            <>
              <Text>
                {t(
                  'outbox.explanation',
                  'Elles sont enregistrées ici, mais n’ont pas pu être transmises depuis le {{since}}. Vuzo réessaie de lui-même.',
                  { since: printedDay(oldest.createdAt) },
                )}
              </Text>
              <Text c="dimmed" size="sm">
                {refusalText(oldest.error, oldest.detail) ?? oldest.error}
              </Text>
            </>
          )}
          <Button variant="default" loading={retry.isPending} onClick={() => retry.mutate({})}>
            {t('outbox.retry', 'Réessayer maintenant')}
          </Button>
        </Stack>
      </Popover.Dropdown>
    </Popover>
  );
}
