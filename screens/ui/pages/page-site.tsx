import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { IconExternalLink, IconWindow } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { Failed, Loading } from './states.tsx';

interface Props {
  /** The name under which the back end opens the website (`openPageSite`). */
  name: string;
  /** What the website is, as in "Tessaly". */
  title: string;
  open(): Promise<unknown>;
  /** The website stays when this component goes: its owner closes it. */
  isKept?: boolean;
  /** Controls and notices that belong to the website. */
  children?: ReactNode;
}

/** A website beside the page: it opens with this component, in a window of its own, and closes with it. */
export function PageSite({ name, title, open, isKept, children }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const state = useAnswer('get-page-site', { name });
  const opening = useMutation({ mutationFn: open });
  const latest = useRef({ open: opening.mutate, request });
  latest.current = { open: opening.mutate, request };
  useEffect(() => {
    latest.current.open();
    if (!isKept) return () => void latest.current.request('close-page-site', { name }).catch(() => {});
  }, [name]);

  const { isOpen = false, failure = null } = state.data ?? {};

  if (opening.isPending) return <Loading />;
  if (opening.error && !isOpen)
    return <Failed error={opening.error} retry={opening.mutate} retrying={opening.isPending} />;
  return (
    <Stack align="start">
      {failure && (
        <Alert color="red" role="alert" title={t('pageSite.failed', 'La page n’a pas pu être chargée')}>
          {t(
            'pageSite.failedAbout',
            'Vérifiez la connexion à Internet, puis rechargez la page dans sa fenêtre.',
          )}
        </Alert>
      )}
      <Group>
        <IconWindow aria-hidden />
        <Text>
          {isOpen
            ? t('pageSite.open', '{{title}} est ouvert dans sa propre fenêtre.', { title })
            : t('pageSite.closed', 'La fenêtre de {{title}} est fermée.', { title })}
        </Text>
      </Group>
      {isOpen ? (
        <Button
          autoFocus={!isKept}
          leftSection={<IconExternalLink size={16} />}
          onClick={() => void request('show-page-site', { name })}
        >
          {t('pageSite.show', 'Afficher la fenêtre')}
        </Button>
      ) : (
        <Button leftSection={<IconExternalLink size={16} />} onClick={() => opening.mutate()}>
          {t('pageSite.openAgain', 'Ouvrir {{title}}', { title })}
        </Button>
      )}
      {children}
    </Stack>
  );
}
