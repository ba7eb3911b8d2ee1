/*
 * Shows a failed mail call, and sorts failures for callers that must decide what to do next. The
 * alert gives the explanation first, then the detail that a refusal carries, then a retry button
 * and the caller's own content. The checks below it look at the error's class and code, not at its
 * text.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ConnectionLostError, Refusal } from '../data/bridge.ts';
import { errorText } from '../data/refusals.ts';

interface Props {
  error: unknown;
  title?: string;
  /**
   * What it returns is dropped, a promise too, so a retry has to report its own failure.
   */
  retry?(): unknown;
  children?: ReactNode;
}

/** A failure with the mail server's own words under it. */
export function MailFailure({ error, title, retry, children }: Props) {
  const { t } = useTranslation();
  return (
    <Alert color="red" icon={<IconAlertTriangle />} title={title} role="alert">
      <Text>{errorText(error)}</Text>
      <Detail>{error instanceof Refusal ? String(error.detail.detail ?? '') : ''}</Detail>
      {(retry || children) && (
        <Group gap="sm" mt="sm">
          {retry && (
            <Button variant="default" onClick={() => retry()}>
              {t('ui.retry', 'Réessayer')}
            </Button>
          )}
          {children}
        </Group>
      )}
    </Alert>
  );
}

/**
 * Renders nothing for an empty string, null or undefined, so callers can pass a missing detail as
 * it is.
 */
export const Detail = ({ children }: { children?: string | null }) =>
  children ? (
    <Text size="xs" ff="monospace" style={{ overflowWrap: 'anywhere' }}>
      {children}
    </Text>
  ) : null;

/**
 * Called without codes, it is false even for a refusal.
 */
export const isRefusal = (error: unknown, ...codes: string[]): boolean =>
  error instanceof Refusal && codes.includes(error.code);

/** Whether a mail may have left although its call failed. */
export const isUnconfirmed = (error: unknown): boolean =>
  error instanceof ConnectionLostError || isRefusal(error, 'server_unreachable', 'mail_unconfirmed');
