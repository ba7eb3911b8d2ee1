import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';

/** Asks, then cancels an appointment's video consultation and closes its call. */
export function CancelVideoSession({
  appointment: { id },
  onClose,
}: {
  appointment: Pick<Appointment, 'id'>;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  const cancel = async () => {
    await request('cancel-video-session', { id });
    await request('close-video-call', { appointmentId: id });
    notifySuccess(t('calendar.video.cancelled', 'Consultation vidéo annulée'));
    onClose();
  };
  return (
    <Dialog title={t('calendar.video.cancelQuestion', 'Annuler la consultation vidéo ?')} onClose={onClose}>
      <Form
        isFinal
        submit={t('calendar.video.cancelVideo', 'Annuler la consultation vidéo')}
        no={t('commonButtons.back', 'Retour')}
        onSubmit={cancel}
        onCancel={onClose}
      >
        <Text>
          {t(
            'calendar.video.cancelEffect',
            'Les liens envoyés au patient et aux invités ne s’ouvriront plus. Le rendez-vous reste dans l’agenda.',
          )}
        </Text>
      </Form>
    </Dialog>
  );
}
