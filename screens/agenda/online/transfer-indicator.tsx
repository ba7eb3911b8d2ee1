/*
 * Shows how many parts of the agenda's transfer are done out of the total, and draws nothing
 * unless a transfer is running. For users with the settings permission the counter links to the
 * settings page of the transfer; the others see the same counter as plain text.
 */
import { Text, Tooltip } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';

/** On the rail: how far the agenda's move online has come. */
export function CalendarTransferIndicator() {
  const { t } = useTranslation();
  const { data } = useAnswer('agenda-practice-status', {});
  const canOpen = usePermission('settings.access');
  // Without an answer, data is undefined and differs from 'running', so nothing is drawn then
  // either.
  if (data?.transfer.state !== 'running') return null;
  const { done, total } = data.transfer;
  // With done 3 and total 12 this reads "3/12".
  const label = `${done}/${total}`;
  return (
    <Tooltip label={t('calendarGoOnline.title', 'Passer l’agenda en ligne')} position="right" withArrow>
      <Text
        data-testid="calendar-transfer-indicator"
        ta="center"
        size="xs"
        fw={700}
        py="xs"
        c="var(--rail-text, var(--mantine-color-dimmed))"
        style={{ whiteSpace: 'nowrap' }}
      >
        {canOpen ? (
          <Link to="/settings/calendar-go-online" style={{ color: 'inherit', textDecoration: 'none' }}>
            {label}
          </Link>
        ) : (
          label
        )}
      </Text>
    </Tooltip>
  );
}
