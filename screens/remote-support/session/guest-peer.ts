/*
 * Runs the user's side of a WebRTC session. An offer arrives as a back-end event, leads to a
 * connection and a screen capture, and is answered through a request, while candidates travel both
 * ways beside it. The operator's data channels bring input and clipboard text, which go on to the
 * back end. A new offer or `close` can replace the connection during any wait, so late callbacks
 * compare theirs with `#connection` before they act.
 */
import { callBackEnd, onBackEndEvent } from '../../data/bridge.ts';
import { makeRequest } from '../../data/operations.ts';

interface Offer {
  offer: RTCSessionDescriptionInit;
  iceServers: RTCIceServer[];
  /**
   * Those known when the offer is delivered; later ones come as `support-candidate` events.
   */
  candidates: RTCIceCandidateInit[];
}

/**
 * `t` selects the meaning. A message that is none of the commands known to `#receive` is taken as
 * input and forwarded whole, including fields not declared here.
 */
interface OperatorMessage {
  t: string;
  locale?: string;
  maxWidth?: number;
  maxFrameRate?: number;
}

/** Sharp texts matter more than smooth moves. */
const FRAME_RATE = 15;

/** Shares the screen with the operator, and hands his input and his clipboard to the back end. */
export class GuestPeer {
  readonly #end: () => void;
  readonly #captured: () => void;
  readonly #unsubscribe: (() => void)[];
  /**
   * Null before the first offer and after `#drop`. Its identity tells a callback whether it still
   * concerns the current session.
   */
  #connection: RTCPeerConnection | null = null;
  #track: MediaStreamTrack | null = null;
  #input: RTCDataChannel | null = null;
  #clipboard: RTCDataChannel | null = null;
  /**
   * Candidates waiting for the remote description, before which WebRTC refuses them.
   */
  #candidates: RTCIceCandidateInit[] = [];
  #events: unknown[] = [];
  /**
   * True while `#passOn` runs, so that a second loop can't overtake the first.
   */
  #isSending = false;

