/*
 * Fetches what the call needs to start, builds one VideoCall from it and draws that call's state.
 * The call object owns the stream, the peers and the errors, while React state here holds only
 * which side panel is open. Mounting opens the call and unmounting closes it.
 */
import { Center, Loader } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VideoCallStart } from '#shared/video/call.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { useLeaveGuard } from '../../ui/pages/leave-page.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { CallControls } from './call-controls.tsx';
import { CallGuests } from './call-guests.tsx';
import type { CallPeer } from './call-mesh.ts';
import { MediaFailure } from './media-failure.tsx';
import classes from './video-call.module.css';
import { VideoCall } from './video-call.ts';
import { VideoCallTile } from './video-call-tile.tsx';
import { VideoPicture } from './video-picture.tsx';

/** What the window of a video consultation shows. It is always dark: see `screens/public/color-scheme.js`. */
export function VideoCallPage() {
  const { t } = useTranslation();
  // The answer never grows stale. VideoCallApp builds its call from the first one and would not
  // hand a later one to it.
  const start = useAnswer('get-video-call', {}, { staleTime: Number.POSITIVE_INFINITY });
  return (
    <main className={classes.window}>
      <Answered
        by={start}
        empty={
          <Empty>{t('videoCall.none', 'Aucune consultation vidéo n’est en cours dans cette fenêtre.')}</Empty>
        }
      >
        {(start) => <VideoCallApp start={start} />}
      </Answered>
    </main>
  );
}

function VideoCallApp({ start }: { start: VideoCallStart }) {
  const { t } = useTranslation();
  // The initialiser function makes one call per mount. A plain `new VideoCall(start)` would build
  // another on each render.
  const [call] = useState(() => new VideoCall(start));
  const { peers, stream, mediaError, isReconnecting, isCameraOn } = useSlice(call, (state) => state);
  const [panel, setPanel] = useState<'guests' | 'devices' | null>(null);
  // Closing is final: open() on a closed call stops the stream it gets and never joins. So the
  // effect depends on nothing but the call, which stays the same.
  useEffect(() => {
    void call.open();
    return () => call.close();
  }, [call]);
  // The question comes only if isClosing is set and at least one peer is in the call. Otherwise
  // the answer is yes at once.
  useLeaveGuard(async ({ isClosing, showWindow }) => {
    if (!isClosing || !peers.length) return true;
    // An update or a hand-over closes all windows, and the patient would be cut off.
    showWindow();
    return confirm({
      title: t('videoCall.leaveTitle', 'Quitter l’appel vidéo en cours ?'),
      message: t('videoCall.leaveText', 'Vuzo doit se fermer. L’appel pourra reprendre depuis l’agenda.'),
      yes: t('videoCall.leaveYes', 'Quitter l’appel'),
      no: t('videoCall.leaveNo', 'Continuer l’appel'),
    });
  });
  // This return must stay below the hooks, which React needs in the same order on each render.
  // Retrying on the same call is possible because a failed open() ends before it joins, and the
  // next success clears mediaError.
  if (mediaError) return <MediaFailure error={mediaError} retry={() => call.open()} />;
  return (
    <>
      <div className={classes.call}>
        <header className={classes.header}>
          <strong>{start.patientName}</strong>
          {start.startAt && <span>{timeOfDay(start.startAt)}</span>}
        </header>
        <div className={classes.grid} data-columns={columnsFor(peers.length)}>
          {peers.map((peer) => (
            <VideoCallTile key={peer.info.id} peer={peer} />
          ))}
        </div>
        <Status peers={peers} isReconnecting={isReconnecting} />
        {stream && isCameraOn && (
          <VideoPicture className={classes.preview} stream={stream} muted data-testid="own-picture" />
        )}
        <CallControls call={call} panel={panel} onPanel={setPanel} />
      </div>
      {panel === 'guests' && <CallGuests start={start} peers={peers} onClose={() => setPanel(null)} />}
    </>
  );
}

/** What the call waits for, until somebody can be seen. A call goes on without the server by which it began. */
function Status({ peers, isReconnecting }: { peers: CallPeer[]; isReconnecting: boolean }) {
  const { t } = useTranslation();
  // One connected participant is enough to hide the status, even while isReconnecting is set.
  // Those still connecting have a loader on their own tile.
  const isConnected = peers.some(({ connectionState }) => connectionState === 'connected');
  if (isConnected) return null;
  return (
    <Center className={classes.status} role="status">
      <Loader size="sm" color="white" />
      {isReconnecting
        ? t('videoCall.reconnecting', 'La connexion est coupée, nouvelle tentative…')
        : peers.length
          ? t('videoCall.connecting', 'Connexion…')
          : t('videoCall.waitingParticipants', 'En attente des participants…')}
    </Center>
  );
}

/**
 * Remote participants only: 0 or 1 give "single", 2 to 4 give "cols-2", and from 5 on it is
 * "cols-3".
 */
const columnsFor = (peers: number) => (peers <= 1 ? 'single' : peers <= 4 ? 'cols-2' : 'cols-3');

/**
 * In the time zone of this computer, with two digits each, as in "09:05".
 */
const timeOfDay = (instant: string) =>
  new Date(instant).toLocaleTimeString('fr', { hour: '2-digit', minute: '2-digit' });
