/*
 * Draws a participant's live picture, or the first letter of his name until a stream is there. The
 * loader follows the connection and not the stream, so it can lie over either.
 */
import { Loader } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type Text, text } from '../../data/text.ts';
import type { CallPeer, CallPeerInfo } from './call-mesh.ts';
import classes from './video-call.module.css';
import { VideoPicture } from './video-picture.tsx';

const roles: Record<CallPeerInfo['role'], Text> = {
  doctor: text('videoCall.role.doctor', 'Médecin'),
  patient: text('videoCall.role.patient', 'Patient'),
  guest: text('videoCall.role.guest', 'Invité'),
};

/** One remote participant. */
export function VideoCallTile({ peer: { info, stream, connectionState } }: { peer: CallPeer }) {
  const { t } = useTranslation();
  // A role outside the table counts as guest.
  const { key, french } = roles[info.role] ?? roles.guest;
  // An empty name gives way to the role too, so there is a letter to show: "Patient" gives "P".
  const name = info.name || t(key, french);
  return (
    <figure className={classes.tile} data-participant={info.id}>
      {stream ? (
        <VideoPicture stream={stream} />
      ) : (
        <span className={classes.initial} aria-hidden>
          {name.charAt(0).toUpperCase()}
        </span>
      )}
      {connectionState !== 'connected' && <Loader className={classes.wait} color="white" />}
      <figcaption>{name}</figcaption>
    </figure>
  );
}
