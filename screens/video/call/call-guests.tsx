/*
 * Loads the video session of the appointment and shows its guests together with the form to invite
 * more. Two sources meet here: the session says who is invited, the peers of the running call say
 * who is present.
 */
import { CloseButton, Group, Paper, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { VideoCallStart } from '#shared/video/call.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { InviteGuests } from '../session/invite-guests.tsx';
import { Guests } from '../session/participants.tsx';
import { useVideoSession } from '../session/use-video-session.ts';
import type { CallPeer } from './call-mesh.ts';
import classes from './video-call.module.css';

/** The guests of the running call, beside it. */
export function CallGuests({
  start: { appointmentId, patientId },
  peers,
  onClose,
}: {
  start: VideoCallStart;
  /**
   * Only the ids are used. They have to be the ones the session's guests go by, or nobody is
   * matched as present.
   */
  peers: CallPeer[];
  onClose(): void;
}) {
  const { t } = useTranslation();
  // The list and the invitation share this one object, so an action in either marks the whole
  // panel as busy.
  const actions = useVideoSession(appointmentId);
  return (
    <Paper className={classes.guests} p="lg" radius={0} component="aside">
      <Stack gap="lg" aria-busy={actions.isBusy}>
        <Group justify="space-between">
          <Text fw={600}>{t('calendar.video.participantsTitle', 'Participants')}</Text>
          <CloseButton aria-label={t('ui.close', 'Fermer')} onClick={onClose} />
        </Group>
        <Answered by={actions.session}>
          {(session) => (
            <>
              <Stack component="ul" gap="sm" m={0} p={0} style={{ listStyle: 'none' }}>
                <Guests session={session} actions={actions} present={peers.map(({ info }) => info.id)} />
              </Stack>
              <InviteGuests session={session} actions={actions} patientId={patientId} />
            </>
          )}
        </Answered>
      </Stack>
    </Paper>
  );
}
