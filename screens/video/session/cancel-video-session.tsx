/*
 * A dialog that warns who is online at the moment, then on confirmation cancels the session and
 * closes its call. The session is read only for the warning, so the form is there before the
 * answer arrives.
 */
import { Alert, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

/** Asks, then cancels an appointment's video consultation and closes its call. */
export function CancelVideoSession({
  appointment: { id, patientFullName },
  onClose,
}: {
  appointment: Pick<Appointment, 'id' | 'patientFullName'>;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  // Fetched anew each time the dialog opens, since a cached answer could name people who have
  // left. Until there is data, no warning shows.
  const session = useAnswer('get-video-session', { id }, { refetchOnMount: 'always' }).data;
  // Whoever is offline yields false and is filtered out. With a nameless patient online, one guest
  // online and one offline, two entries remain: "Patient" and the guest's name, or his address if
  // he has no name.
  const online = [
    session?.patientOnline && (patientFullName || t('calendar.video.patientLabel', 'Patient')),
    ...(session?.guests ?? []).map((guest) => guest.online && (guest.name || guest.email)),
  ].filter(Boolean);
  // The session goes first, so if cancelling fails the running call is left alone. A request that
  // rejects also skips what follows: no success is reported and the dialog stays open.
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
        {online.length > 0 && (
          <Alert
            color="yellow"
            icon={<IconAlertTriangle />}
            title={t('calendar.video.nowOnline', 'En ligne en ce moment : {{people}}', {
              people: online.join(', '),
            })}
          >
            {t(
              'calendar.video.cancelOnline',
              'La consultation est peut-être en cours. Après l’annulation, une personne déconnectée ne peut plus revenir.',
            )}
          </Alert>
        )}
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
