import type { DesktopWindow } from '#desktop/desktop.ts';
import type { VideoSessionAccess } from '#shared/agenda/video-session.ts';
import type { SignalMessage, VideoCallStart } from '#shared/video/call.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { announce } from '../core/events.ts';
import { desktop } from '../core/processes/desktop.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';
import { sessionOf, setSession } from '../sessions/sessions.ts';
import { SignalingClient } from './signaling-client.ts';

interface VideoCall {
  window: DesktopWindow;
  start: VideoCallStart;
  access: VideoSessionAccess;
  signaling: SignalingClient | null;
}

/** There is at most one. */
let current: VideoCall | null = null;

/** The query has the page start the camera while it loads; see `screens/public/start-camera.js`. */
const VIDEO_PATH = '/video?call';
const SIZE = { width: 1100, height: 720 };
const LEAST = { width: 800, height: 520 };

type Appointment = Pick<VideoCallStart, 'appointmentId' | 'patientId' | 'patientName'>;
interface Opener {
  window: string | null;
  doctor: DoctorCode;
}

const opening = new SerialQueue();

/** Opens the call in a window of its own, with the session of the window that asked for it. Another call ends. */
export const openVideoCallWindow = (access: VideoSessionAccess, appointment: Appointment, opener: Opener) =>
  opening.run('window', async () => {
    if (!desktop().hasDisplay) refuse('no_window');
    await closeVideoCall();
    await openWindow(access, appointment, opener);
  });

async function openWindow(
  access: VideoSessionAccess,
  appointment: Appointment,
  opener: Opener,
): Promise<void> {
  const { selfId, iceServers, startAt } = access;
  const patientName = access.patientName ?? appointment.patientName;
  const start = { selfId, iceServers, startAt, ...appointment, patientName };
  await desktop().windows.open({
    path: VIDEO_PATH,
    ...SIZE,
    opening(window) {
      // A call goes on although this workstation changes its server meanwhile.
      const { user, password } = sessionOf(opener.window ?? '');
      setSession(window.key, { doctor: opener.doctor, user, password });
      const call: VideoCall = { window, start, access, signaling: null };
      current = call;
      window.onClosed(() => forget(call));
      keepLeastSize(window);
      announce('videoCall', null);
    },
  });
}

function forget(call: VideoCall): void {
  call.signaling?.close();
  if (current !== call) return;
  current = null;
  announce('videoCall', null);
}

/** Once the user has let go of the window's edge. */
function keepLeastSize(window: DesktopWindow): void {
  let resting: NodeJS.Timeout | undefined;
  window.onResize(({ width, height }) => {
    clearTimeout(resting);
    if (width >= LEAST.width && height >= LEAST.height) return;
    const least = { width: Math.max(width, LEAST.width), height: Math.max(height, LEAST.height) };
    resting = setTimeout(async () => {
      const isNormal = (await window.state()) === 'normal';
      if (isNormal) await window.resize(least);
    }, 500).unref();
  });
}

export const getVideoCallState = () => ({
  open: current !== null,
  patientName: current?.start.patientName ?? '',
});

/** Only the window of the call gets them. */
export const getVideoCallStart = (window: string | null): VideoCallStart | null =>
  callOf(window)?.start ?? null;

/**
 * Connects the page of the call to the signalling server, which answers with the participants who are there. A page that
 * was loaded again does the same.
 */
export function connectVideoCall(window: string | null): void {
  const call = callOf(window);
  if (!call) return;
  const { key } = call.window;
  call.signaling?.close();
  call.signaling = new SignalingClient(call.access.signalUrls, call.access.signalToken, {
    onMessage: (message) => desktop().send(key, 'video-signal', message),
    onReconnecting: () => desktop().send(key, 'video-reconnecting', null),
    onReplaced: () => void call.window.close(),
  });
}

export function sendVideoSignals(window: string | null, messages: readonly SignalMessage[]): void {
  for (const message of messages) callOf(window)?.signaling?.send(message);
}

/** Ends the consultation for everybody. A window that is just closed can be opened again. */
export async function hangUp(window: string | null): Promise<void> {
  sendVideoSignals(window, [{ t: 'bye' }]);
  await callOf(window)?.window.close();
}

export async function focusVideoCall(): Promise<void> {
  await current?.window.show();
}

/** Given an appointment, closes only its own call. */
export async function closeVideoCall(appointmentId = current?.start.appointmentId): Promise<void> {
  if (current?.start.appointmentId === appointmentId) await current?.window.close();
}

const callOf = (window: string | null) => (current && window === current.window.key ? current : null);
