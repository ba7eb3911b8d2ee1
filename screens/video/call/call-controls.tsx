/*
 * Draws the toolbar of a call and, when asked, the device choice above it. The state of camera,
 * microphone and devices is read from the VideoCall, and clicks go back to it as method calls;
 * which panel is open belongs to the parent. Hanging up doesn't touch the VideoCall here but goes
 * through an operation of its own.
 */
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
import type { Device } from './devices.ts';
import classes from './video-call.module.css';
import type { VideoCall } from './video-call.ts';

type Panel = 'guests' | 'devices' | null;

/** The round buttons at the bottom of a call, and the choice of devices above them. */
export function CallControls({
  call,
  panel,
  onPanel,
}: {
  /**
   * Its toggle methods are handed over as bare click handlers, so they must work without being
   * called on the object.
   */
  call: VideoCall;
  panel: Panel;
  /**
   * Receives the panel that is to be open next, or null to close.
   */
  onPanel(panel: Panel): void;
}) {
  const { t } = useTranslation();
  const { isCameraOn, isMicrophoneOn } = useSlice(call, (state) => state);
  const hangUp = useAction('hang-up-video-call');
  // Asking for the open panel closes it: with 'guests' open, 'guests' gives null and 'devices'
  // gives 'devices'.
  const toggle = (asked: Panel) => () => onPanel(panel === asked ? null : asked);
  return (
    <>
      {panel === 'devices' && <DeviceSettings call={call} />}
      <div className={classes.controls} role="toolbar" aria-label={t('videoCall.controls', 'Appel')}>
        <Switch
          autoFocus
          label={t('videoCall.microphone', 'Micro')}
          icons={[IconMicrophone, IconMicrophoneOff]}
          isOn={isMicrophoneOn}
          onClick={call.toggleMicrophone}
        />
        <Switch
          label={t('videoCall.camera', 'Caméra')}
          icons={[IconVideo, IconVideoOff]}
          isOn={isCameraOn}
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

interface ControlProps extends Pick<ActionIconProps, 'color'> {
  label: string;
  icon: Icon;
  /**
   * Left out for buttons that don't switch anything, such as hanging up, which then get no
   * aria-pressed at all.
   */
  isPressed?: boolean;
  autoFocus?: boolean;
  onClick(): void;
}

/** What the doctor sends. Red says that nobody gets it. */
const Switch = ({
  icons: [on, off],
  isOn,
  ...control
}: Omit<ControlProps, 'icon' | 'isPressed'> & { icons: [on: Icon, off: Icon]; isOn: boolean }) => (
  <Control {...control} icon={isOn ? on : off} color={isOn ? 'gray' : 'red'} isPressed={isOn} />
);

/**
 * The remaining properties are spread first, so that they can't override the look or the label set
 * after them.
 */
function Control({ label, icon: Picture, isPressed, color = 'gray', ...button }: ControlProps) {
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
  // A failed change ends in a notice here, so the handlers of the two lists needn't wait for it or
  // catch anything.
  const change = (choice: Parameters<VideoCall['changeDevice']>[0]) =>
    call
      .changeDevice(choice)
      .catch((error) =>
        notifyFailure(
          t('videoCall.deviceNotChanged', 'Cet appareil ne s’ouvre pas. L’appel continue avec l’autre.'),
          error,
        ),
      );
  // The call knows "no particular device" as an empty id, the list as null, which brings up the
  // placeholder. The change handlers translate null back to ''. While a switch is under way both
  // lists are locked, so that a second choice can't overtake the first.
  const choice = (data: Device[], id: string) => ({
    data,
    value: id || null,
    placeholder: t('videoCall.systemChoice', 'Choix du système'),
    disabled: isSwitching,
  });
  return (
    <Paper className={classes.devices} p="md" shadow="md">
      <Stack gap="md">
        <Select
          {...choice(devices.cameras, cameraId)}
          label={t('videoCall.camera', 'Caméra')}
          onChange={(id) => change({ cameraId: id ?? '' })}
        />
        <Select
          {...choice(devices.microphones, microphoneId)}
          label={t('videoCall.microphone', 'Micro')}
          onChange={(id) => change({ microphoneId: id ?? '' })}
        />
      </Stack>
    </Paper>
  );
}
