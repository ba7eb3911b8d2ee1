/*
 * Listens to the back end's changes and shows a notification for a waiting patient. It draws
 * nothing itself.
 */
import { notifications } from '@mantine/notifications';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { Change } from '#backend/core/events.ts';
import { onBackEndEvent } from '../data/bridge.ts';
import { useInstallation } from '../shell/context.ts';

/** Tells at once when a patient waits in a video consultation, wherever the doctor is working. */
export function PatientJoined() {
  const { t } = useTranslation();
  const { doctor: open } = useInstallation();
  // The subscription is renewed when the open doctor changes, or the handler would go on comparing
  // with the former one.
  useEffect(
    () =>
      onBackEndEvent<Change>('change', ({ kind, doctor }) => {
        // With a doctor open, changes for another are skipped. With none open, a patient of
        // whichever doctor is announced.
        if (kind !== 'videoPatientJoined' || (open && doctor !== open)) return;
        notifications.show({
          color: 'blue',
          title: t('calendar.video.patientOnlineTitle', 'Consultation vidéo'),
          message: t('calendar.video.patientOnlineMessage', 'Un patient est en ligne et vous attend.'),
          autoClose: 15_000,
        });
      }),
    [open, t],
  );
  return null;
}
