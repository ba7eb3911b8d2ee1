import type { SignalMessage, VideoCallStart } from '#shared/video/call.ts';
import { onBackEndEvent } from '../../data/bridge.ts';
import { Observable } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { CallMesh, type CallPeer } from './call-mesh.ts';
import { type Devices, listDevices, openCamera } from './devices.ts';

interface VideoCallState {
  peers: CallPeer[];
  /** The doctor's own picture and voice. */
  stream: MediaStream | null;
  /** Why there is no picture or voice to send. */
  mediaError: unknown;
  isReconnecting: boolean;
  isCameraOn: boolean;
  isMicrophoneOn: boolean;
  devices: Devices;
  /** Empty for the system's choice. */
  cameraId: string;
  microphoneId: string;
  isSwitching: boolean;
}

const atStart: VideoCallState = {
  peers: [],
  stream: null,
  mediaError: null,
  isReconnecting: false,
  isCameraOn: true,
  isMicrophoneOn: true,
  devices: { cameras: [], microphones: [] },
  cameraId: '',
  microphoneId: '',
  isSwitching: false,
};

/** One call, from the camera's first picture to the end of the page. */
export class VideoCall extends Observable<VideoCallState> {
  readonly #start: VideoCallStart;
  readonly #unsent: SignalMessage[] = [];
  readonly #ends: (() => void)[] = [];
  #mesh: CallMesh | null = null;
  #isSending = false;
  #isClosed = false;

  constructor(start: VideoCallStart) {
    super(atStart);
    this.#start = start;
  }

  /** Opens the camera and the microphone, then joins the others. */
  async open(): Promise<void> {
    let stream: MediaStream;
    try {
      stream = await openCamera();
    } catch (mediaError) {
      if (!this.#isClosed) this.update({ mediaError });
      return;
    }
    if (this.#isClosed) return stop(stream);
    // The doctor may have muted himself meanwhile.
    this.#applyFlags(stream);
    this.update({ stream, mediaError: null });
    this.#join();
    const relist = async () => this.update({ devices: await listDevices() });
    navigator.mediaDevices.addEventListener('devicechange', relist);
    this.#ends.push(() => navigator.mediaDevices.removeEventListener('devicechange', relist));
    await relist();
  }

  readonly toggleMicrophone = (): void => {
    this.update({ isMicrophoneOn: !this.state.isMicrophoneOn });
    this.#applyFlags(this.state.stream);
  };

  readonly toggleCamera = (): void => {
    this.update({ isCameraOn: !this.state.isCameraOn });
    this.#applyFlags(this.state.stream);
  };

  /** The call goes on with the former device if the new one can't be opened. */
  async changeDevice(choice: { cameraId?: string; microphoneId?: string }): Promise<void> {
    const { cameraId, microphoneId } = { ...this.state, ...choice };
    this.update({ isSwitching: true });
    try {
      const stream = await openCamera(cameraId, microphoneId);
      if (this.#isClosed) return stop(stream);
      const before = this.state.stream;
      // At once, for whoever joins and for the buttons that mute.
      this.#applyFlags(stream);
      this.update({ stream, cameraId, microphoneId });
      for (const track of stream.getTracks()) await this.#mesh?.replaceTrack(track);
      if (before) stop(before);
    } finally {
      this.update({ isSwitching: false });
    }
  }

  close(): void {
    this.#isClosed = true;
    for (const end of this.#ends) end();
    this.#mesh?.close();
    if (this.state.stream) stop(this.state.stream);
  }

  #join(): void {
    const { selfId, iceServers } = this.#start;
    const mesh = new CallMesh({
      selfId,
      iceServers,
      send: (message) => void this.#send(message),
      getLocalStream: () => this.state.stream!,
      onPeersChanged: (peers) => this.update({ peers }),
      onSessionEnded: () => void makeRequest('close-video-call', {}),
    });
    this.#mesh = mesh;
    // Messages that came while this page was cut off from the back end are lost, so it asks for the roster anew.
    const connect = () => makeRequest('connect-video-call', {}).catch(() => {});
    this.#ends.push(
      onBackEndEvent<SignalMessage>('video-signal', (message) => {
        if (this.state.isReconnecting) this.update({ isReconnecting: false });
        mesh.handleSignal(message);
      }),
      onBackEndEvent('video-reconnecting', () => this.update({ isReconnecting: true })),
      onBackEndEvent<string | null>('reconnected', (doctor) => doctor ?? connect()),
    );
    void connect();
  }

  /** In order: a candidate means nothing before its offer. */
  async #send(message: SignalMessage): Promise<void> {
    this.#unsent.push(message);
    if (this.#isSending) return;
    this.#isSending = true;
    while (this.#unsent.length)
      await makeRequest('send-video-signals', { messages: this.#unsent.splice(0) }).catch(() => {});
    this.#isSending = false;
  }

  #applyFlags(stream: MediaStream | null): void {
    for (const track of stream?.getAudioTracks() ?? []) track.enabled = this.state.isMicrophoneOn;
    for (const track of stream?.getVideoTracks() ?? []) track.enabled = this.state.isCameraOn;
  }
}

function stop(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
