/*
 * Shows a small restored/total button while a files restore of the open doctor is active, and a
 * notification when it ends. The status comes from the shared polling hook; a ref remembers the
 * job last seen active, so that only an end witnessed here is announced.
 */
import { Button, Tooltip } from '@mantine/core';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { notifySuccess, notifyWarning } from '../data/notifications.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import {
  cancelledRestoreText,
  filesRestoreOutcome,
  isActive,
  useFilesRestoreStatus,
} from './files-restore-status.ts';

/** Counts the documents while they come back, and tells the outcome once. */
export function FilesRestoreIndicator() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const mayOpen = usePermission('settings.access');
  const { status, cancelledRestore } = useFilesRestoreStatus(useInstallation().doctor);
  // A ref and not state, since changing it must not cause a render.
  const followed = useRef<string | null>(null);
  useEffect(() => {
    // Job "a" seen running sets the ref to "a"; when "a" comes back done, the outcome is told. A
    // job already done at first sight finds null here and stays silent.
    if (status?.state === 'done' && status.jobId === followed.current) {
      const { isGood, message } = filesRestoreOutcome(status, t);
      (isGood ? notifySuccess : notifyWarning)(message);
    }
    // Must come after the test above, which needs the previous value. It clears the ref once the
    // job is done, so a later run of this effect doesn't announce it again.
    followed.current = isActive(status) ? status!.jobId : null;
  }, [status, t]);
  useEffect(() => {
    if (cancelledRestore) notifyWarning(cancelledRestoreText(t));
  }, [cancelledRestore, t]);

  // isActive already covers null, but it is no type guard, so the first test is what lets the code
  // below read status.
  if (!status || !isActive(status)) return null;
  return (
    <Tooltip label={t('filesRestore.title', 'Restauration des documents')}>
      <Button
        size="compact-sm"
        variant="light"
        color={status.state === 'failed' ? 'yellow' : 'gray'}
        data-testid="files-restore-indicator"
        onClick={() => mayOpen && navigate('/settings/backup-v2')}
      >
        {status.restored}/{status.total}
      </Button>
    </Tooltip>
  );
}
