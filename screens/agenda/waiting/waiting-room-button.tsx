import { ActionIcon, Indicator, Tooltip } from '@mantine/core';
import { IconCalendarQuestion } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SlotContent } from '../../shell/extensions.tsx';
import { useWaitingCounts } from './waiting-room.ts';

const modal = {
  load: async () => (await import('./waiting-appointments-modal.tsx')).WaitingAppointmentsModal,
};

/**
 * Opens the patients' booking requests, and counts them. A practice without an online agenda has none. Neither has the
 * agenda's read-only copy, which hides the button; a dialog that is already open then says what is missing.
 */
export function WaitingRoomButton({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const { total, isOnline, failed } = useWaitingCounts();
  const isOutdated = failed.length > 0;
  const isOffered = (isOnline || isOutdated) && !isHidden;
  const label = isOutdated
    ? t('calendar.waiting.notUpToDate', 'Rendez-vous en attente (pas à jour)')
    : t('calendar.waiting.title', 'Rendez-vous en attente');
  return (
    <>
      {isOffered && (
        <Tooltip label={label}>
          <Indicator
            label={isOutdated ? `${total || ''}!` : total}
            disabled={total === 0 && !isOutdated}
            color="red.9"
            size={16}
            offset={4}
          >
            <ActionIcon aria-label={label} data-waiting-count={total} onClick={() => setOpen(true)}>
              <IconCalendarQuestion size={18} />
            </ActionIcon>
          </Indicator>
        </Tooltip>
      )}
      {isOpen && <SlotContent slot={modal} props={{ onClose: () => setOpen(false) }} />}
    </>
  );
}
