import { ActionIcon, type ActionIconProps, Paper, Select, Stack } from '@mantine/core';
import {
  type Icon,
  IconMicrophone,
  IconMicrophoneOff,
  IconPhoneOff,
  IconSettings,
  IconUserPlus,
  IconVideo,
  IconVideoOff,
} from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { notifyFailure } from '../../data/notifications.ts';
import { useSlice } from '../../data/observable.ts';
import { useAction } from '../../data/operations.ts';
import classes from './video-call.module.css';
import type { VideoCall } from './video-call.ts';

type Panel = 'guests' | 'devices' | null;

/** The round buttons at the bottom of a call, and the choice of devices above them. */
export function CallControls({
  call,
  panel,
  onPanel,
}: {
  call: VideoCall;
  panel: Panel;
  onPanel(panel: Panel): void;
}) {
  const { t } = useTranslation();
  const { isCameraOn, isMicrophoneOn } = useSlice(call, (state) => state);
  const hangUp = useAction('hang-up-video-call');
  const toggle = (asked: Panel) => () => onPanel(panel === asked ? null : asked);
  return (
    <>
      {panel === 'devices' && <DeviceSettings call={call} />}
      <div className={classes.controls} role="toolbar" aria-label={t('videoCall.controls', 'Appel')}>
        <Control
          autoFocus
          label={t('videoCall.microphone', 'Micro')}
          icon={isMicrophoneOn ? IconMicrophone : IconMicrophoneOff}
          color={isMicrophoneOn ? 'gray' : 'red'}
          isPressed={isMicrophoneOn}
          onClick={call.toggleMicrophone}
        />
        <Control
          label={t('videoCall.camera', 'Caméra')}
          icon={isCameraOn ? IconVideo : IconVideoOff}
          color={isCameraOn ? 'gray' : 'red'}
          isPressed={isCameraOn}
          onClick={call.toggleCamera}
        />
        <Control
          label={t('calendar.video.inviteGuestTitle', 'Inviter quelqu’un')}
          icon={IconUserPlus}
          isPressed={panel === 'guests'}
          onClick={toggle('guests')}
        />
        <Control
          label={t('videoCall.settings', 'Choisir la caméra et le micro')}
          icon={IconSettings}
          isPressed={panel === 'devices'}
          onClick={toggle('devices')}
        />
        <Control
          label={t('videoCall.endCall', 'Raccrocher')}
          icon={IconPhoneOff}
          color="red"
          onClick={() => hangUp.mutate({})}
        />
      </div>
    </>
  );
}

function Control({
  label,
  icon: Picture,
  isPressed,
  color = 'gray',
  ...button
}: {
  label: string;
  icon: Icon;
  isPressed?: boolean;
  autoFocus?: boolean;
  onClick(): void;
} & Pick<ActionIconProps, 'color'>) {
  return (
    <ActionIcon
      {...button}
      variant="filled"
      size={48}
      radius="xl"
      color={color}
      title={label}
      aria-label={label}
      aria-pressed={isPressed}
    >
      <Picture size={22} />
    </ActionIcon>
  );
}

function DeviceSettings({ call }: { call: VideoCall }) {
  const { t } = useTranslation();
  const { devices, cameraId, microphoneId, isSwitching } = useSlice(call, (state) => state);
  const change = (choice: Parameters<VideoCall['changeDevice']>[0]) =>
    call
      .changeDevice(choice)
      .catch((error) =>
        notifyFailure(
          t('videoCall.deviceNotChanged', 'Cet appareil ne s’ouvre pas. L’appel continue avec l’autre.'),
          error,
        ),
      );
  return (
    <Paper className={classes.devices} p="md" shadow="md">
      <Stack gap="md">
        <Select
          label={t('videoCall.camera', 'Caméra')}
          data={devices.cameras}
          value={cameraId || null}
          placeholder={t('videoCall.systemChoice', 'Choix du système')}
          disabled={isSwitching}
          onChange={(id) => change({ cameraId: id ?? '' })}
        />
        <Select
          label={t('videoCall.microphone', 'Micro')}
          data={devices.microphones}
          value={microphoneId || null}
          placeholder={t('videoCall.systemChoice', 'Choix du système')}
          disabled={isSwitching}
          onChange={(id) => change({ microphoneId: id ?? '' })}
        />
      </Stack>
    </Paper>
  );
}
