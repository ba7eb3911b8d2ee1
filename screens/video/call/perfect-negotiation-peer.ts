import type { IceServer } from '#shared/agenda/video-session.ts';
import type { SignalMessage } from '#shared/video/call.ts';

interface Config {
  iceServers: readonly IceServer[];
  /** If both sides offer at once, the polite one gives way. */
  polite: boolean;
  send(message: SignalMessage): void;
  onRemoteStream(stream: MediaStream): void;
  onConnectionState(state: RTCPeerConnectionState): void;
}

/**
 * How long the impolite side leaves the first offer to the other. Both offer as soon as they know of each other, and a
 * browser that has to take its offer back sometimes never finds a way afterwards.
 */
const FIRST_OFFER = 3_000;

/** The connection to one participant. Either side may renegotiate it at any time. */
export class PerfectNegotiationPeer {
  readonly #connection: RTCPeerConnection;
  readonly #config: Config;
  #makingOffer = false;
  #ignoreOffer = false;
  #isAnswerPending = false;

  constructor(config: Config) {
    const connection = new RTCPeerConnection({ iceServers: [...config.iceServers] });
    this.#connection = connection;
    this.#config = config;
    connection.onnegotiationneeded = () => {
      if (config.polite || connection.currentRemoteDescription) void this.#offer();
      else setTimeout(() => connection.remoteDescription ?? this.#offer(), FIRST_OFFER);
    };
    connection.onicecandidate = ({ candidate }) =>
      candidate && config.send({ t: 'ice', candidate: candidate.toJSON() });
    connection.ontrack = ({ streams: [stream] }) => stream && config.onRemoteStream(stream);
    connection.onconnectionstatechange = () => config.onConnectionState(connection.connectionState);
  }

  attachStream(stream: MediaStream): void {
    for (const track of stream.getTracks()) this.#connection.addTrack(track, stream);
  }

  async handleSignal({ t, sdp, candidate }: SignalMessage): Promise<void> {
    const connection = this.#connection;
    if (t === 'ice') {
      await connection.addIceCandidate(candidate as RTCIceCandidateInit).catch((error) => {
        if (!this.#ignoreOffer) throw error;
      });
      return;
    }
    const isReady = !this.#makingOffer && (connection.signalingState === 'stable' || this.#isAnswerPending);
    this.#ignoreOffer = !this.#config.polite && t === 'offer' && !isReady;
    if (this.#ignoreOffer) return;
    this.#isAnswerPending = t === 'answer';
    await connection
      .setRemoteDescription({ type: t as RTCSdpType, sdp: String(sdp) })
      .finally(() => (this.#isAnswerPending = false));
    if (t === 'offer') await this.#describe();
  }

  async replaceTrack(track: MediaStreamTrack): Promise<void> {
    await this.#senderOf(track.kind)?.replaceTrack(track);
  }

  /** Null lifts the cap. */
  async setVideoLimits(maxBitrate: number | null, scaleDown: number): Promise<void> {
    const sender = this.#senderOf('video');
    if (!sender) return;
    const parameters = sender.getParameters();
    if (!parameters.encodings.length) parameters.encodings = [{}];
    const [encoding] = parameters.encodings as [RTCRtpEncodingParameters];
    encoding.scaleResolutionDownBy = scaleDown;
    if (maxBitrate === null) delete encoding.maxBitrate;
    else encoding.maxBitrate = maxBitrate;
    await sender.setParameters(parameters);
  }

  restartIce(): void {
    this.#connection.restartIce();
    // An offer without an answer was lost, and the browser would wait for the answer before it makes another.
    if (this.#connection.signalingState === 'have-local-offer') void this.#offer();
  }

  close(): void {
    this.#connection.close();
  }

  #senderOf = (kind: string) => this.#connection.getSenders().find(({ track }) => track?.kind === kind);

  async #offer(): Promise<void> {
    this.#makingOffer = true;
    // A connection that has closed meanwhile needs no offer.
    await this.#describe().catch(() => {});
    this.#makingOffer = false;
  }

  /** Sends an offer or an answer, whichever is due. */
  async #describe(): Promise<void> {
    await this.#connection.setLocalDescription();
    const { type, sdp } = this.#connection.localDescription!;
    this.#config.send({ t: type, sdp });
  }
}
