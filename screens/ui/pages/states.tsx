import { Alert, Button, Center, Group, Loader, Text } from '@mantine/core';
import { IconAlertTriangle, IconRefresh } from '@tabler/icons-react';
import type { UseQueryResult } from '@tanstack/react-query';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { useDelayElapsed } from './delay-elapsed.ts';
import classes from './states.module.css';

/** The part of a query that the screen needs. Its data may be derived. */
export interface QueryState<Answer> extends Pick<UseQueryResult<Answer>, 'data' | 'error' | 'isFetching'> {
  refetch(): unknown;
}

/**
 * Renders a query: loading, failed with a retry, empty, or its answer. `<Answered by={patients} empty={…}>{(rows) =>
 * …}</Answered>`
 */
export function Answered<Answer>({
  by,
  height,
  empty,
  children,
}: {
  by: QueryState<Answer>;
  /** How much room the answer will take. */
  height?: string;
  /** Shown for an empty list or a null answer. */
  empty?: ReactNode;
  children: (answer: NonNullable<Answer>) => ReactNode;
}): ReactNode {
  // A query forgets its error as it is asked again. The failure stays until the answer is there.
  const [retried, setRetried] = useState<Error | null>(null);
  useEffect(() => {
    if (!by.isFetching) setRetried(null);
  }, [by.isFetching]);
  const error = by.error ?? retried;
  const retry = () => {
    setRetried(error);
    by.refetch();
  };
  if (by.data === undefined)
    return error ? (
      <Failed error={error} retry={retry} retrying={by.isFetching} />
    ) : (
      <Loading height={height} />
    );
  const isEmptyList = Array.isArray(by.data) && by.data.length === 0;
  if (by.data === null || (isEmptyList && empty !== undefined)) return empty;
  return children(by.data as NonNullable<Answer>);
}

/** The spinner appears only after a delay, so that quick answers don't flicker. */
export function Loading({ height = '12rem' }: { height?: string | number }) {
  const { t } = useTranslation();
  const hasElapsed = useDelayElapsed(200);
  return (
    <Center h={height} role="status" aria-label={t('ui.loading', 'Chargement')}>
      {hasElapsed && <Loader size="sm" />}
    </Center>
  );
}

export function Failed({
  error,
  retry,
  retrying,
}: {
  error: Error;
  retry?: () => unknown;
  retrying?: boolean;
}) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const isPressed = useRef(false);
  // A loading button is disabled, which drops the focus.
  useEffect(() => {
    if (retrying || !isPressed.current) return;
    isPressed.current = false;
    if (document.activeElement === document.body) button.current?.focus();
  }, [retrying]);
  return (
    <Alert color="red" icon={<IconAlertTriangle />} role="alert">
      <Group justify="space-between" wrap="nowrap">
        <div>
          <Text fw={600}>{t('ui.failed', 'Cela n’a pas fonctionné')}</Text>
          <Text>{errorText(error)}</Text>
        </div>
        <Group gap="sm" flex="none">
          {error instanceof Refusal && error.code === 'database_damaged' && (
            <Button variant="default" component={Link} to="/settings/restore-from-backup">
              {t('restoreFromSeed.title', 'Restaurer une sauvegarde')}
            </Button>
          )}
          {retry && (
            <Button
              ref={button}
              variant="default"
              leftSection={<IconRefresh size={16} />}
              loading={retrying}
              onClick={() => {
                isPressed.current = true;
                retry();
              }}
            >
              {t('ui.retry', 'Réessayer')}
            </Button>
          )}
        </Group>
      </Group>
    </Alert>
  );
}

/** An empty state: one sentence, and the next step if there is one. */
export function Empty({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className={classes.empty}>
      <Text c="dimmed" maw="28rem">
        {children}
      </Text>
      {action}
    </div>
  );
}
