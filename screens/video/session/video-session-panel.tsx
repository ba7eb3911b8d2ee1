/*
 * Shows the dialog in which an appointment's patient and guests are invited to the video
 * consultation and from which the call is started. The panel owns the session hook and passes its
 * actions down, while Content is drawn once the session has been answered. What Content offers
 * follows from two flags derived from the session: whether it is scheduled, and whether the
 * patient is invited to it. Actions don't hand new data back to the dialog; they update the cached
 * session, and the dialog is drawn again from that.
 */
import { ActionIcon, Button, Group, Stack, Text } from '@mantine/core';
import { IconVideo, IconVideoOff } from '@tabler/icons-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { VideoSession } from '#shared/agenda/video-session.ts';
import { useAction } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { CancelVideoSession } from './cancel-video-session.tsx';
import { InviteGuests } from './invite-guests.tsx';
import { CopyLinkButton, Guests, Participant, ResendButton } from './participants.tsx';
import { useVideoSession, type VideoSessionActions } from './use-video-session.ts';

interface Props {
  appointment: Appointment;
  onClose(): void;
}

/** Invites people to an appointment's video consultation, and starts it. */
export function VideoSessionPanel({ appointment, onClose }: Props) {
  const { t } = useTranslation();
  // Called here rather than in Content, because its query is what Answered waits for.
  const actions = useVideoSession(appointment.id);
  return (
    <Dialog size="form" title={t('calendar.video.menuItem', 'Consultation vidéo')} onClose={onClose}>
      <Answered by={actions.session}>
        {(session) => <Content {...{ appointment, session, actions, onClose }} />}
      </Answered>
    </Dialog>
  );
}

/**
 * A component of its own, so that its state and effect start when there is a session to look at.
 */
function Content({
  appointment,
  session,
  actions,
  onClose,
}: Props & { session: VideoSession; actions: VideoSessionActions }) {
  const { t } = useTranslation();
  const { id, patientFullName, patientEmail, externalPatientId } = appointment;
  // The name goes into the label and into the call's input, so a missing one becomes an empty
  // string.
  const patientName = patientFullName ?? '';
  const isScheduled = session.status === 'scheduled';
  // Only a scheduled session counts: with another status, patientInvited is ignored and the
  // patient can be invited again.
  const isInvited = isScheduled && session.patientInvited;
  // The session's own address wins while it is scheduled, since the invitation may have gone there
  // before the patient's record changed. With a session address of a@x and a record of b@x, a@x is
  // shown; without a schedule, or with an empty session address, it is b@x. The invite button
  // looks at the record's address alone.
  const email = (isScheduled && session.email) || patientEmail;
  // The dialog closes only once the call has been opened; after a failure it stays, and the button
  // can be pressed again.
  const start = useAction('open-video-call', { onSuccess: onClose });
  const startButton = useRef<HTMLButtonElement>(null);
  // Once the patient is invited, the button that was just pressed disappears and the keyboard
  // focus with it, so the focus moves to starting the call. The data-autofocus attributes below
  // only choose the focus for the dialog's opening; this effect also covers a change while it is
  // open.
  useEffect(() => {
    if (isInvited) startButton.current?.focus();
  }, [isInvited]);
  // Two buttons open this one confirmation: the icon beside an invited patient, and the red text
  // button for any scheduled session. The second is the only way when guests are invited but the
  // patient is not.
  const [isCancelling, setCancelling] = useState(false);
  const cancelLabel = t('calendar.video.cancelVideo', 'Annuler la consultation vidéo');
  return (
    <Stack gap="lg" aria-busy={actions.isBusy}>
      <Button
        ref={startButton}
        data-autofocus={isInvited || undefined}
        variant={isInvited ? 'filled' : 'default'}
        leftSection={<IconVideo size={18} />}
        loading={start.isPending}
        onClick={() => start.mutate({ appointmentId: id, patientName, patientId: externalPatientId })}
      >
        {t('calendar.video.start', 'Commencer la consultation vidéo')}
      </Button>
      <Text fw={600}>{t('calendar.video.participantsTitle', 'Participants')}</Text>
      <Stack component="ul" gap="sm" m={0} p={0} style={{ listStyle: 'none' }}>
        <Participant
          name={`${patientName} (${t('calendar.video.patientLabel', 'Patient')})`}
          email={
            email || (
              <Text c="red">{t('calendar.video.noEmail', 'Le patient n’a pas d’adresse e-mail.')}</Text>
            )
          }
          isOnline={isInvited ? session.patientOnline : undefined}
        >
          {isInvited ? (
            <>
              <ResendButton
                label={t('calendar.video.resend', 'Renvoyer l’invitation au patient')}
                onClick={actions.resendToPatient}
              />
              <CopyLinkButton link={session.link} actions={actions} />
              <ActionIcon title={cancelLabel} aria-label={cancelLabel} onClick={() => setCancelling(true)}>
                <IconVideoOff size={18} />
              </ActionIcon>
            </>
          ) : (
            <Button
              autoFocus
              data-autofocus={!!patientEmail || undefined}
              disabled={!patientEmail}
              onClick={actions.invitePatient}
            >
              {t('calendar.video.invite', 'Inviter')}
            </Button>
          )}
        </Participant>
        <Guests session={session} actions={actions} />
      </Stack>
      <InviteGuests session={session} actions={actions} patientId={externalPatientId} />
      {isScheduled && (
        <Group>
          <Button
            variant="subtle"
            color="red"
            style={{ marginInlineStart: 'calc(-1 * var(--button-padding-x-sm))' }}
            onClick={() => setCancelling(true)}
          >
            {cancelLabel}
          </Button>
        </Group>
      )}
      {isCancelling && <CancelVideoSession appointment={appointment} onClose={() => setCancelling(false)} />}
    </Stack>
  );
}