  /** `end` is called when the operator has gone, or the user has stopped the capture in the browser's own bar. */
  constructor({ end, captured }: { end: () => void; captured: () => void }) {
    this.#end = end;
    this.#captured = captured;
    this.#unsubscribe = [
      onBackEndEvent<Offer>('support-offer', (offer) => void this.#start(offer)),
      onBackEndEvent<RTCIceCandidateInit>('support-candidate', (candidate) => this.#addCandidate(candidate)),
      onBackEndEvent('support-elevation', (status) => send(this.#input, status)),
      onBackEndEvent('support-clipboard', (value) =>
        send(this.#clipboard, { t: 'clip', format: 'text', value }),
      ),
    ];
  }

  close(): void {
    // Unsubscribing comes first, so no later offer can start another connection. `end` isn't
    // called: telling the back end is up to the caller.
    for (const unsubscribe of this.#unsubscribe) unsubscribe();
    this.#drop();
  }

  #drop(): void {
    // The fields are cleared before anything is closed. The input channel's `onclose` then no
    // longer finds its connection in `#connection`, and a deliberate end isn't reported as a loss.
    const [connection, track] = [this.#connection, this.#track];
    this.#connection = null;
    this.#track = null;
    this.#events = [];
    track?.stop();
    connection?.close();
  }

  async #start({ offer, iceServers, candidates }: Offer): Promise<void> {
    this.#drop();
    this.#candidates = candidates;
    let connection: RTCPeerConnection;
    try {
      // `relay` restricts the connection to TURN servers, so it can't come about without a
      // reachable one.
      connection = new RTCPeerConnection({ iceServers, iceTransportPolicy: 'relay' });
    } catch (error) {
      // The relay's list of servers is malformed.
      return fail('offer', error);
    }
    // Set before the first await, so that channels and candidates arriving meanwhile find it.
    this.#connection = connection;
    connection.onicecandidate = ({ candidate }) => {
      // A null candidate only marks the end of the search and isn't sent.
      if (candidate) void makeRequest('send-support-signal', { t: 'ice', payload: candidate.toJSON() });
    };
    connection.ondatachannel = ({ channel }) => {
      if (connection === this.#connection) this.#bind(channel);
    };
    connection.onconnectionstatechange = () => {
      // `disconnected` can recover by itself, so only `failed` ends the session.
      if (connection.connectionState === 'failed') this.#lose(connection);
    };
    // Names the step under way for the error report: a denied capture gives a reason starting with
    // `capture: NotAllowedError`.
    let stage = 'offer';
    try {
      await connection.setRemoteDescription(offer);
      // Emptied only now that the remote description is set; from here on `#addCandidate` adds
      // directly. A candidate that fails is skipped, as another may still work.
      for (const candidate of this.#candidates.splice(0))
        await connection.addIceCandidate(candidate).catch(ignore);
      stage = 'capture';
      const stream = await captureScreen();
      const track = stream.getVideoTracks()[0]!;
      // The session may have been dropped during the capture. `#drop` couldn't know this track, so
      // it must be stopped here or the capture would go on.
      if (connection !== this.#connection) return track.stop();
      this.#track = track;
      this.#captured();
      track.contentHint = 'text';
      track.onended = () => this.#lose(connection);
      stage = 'answer';
      // Must precede the local description, or the answer wouldn't offer the picture.
      await addTrack(connection, track, stream);
      await connection.setLocalDescription();
      if (connection !== this.#connection) return;
      const { type, sdp } = connection.localDescription!;
      await makeRequest('send-support-signal', { t: 'answer', payload: { type, sdp } });
    } catch (error) {
      // Once the connection has been replaced or closed, errors from its pending steps are
      // expected and stay unreported.
      if (connection === this.#connection) await fail(stage, error);
    }
  }

  #lose(connection: RTCPeerConnection): void {
    if (connection === this.#connection) this.#end();
  }

  #addCandidate(candidate: RTCIceCandidateInit): void {
    if (this.#connection?.remoteDescription) this.#connection.addIceCandidate(candidate).catch(ignore);
    else this.#candidates.push(candidate);
  }

  #bind(channel: RTCDataChannel): void {
    const connection = this.#connection!;
    const { label } = channel;
    if (label !== 'input' && label !== 'clipboard') return;
    const open = () => void makeRequest('set-support-channel-open', { channel: label });
    // The channel may be open already, so both cases are covered.
    if (channel.readyState === 'open') open();
    else channel.onopen = open;
    if (label === 'input') {
      this.#input = channel;
      // Once a newer input channel has been bound, messages on the old one are ignored.
      channel.onmessage = ({ data }) => channel === this.#input && this.#receive(JSON.parse(data));
      // Losing the input ends the session; the clipboard channel may close without that effect.
      channel.onclose = () => this.#lose(connection);
    } else {
      this.#clipboard = channel;
      channel.onmessage = ({ data }) => {
        const { t, value } = JSON.parse(data);
        if (t === 'clip') void makeRequest('write-support-clipboard', { text: value });
      };
    }
  }

  #receive(message: OperatorMessage): void {
    const { t, locale, maxWidth, maxFrameRate } = message;
    if (t === 'elevation-request') void makeRequest('ask-support-elevation', {});
    else if (t === 'elevation-language') void makeRequest('ask-support-elevation', { locale });
    else if (t === 'set-quality') {
      // Absent or zero limits are left out: a `maxWidth` of 1280 alone gives `{ width: { max: 1280
      // } }`. `applyConstraints` replaces the earlier set, so a limit that isn't repeated no
      // longer applies.
      const limits = {
        ...(maxWidth && { width: { max: maxWidth } }),
        ...(maxFrameRate && { frameRate: { max: maxFrameRate } }),
      };
      this.#track?.applyConstraints(limits).catch(ignore);
    } else {
      this.#events.push(message);
      if (!this.#isSending) void this.#passOn();
    }
  }

  /** In order, and together while the back end is busy. */
  async #passOn(): Promise<void> {
    this.#isSending = true;
    while (this.#events.length) {
      // Takes everything that is waiting. If one event arrives and five more follow during its
      // call, the back end gets a batch of one, then a batch of five. A batch that fails is
      // dropped and the loop goes on.
      const events = this.#events.splice(0);
      await callBackEnd('inject-support-input', { events }).catch(ignore);
    }
    // Nothing is awaited between the last check of the queue and this line, so no event can slip
    // in and be left behind.
    this.#isSending = false;
  }
}

const ignore = () => {};

function send(channel: RTCDataChannel | null, message: unknown): void {
  // Without an open channel the message is dropped, not queued.
  if (channel?.readyState === 'open') channel.send(JSON.stringify(message));
}

async function captureScreen(): Promise<MediaStream> {
  const { width, height } = window.screen;
  const capture = async (limits: MediaTrackConstraints) => {
    await window.vuzoActivate();
    const stream = await navigator.mediaDevices.getDisplayMedia({
      video: { ...limits, displaySurface: 'monitor' },
      audio: false,
    });
    // In a single window, his clicks would land elsewhere.
    if (stream.getVideoTracks()[0]?.getSettings().displaySurface === 'monitor') return stream;
    // Released before the error, or the unwanted window would go on being captured.
    for (const track of stream.getTracks()) track.stop();
    throw new Error('no screen to capture');
  };
  // Screen sizes are in CSS pixels: 1440 × 900 at a ratio of 2 allows 2880 × 1800.
  const size = {
    width: { max: width * devicePixelRatio },
    height: { max: height * devicePixelRatio },
  };
  // A failed first try is repeated without limits. If that fails too, the first error is the one
  // reported.
  return capture({ ...size, frameRate: { max: FRAME_RATE } }).catch((first) =>
    capture({}).catch(() => Promise.reject(first)),
  );
}

async function addTrack(connection: RTCPeerConnection, track: MediaStreamTrack, stream: MediaStream) {
  // Reusing the video section of the offer lets the answer carry the picture without another round
  // of negotiation.
  const offered = connection.getTransceivers().find(({ receiver }) => receiver.track.kind === 'video');
  if (!offered) {
    connection.addTrack(track, stream);
    return;
  }
  await offered.sender.replaceTrack(track);
  // A transceiver created by a remote offer starts as `recvonly`, and replacing its track doesn't
  // change that.
  offered.direction = 'sendonly';
}

const fail = (stage: string, error: unknown): Promise<void> =>
  makeRequest('fail-support-session', { reason: `${stage}: ${reasonOf(error)}`.slice(0, 1000) });

function reasonOf(error: unknown): string {
  // Anything can be thrown, not only errors. The plain name `Error` is left out, as it says
  // nothing.
  if (!(error instanceof Error)) return String(error);
  return error.name && error.name !== 'Error' ? `${error.name}: ${error.message}` : error.message;
}
